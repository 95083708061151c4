/** The dialogs that rename, create, move and delete conversations and folders. A blank answer changes nothing. */
import { findConversation } from '../../state/app-state.ts';
import type { ConversationCategory } from '../../state/records.ts';
import { showCustomConfirm, showCustomPrompt } from '../../ui/dialogs.ts';
import { closeListDialog, openListDialog } from '../../ui/list-dialog.ts';
import { askForOtherName } from '../../ui/other-name.ts';
import { changeConversation, removeConversations } from './conversations.ts';
import {
  createCategory,
  findFolder,
  foldersOf,
  moveConversationsToCategory,
  removeCategory,
  renameCategory,
} from './folders.ts';

export async function renameConversation(id: string) {
  const conversation = findConversation(id);
  if (!conversation) return;
  const title = await askForOtherName('重命名对话：', conversation.title);
  if (title) changeConversation(id, (renamed) => (renamed.title = title));
}

export async function deleteConversation(id: string) {
  if (findConversation(id) && (await showCustomConfirm('确认删除这个对话？'))) removeConversations(new Set([id]));
}

/** Asks for a name and creates the folder; null when the user cancels. */
export async function promptCreateCategory(question = '输入文件夹名称：'): Promise<ConversationCategory | null> {
  const name = (await showCustomPrompt(question))?.trim();
  return name ? createCategory(name) : null;
}

export async function renameCategoryPrompt(id: string) {
  const folder = findFolder(id);
  const name = folder && (await askForOtherName('重命名文件夹：', folder.name));
  if (name) renameCategory(id, name);
}

export async function deleteCategory(id: string) {
  const folder = findFolder(id);
  if (!folder) return;
  const question = `确认删除文件夹「${folder.name}」？其中的对话将移到未分类。`;
  if (await showCustomConfirm(question, '确认', { plain: true })) removeCategory(id);
}

/**
 * Asks for the new folder of one or several conversations. `onMoved` runs after the move, not when the user cancels.
 */
export function openConversationMoveDialog(ids: readonly string[], onMoved?: () => void) {
  const conversations = ids.flatMap((id) => findConversation(id) ?? []);
  if (conversations.length === 0) return;

  const move = (folderId: string) => {
    closeListDialog();
    moveConversationsToCategory(ids, folderId);
    onMoved?.();
  };
  const create = async () => {
    const folder = await promptCreateCategory('新建文件夹名称：');
    if (folder) move(folder.id);
  };
  // Several conversations may lie in different folders, so none is marked.
  const [single, ...others] = conversations;
  const folders = foldersOf(others.length > 0 ? [] : [single!]);
  openListDialog('分类', [
    { text: '新建文件夹…', icon: 'folder-plus', isCreate: true, choose: create },
    ...folders.map(({ id, name, conversations: here }) => ({
      text: name || '未命名',
      icon: 'folder',
      isCurrent: here.length > 0,
      choose: () => move(id),
    })),
  ]);
}
