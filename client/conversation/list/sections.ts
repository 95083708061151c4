/** What both lists of conversations show, and in which order. */
import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { foldersOf, type Folder } from '../lifecycle/folders.ts';

interface ListedFolder extends Folder {
  /** Those of its conversations that are listed here: a pinned one stands above all folders. */
  listed: Conversation[];
}

/** How much there is to list, for the line below a title. */
export const countsText = () => `${state.conversations.length} 段旅途 · ${state.categories.length} 个分类`;

/** For a search without a match. Who remembers what was said would otherwise believe that it is gone. */
export const NOTHING_FOUND = '没有找到（只搜标题）';

/** The pinned conversations, then each folder with its others. A search goes by the titles. */
export function conversationSections(search: string): {
  keyword: string;
  pinned: Conversation[];
  folders: ListedFolder[];
} {
  const keyword = search.trim().toLowerCase();
  const found = state.conversations.filter(({ title = '' }) => title.toLowerCase().includes(keyword));
  const isFound = new Set(found);
  return {
    keyword,
    pinned: found.filter(({ isPinned }) => isPinned),
    folders: foldersOf(state.conversations).map((folder) => ({
      ...folder,
      listed: folder.conversations.filter((conversation) => !conversation.isPinned && isFound.has(conversation)),
    })),
  };
}
