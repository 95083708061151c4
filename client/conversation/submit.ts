/** Takes what the user says into a conversation and asks for the reply. */
import { generateId } from '../base/ids.ts';
import { handleUserInput } from '../chat/turn/index.ts';
import { getCurrentConversation, state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { refreshAutoConversationTitle, UNTITLED } from './auto-title.ts';
import { switchConversation } from './main-view.ts';

/** The same text again within this time is the same message, sent twice by accident. */
const REPEAT_MS = 900;
const recentSubmitKeys = new Map<string, number>();

/** Whether a text may be sent; by channel, since a text may well be said and typed. */
export function claimMessageSubmission(text: string, channel = 'text'): boolean {
  const now = Date.now();
  for (const [key, time] of recentSubmitKeys) {
    if (now - time >= REPEAT_MS) recentSubmitKeys.delete(key);
  }
  const key = `${channel}:${text.trim()}`;
  if (recentSubmitKeys.has(key)) return false;
  recentSubmitKeys.set(key, now);
  return true;
}

/** Sends to the open conversation, or else begins one. */
export function sendMessage(text: string) {
  const conversation = getCurrentConversation() ?? createConversation();
  const message: ChatMessage = { id: generateId(), role: 'user', text, timestamp: new Date().toLocaleTimeString() };
  conversation.messages.push(message);
  refreshAutoConversationTitle(conversation);
  requestReply(message, conversation);
  switchConversation(conversation.id);
}

/** Asks for the reply to a message, or once more when none came. */
export function requestReply(message: ChatMessage, conversation: Conversation) {
  state.voiceState = 'thinking';
  changes.voiceState.call();
  void handleUserInput(message, conversation);
}

function createConversation(): Conversation {
  const now = new Date().toISOString();
  const conversation: Conversation = {
    id: generateId(),
    title: UNTITLED,
    categoryId: state.activeCategoryId,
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
