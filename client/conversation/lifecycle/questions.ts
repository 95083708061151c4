/** The dialogs that rename, create and delete conversations and folders. A blank answer changes nothing. */
import { findConversation } from '../../state/app-state.ts';
import type { ConversationCategory } from '../../state/records.ts';
import { showCustomConfirm, showCustomPrompt } from '../../ui/dialogs.ts';
import { changeConversation, removeConversations } from './conversations.ts';
import { createCategory, findFolder, removeCategory, renameCategory } from './folders.ts';

const ask = async (question: string, suggestion = '') => (await showCustomPrompt(question, suggestion))?.trim() ?? '';

export async function renameConversation(id: string) {
  const conversation = findConversation(id);
  if (!conversation) return;
  const title = await ask('重命名对话：', conversation.title);
  if (title) changeConversation(id, (renamed) => (renamed.title = title));
}

export async function deleteConversation(id: string) {
  if (findConversation(id) && (await showCustomConfirm('确认删除这个对话？'))) removeConversations(new Set([id]));
}

/** The new folder, or null. */
export async function promptCreateCategory(question = '输入文件夹名称：'): Promise<ConversationCategory | null> {
  const name = await ask(question);
  return name ? createCategory(name) : null;
}

export async function renameCategoryPrompt(id: string) {
  const folder = findFolder(id);
  const name = folder && (await ask('重命名文件夹：', folder.name));
  if (name) renameCategory(id, name);
}

export async function deleteCategory(id: string) {
  const folder = findFolder(id);
  if (!folder) return;
  const question = `确认删除文件夹「${folder.name}」？其中的对话将移到未分类。`;
  if (await showCustomConfirm(question, '确认', { plain: true })) removeCategory(id);
}
