/** Folders and their conversations. */
import { generateId } from '../../base/ids.ts';
import { port } from '../../base/port.ts';
import { state } from '../../state/app-state.ts';
import { releaseConversations, saveCategories, saveConversations } from '../../state/conversations.ts';
import type { Conversation, ConversationCategory } from '../../state/records.ts';

/** The id of the pseudo-folder for conversations without a folder. */
export const UNFILED = '__unfiled__';

/** Conversations have been moved to a folder, and the user wants to see them there. */
export const movedToFolder = port<[folderId: string]>('[List] 移动对话后的更新出错:');

export interface Folder {
  id: string;
  name: string;
  conversations: Conversation[];
}

/** The folders that the user has made, in their order. */
export function folderRecords(): ConversationCategory[] {
  return state.categories.filter(({ isUnfiled }) => !isUnfiled).toSorted((a, b) => (a.order ?? 0) - (b.order ?? 0));
}

export const findFolder = (id: string) => state.categories.find((folder) => folder.id === id && !folder.isUnfiled);

/** All folders, first the pseudo-folder. It also holds conversations whose folder no longer exists. */
export function foldersOf(conversations: readonly Conversation[]): Folder[] {
  const unfiled: Folder = { id: UNFILED, name: '未分类', conversations: [] };
  const folders = folderRecords().map(({ id, name = '' }): Folder => ({ id, name, conversations: [] }));
  const byId = new Map(folders.map((folder) => [folder.id, folder]));
  for (const conversation of conversations)
    (byId.get(conversation.categoryId ?? '') ?? unfiled).conversations.push(conversation);
  return [unfiled, ...folders];
}

export function createCategory(name: string): ConversationCategory {
  const folder = { id: generateId(), name, order: state.categories.length, isUnfiled: false };
  state.categories.push(folder);
  saveCategories();
  return folder;
}

export function renameCategory(id: string, name: string) {
  const folder = findFolder(id);
  if (!folder) return;
  folder.name = name;
  saveCategories();
}

/** Deletes a folder. Its conversations stay, without a folder. */
export function removeCategory(id: string) {
  state.categories = state.categories.filter((folder) => folder.id !== id);
  releaseConversations(({ categoryId }) => categoryId === id, { categoryId: null });
  saveCategories();
}

/** Moves conversations to a folder. `folderId` may be `UNFILED`. */
export function moveConversationsToCategory(conversationIds: readonly string[], folderId: string) {
  const moved = new Set(conversationIds);
  const categoryId = findFolder(folderId)?.id ?? null;
  for (const conversation of state.conversations) if (moved.has(conversation.id)) conversation.categoryId = categoryId;
  movedToFolder.call(folderId);
  saveConversations();
}
