/** Creates, changes and deletes conversations. */
import { generateId } from '../../base/ids.ts';
import { wholePage } from '../../base/start.ts';
import { memory } from '../../chat/services.ts';
import { stopRepliesOf } from '../../chat/turn/turn.ts';
import { saveNow } from '../../platform/store/index.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { forgetInBrowser, saveConversations, saveFavorites } from '../../state/conversations.ts';
import type { Conversation } from '../../state/records.ts';
import { beginUnsent, keepUnsent } from '../../state/unsent.ts';
import { leaveConversation, setCurrentConversation, showInitialState } from '../../state/view.ts';
import { UNTITLED } from './auto-title.ts';

/** Creates a conversation and opens it. Until its first message, the home view shows. */
export function createConversation(categoryId = state.activeCategoryId): Conversation {
  const conversation = beginConversation(categoryId);
  saveConversations();
  // The page may end before the conversation is saved.
  void saveNow().then(keepUnsent);
  showInitialState();
  return conversation;
}

/**
 * Adds a conversation as the open one, for a message that is about to be added. What the user has written without a
 * conversation belongs to it. The caller saves and shows it.
 */
export function beginConversation(categoryId = state.activeCategoryId): Conversation {
  const conversation = addConversation(categoryId);
  beginUnsent(conversation.id);
  setCurrentConversation(conversation.id);
  return conversation;
}

/** Adds a conversation without opening it. The caller saves it. */
export function addConversation(categoryId = state.activeCategoryId): Conversation {
  const now = new Date().toISOString();
  const conversation: Conversation = {
    id: generateId(),
    title: UNTITLED,
    categoryId,
    isPinned: false,
    isStarred: false,
    worldSetting: '',
    characterPrompt: '',
    cardId: '',
    modelPair: null,
    createdAt: now,
    updatedAt: now,
    messages: [],
  };
  state.conversations.unshift(conversation);
  return conversation;
}

export function changeConversation(id: string, change: (conversation: Conversation) => void) {
  const conversation = findConversation(id);
  if (!conversation) return;
  change(conversation);
  saveConversations();
}

export const togglePin = (id: string) =>
  changeConversation(id, (conversation) => (conversation.isPinned = !conversation.isPinned));
export const toggleStar = (id: string) =>
  changeConversation(id, (conversation) => (conversation.isStarred = !conversation.isStarred));

/** Deletes conversations, with their favourites, diary entries and what wasn't sent. */
export function removeConversations(ids: ReadonlySet<string>) {
  state.conversations = state.conversations.filter(({ id }) => !ids.has(id));
  saveConversations();
  const kept = state.favorites.filter(({ conversationId = '' }) => !ids.has(conversationId));
  if (kept.length < state.favorites.length) {
    state.favorites = kept;
    saveFavorites();
  }
  // The home view may show an empty conversation, which is open, too.
  if (ids.has(state.currentConversationId ?? '')) leaveConversation();
  for (const id of ids) stopRepliesOf(id);
  forgetInBrowser((id) => ids.has(id));
  // The memory starts after the first frame.
  void wholePage().then(() => memory.current?.forgetConversations(ids));
}
