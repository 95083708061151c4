/** Conversations with their messages, folders and favourites. */
import { OPEN_CONVERSATION_KEY } from '../../common/protocol/store-keys.ts';
import { CATEGORIES_KEY, CONVERSATIONS_KEY, FAVORITES_KEY, RECORD_LISTS } from '../../common/record-lists.ts';
import { timeOfId } from '../../common/time-of-id.ts';
import { asText, isRecord } from '../base/json.ts';
import { HAS_EMBEDDED_SERVER } from '../platform/edition.ts';
import { whenChangedElsewhere } from '../platform/multi-device-sync.ts';
import { parts, Store, whenLoaded } from '../platform/store/index.ts';
import { findConversation, getCurrentConversation, state } from './app-state.ts';
import { changes } from './changes.ts';
import {
  addEarlierMessages,
  completeCopies,
  hasMessages,
  readConversations,
  toStore,
  withValidTypes,
} from './conversation-records.ts';
import type { Conversation, Favorite } from './records.ts';
import { forgetSentPictures } from './sent-pictures.ts';
import { readStored, writeStored } from './stored.ts';
import { forgetUnsent } from './unsent.ts';

/** A conversation that another tab has begun may take as long to reach this page. */
const BEGUN_ELSEWHERE_MS = 60_000;

export function saveConversations() {
  parts.write(CONVERSATIONS_KEY, toStore(state.conversations));
  completeCopies(state.conversations);
  changes.conversations.call();
}

/** Changes all conversations that refer to something deleted, such as a folder, so that they no longer do. */
export function releaseConversations(refers: (conversation: Conversation) => boolean, release: Partial<Conversation>) {
  const bound = state.conversations.filter(refers);
  for (const conversation of bound) Object.assign(conversation, release);
  if (bound.length > 0) saveConversations();
}

export function saveCategories() {
  writeStored(CATEGORIES_KEY, state.categories);
  changes.conversations.call();
}

export function saveFavorites() {
  writeStored(FAVORITES_KEY, state.favorites);
  changes.favorites.call();
}

/** Reads conversations and folders and returns to the conversation that was open last. */
export function loadConversations() {
  readList();
  readCategories();
  const lastOpen = findConversation(Store.getItem(OPEN_CONVERSATION_KEY));
  if (lastOpen) state.currentConversationId = lastOpen.id;
  // The phone app's cache may lack the newest.
  if (!HAS_EMBEDDED_SERVER) void whenLoaded.then(forgetDeletedElsewhere);
  changes.conversations.call();
}

/**
 * The conversation that the user has in mind where none shows: the one that was open last, else the newest. A narrow page
 * closes it wherever else they go.
 */
export const lastOpenConversation = (): Conversation | null =>
  getCurrentConversation() ?? findConversation(Store.getItem(OPEN_CONVERSATION_KEY)) ?? newestConversation();

/** The conversation that was used last, if possible one with messages. */
export function newestConversation(): Conversation | null {
  const used = state.conversations.filter(hasMessages);
  const timeOf = ({ updatedAt = '' }: Conversation) => updatedAt;
  const candidates = used.length > 0 ? used : state.conversations;
  return candidates.toSorted((one, other) => (timeOf(one) < timeOf(other) ? 1 : -1))[0] ?? null;
}

/** Forgets what only this browser has of conversations that other devices have deleted while no page was open. */
function forgetDeletedElsewhere() {
  const newest = Date.now() - BEGUN_ELSEWHERE_MS;
  forgetInBrowser((id) => !findConversation(id) && timeOfId(id) < newest);
}

/** Forgets what only this browser has of deleted conversations. */
export function forgetInBrowser(isGone: (conversationId: string) => boolean) {
  forgetUnsent(isGone);
  forgetSentPictures(({ conversationId }) => isGone(conversationId));
}

/** Reads the conversations. `changed` names the parts to read again; without it, all are. */
function readList(changed?: string[]) {
  const isApart = parts.below(CONVERSATIONS_KEY).length > 0;
  state.conversations = isApart ? readConversations(state.conversations, changed) : readWholeList();
}

/**
 * Reads conversations that aren't stored in parts, because some lack ids. If the list is unreadable, the one in memory
 * stays.
 */
function readWholeList(): Conversation[] {
  const stored = readStored(CONVERSATIONS_KEY, Array.isArray, { absent: [], unreadable: null });
  if (!stored) return state.conversations;
  const conversations = RECORD_LISTS[CONVERSATIONS_KEY].read(stored.filter(isRecord)) as Conversation[];
  return conversations.map(withValidTypes);
}

export function loadFavorites() {
  const stored = readStored(FAVORITES_KEY, Array.isArray, { absent: [], unreadable: [] });
  state.favorites = RECORD_LISTS[FAVORITES_KEY].read(stored.filter(isRecord)) as Favorite[];
  changes.favorites.call();
}

function readCategories() {
  const stored = readStored(CATEGORIES_KEY, Array.isArray, { absent: [], unreadable: state.categories });
  state.categories = RECORD_LISTS[CATEGORIES_KEY].read(stored.filter(isRecord)).map((folder) => ({
    ...folder,
    ...('order' in folder && { order: Number.parseFloat(asText(folder.order)) || 0 }),
  }));
}

parts.changed.add((changed) => {
  const ofConversations = changed.filter((part) => part.startsWith(CONVERSATIONS_KEY));
  if (ofConversations.length === 0) return;
  const before = new Set(state.conversations.map(({ id }) => id));
  readList(ofConversations);
  for (const { id } of state.conversations) before.delete(id);
  if (before.size > 0) forgetInBrowser((id) => before.has(id));
  changes.conversations.call();
});
parts.historiesArrived.add((arrived) => {
  if (addEarlierMessages(state.conversations, arrived)) changes.conversations.call();
});
whenChangedElsewhere([CATEGORIES_KEY], () => {
  readCategories();
  changes.conversations.call();
});
whenChangedElsewhere([FAVORITES_KEY], loadFavorites);
