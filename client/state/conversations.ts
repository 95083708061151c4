/** Conversations with their messages, folders and favourites: three lists, each stored whole. */
import { isRecord } from '../base/json.ts';
import { whenChangedElsewhere } from '../platform/multi-device-sync.ts';
import { Store } from '../platform/store/index.ts';
import { findConversation, state } from './app-state.ts';
import { changes } from './changes.ts';
import type { ChatMessage, Conversation } from './records.ts';
import { readStored, writeStored } from './stored.ts';

const CONVERSATIONS_KEY = 'ostrel_open_conversations';
const CATEGORIES_KEY = 'ostrel_open_categories';
const FAVORITES_KEY = 'ostrel_open_favorites';
export const OPEN_CONVERSATION_KEY = 'ostrel_open_current_conv';

export function saveConversations() {
  writeStored(CONVERSATIONS_KEY, JSON.stringify(state.conversations, withoutRequestImage));
  changes.conversations.call();
}

const withoutRequestImage = (member: string, value: unknown) => (member === 'imageRequestDataUrl' ? undefined : value);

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
  readLists();
  const lastOpen = findConversation(Store.getItem(OPEN_CONVERSATION_KEY));
  if (lastOpen) state.currentConversationId = lastOpen.id;
  changes.conversations.call();
}

export function loadFavorites() {
  state.favorites = readStored(FAVORITES_KEY, Array.isArray, { absent: [], unreadable: [] }).filter(isRecord);
  changes.favorites.call();
}

/** What can't be read leaves the list in memory as it is. */
function readLists() {
  const conversations = readStored(CONVERSATIONS_KEY, Array.isArray, { absent: [], unreadable: null });
  if (conversations) state.conversations = intoKnownRecords(conversations.filter(isRecord).map(inTodaysForm));
  state.categories = readStored(CATEGORIES_KEY, Array.isArray, { absent: [], unreadable: state.categories }).filter(isRecord);
}

/** Whatever was stored, everybody may rely on a list of messages, and on texts where texts belong. */
function inTodaysForm(conversation: Conversation): Conversation {
  const messages = Array.isArray(conversation.messages) ? conversation.messages.filter(isRecord) : [];
  // Older versions called it `content`.
  for (const [index, message] of (messages as { id?: unknown; text?: unknown; content?: unknown }[]).entries()) {
    if (typeof message.text !== 'string') message.text = String(message.text ?? message.content ?? '');
    // The same at each start, since others may refer to it.
    message.id ||= `${conversation.id}_${index}`;
  }
  const { title = '' } = conversation;
  return { ...conversation, ...(typeof title !== 'string' && { title: String(title ?? '') }), messages } as Conversation;
}

// Another device may change the list while a turn works on its conversation here. The turn must
// go on with records that are part of the list: a known conversation stays the same object and
// takes over what was stored, and the messages that the turn holds stay in it.

const heldMessages = new Set<{ conversationId: string; message: ChatMessage }>();

/** Keeps a running turn's message in its conversation until the returned release is called. */
export function holdMessage(conversationId: string, message: ChatMessage): () => void {
  const held = { conversationId, message };
  heldMessages.add(held);
  return () => void heldMessages.delete(held);
}

function intoKnownRecords(conversations: Conversation[]): Conversation[] {
  const known = new Map(state.conversations.map((conversation) => [conversation.id, conversation]));
  return conversations.map((stored) => {
    const conversation = known.get(stored.id);
    if (!conversation) return stored;
    for (const { conversationId, message } of heldMessages) {
      const isThere = conversationId === stored.id && conversation.messages.includes(message);
      if (isThere) keepMessage(message, conversation.messages, stored.messages);
    }
    for (const member of Object.keys(conversation)) Reflect.deleteProperty(conversation, member);
    return Object.assign(conversation, stored);
  });
}

/** Puts the message in place of its stored copy, or else behind all that came before it. */
function keepMessage(message: ChatMessage, known: ChatMessage[], stored: ChatMessage[]) {
  const copy = stored.findIndex(({ id }) => id === message.id);
  if (copy >= 0) {
    stored[copy] = message;
    return;
  }
  const earlier = new Set(known.slice(0, known.indexOf(message)).map(({ id }) => id));
  stored.splice(stored.findLastIndex(({ id }) => earlier.has(id)) + 1, 0, message);
}

whenChangedElsewhere([CONVERSATIONS_KEY, CATEGORIES_KEY], () => {
  readLists();
  changes.conversations.call();
});
whenChangedElsewhere([FAVORITES_KEY], loadFavorites);
