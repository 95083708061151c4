/*
 * Builds the context menus for a conversation and for a folder. Both take an id, look the record
 * up when the menu is opened and hand a list of entries to `openContextMenu`, with the anchor
 * element it belongs to. The entries keep only the id and pass it on to the functions that change,
 * ask or open a dialog.
 */
import { findConversation } from '../../state/app-state.ts';
import { openContextMenu, type MenuEntry } from '../../ui/context-menu.ts';
import { openConversationMoveDialog } from '../folders/move-dialog.ts';
import { togglePin, toggleStar } from '../lifecycle/conversations.ts';
import { findFolder } from '../lifecycle/folders.ts';
import {
  deleteCategory,
  deleteConversation,
  renameCategoryPrompt,
  renameConversation,
} from '../lifecycle/questions.ts';

/** `onMultiSelect` is for lists in which several can be chosen. */
export function openConversationContextMenu(
  id: string,
  anchor: HTMLElement,
  { onMultiSelect }: { onMultiSelect?(id: string): void } = {},
) {
  const conversation = findConversation(id);
  // The conversation may be gone by the time its menu is asked for; then nothing opens.
  if (!conversation) return;
  const { title, isStarred, isPinned } = conversation;
  // An empty array adds nothing when spread below, so lists without multiple choice get no such
  // entry.
  const several: MenuEntry[] = onMultiSelect
    ? [{ action: 'multi', icon: 'checklist', text: '多选', run: () => onMultiSelect(id) }]
    : [];
  // The texts for star and pin name the opposite of the state at opening, while the action itself
  // toggles.
  openContextMenu(anchor, `${title}的会话操作`, 'conversation', [
    { action: 'star', icon: 'star', text: isStarred ? '取消收藏' : '收藏对话', run: () => toggleStar(id) },
    { action: 'pin', icon: 'bookmark', text: isPinned ? '取消置顶' : '置顶对话', run: () => togglePin(id) },
    { action: 'rename', icon: 'pencil', text: '重命名', run: () => void renameConversation(id) },
    { action: 'folder', icon: 'folder', text: '分类', run: () => openConversationMoveDialog([id]) },
    ...several,
    { action: 'delete', icon: 'trash', text: '删除对话', danger: true, run: () => void deleteConversation(id) },
  ]);
}

export function openCategoryContextMenu(id: string, anchor: HTMLElement) {
  const folder = findFolder(id);
  // An id without a folder gets no menu.
  if (!folder) return;
  openContextMenu(anchor, `${folder.name}的文件夹操作`, 'category', [
    { action: 'rename', icon: 'pencil', text: '重命名', run: () => void renameCategoryPrompt(id) },
    { action: 'delete', icon: 'trash', text: '删除文件夹', danger: true, run: () => void deleteCategory(id) },
  ]);
}
