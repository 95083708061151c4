/** The menus of the home list's rows, which have no room for buttons. */
import { findConversation } from '../../state/app-state.ts';
import { openContextMenu } from '../../ui/context-menu.ts';
import { UNTITLED } from '../lifecycle/auto-title.ts';
import { togglePin, toggleStar } from '../lifecycle/conversations.ts';
import { findFolder } from '../lifecycle/folders.ts';
import {
  deleteCategory,
  deleteConversation,
  openConversationMoveDialog,
  renameCategoryPrompt,
  renameConversation,
} from '../lifecycle/questions.ts';
import { select } from './selection.ts';

/**
 * Called on a long press on a row. The press is matched by `data-conv-id`, so the id is there.
 */
export function openConversationContextMenu(row: HTMLElement) {
  const conversation = findConversation(row.dataset.convId!);
  // The row may outlast its conversation until the next draw; then no menu opens.
  if (!conversation) return;
  const { id, title, isStarred, isPinned } = conversation;
  // An untitled conversation is named in the label as it is in its row. The entry for multiple
  // choice starts the selection with this conversation, after which taps on rows choose instead of
  // open.
  openContextMenu(row, `${title || UNTITLED}的会话操作`, 'conversation', [
    { action: 'star', icon: 'star', text: isStarred ? '取消收藏' : '收藏对话', run: () => toggleStar(id) },
    { action: 'pin', icon: 'bookmark', text: isPinned ? '取消置顶' : '置顶对话', run: () => togglePin(id) },
    { action: 'rename', icon: 'pencil', text: '重命名', run: () => void renameConversation(id) },
    { action: 'folder', icon: 'folder', text: '分类', run: () => openConversationMoveDialog([id]) },
    { action: 'multi', icon: 'checklist', text: '多选', run: () => select(id) },
    { action: 'delete', icon: 'trash', text: '删除对话', danger: true, run: () => void deleteConversation(id) },
  ]);
}

/**
 * Reached only from headers that carry a folder id, which the pinned and unfiled sections do not.
 */
export function openCategoryContextMenu(header: HTMLElement) {
  const folder = findFolder(header.dataset.folderId!);
  // Covers a folder that has been deleted while its header was still on the page.
  if (!folder) return;
  const { id, name } = folder;
  // Both actions are given the id and not the folder, so they work on whatever the state holds
  // when the entry is chosen.
  openContextMenu(header, `${name}的文件夹操作`, 'category', [
    { action: 'rename', icon: 'pencil', text: '重命名', run: () => void renameCategoryPrompt(id) },
    { action: 'delete', icon: 'trash', text: '删除文件夹', danger: true, run: () => void deleteCategory(id) },
  ]);
}
