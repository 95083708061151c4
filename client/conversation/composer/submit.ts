/** Puts the user's message into its conversation and asks for the reply. */
import { generateId } from '../../base/ids.ts';
import { handleUserInput, showWaitingReplies } from '../../chat/turn/index.ts';
import { getCurrentConversation } from '../../state/app-state.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { switchConversation } from '../../state/view.ts';
import { refreshAutoConversationTitle } from '../lifecycle/auto-title.ts';
import { createConversation } from '../lifecycle/conversations.ts';
import {
  attachComposerImageToMessage,
  consumePendingComposerImage,
  isProcessingPicture,
  pendingComposerImage,
} from './picture.ts';

/** The same text again within this time was sent twice by accident. */
const REPEAT_MS = 900;
/** Enough of a picture's data to tell two pictures apart. */
const PICTURE_KEY_LENGTH = 96;

const recentSubmitKeys = new Map<string, number>();

/** Whether a text may be sent. Each channel counts by itself: the same text may be typed and spoken. */
export function claimMessageSubmission(text: string, channel = 'text'): boolean {
  // Monotonic, unlike the time of day.
  const now = performance.now();
  for (const [key, time] of recentSubmitKeys) {
    if (now - time >= REPEAT_MS) recentSubmitKeys.delete(key);
  }
  const key = `${channel}:${text.trim()}`;
  if (recentSubmitKeys.has(key)) return false;
  recentSubmitKeys.set(key, now);
  return true;
}

/** Sends a text with the attached picture. False when nothing was sent, and the text should stay in its field. */
export function submitText(text: string, channel = 'text'): boolean {
  const picture = pendingComposerImage()?.dataUrl ?? '';
  if (isProcessingPicture() || !(text.trim() || picture)) return false;
  if (!claimMessageSubmission(text.trim() || picture.slice(-PICTURE_KEY_LENGTH), channel)) return false;
  sendMessage(text);
  return true;
}

/** For recognised speech. Returns whether the text was sent. */
export const processVoiceInput = (text: string): boolean => text.trim() !== '' && submitText(text, 'voice');

/** Sends to the open conversation, or to a new one. */
function sendMessage(text: string) {
  const message = attachComposerImageToMessage(userMessage(text), consumePendingComposerImage());
  postMessage(message, getCurrentConversation() ?? createConversation());
}

export const userMessage = (text: string): ChatMessage => ({
  id: generateId(),
  role: 'user',
  text: text.trim(),
  timestamp: new Date().toLocaleTimeString(),
});

/** Adds a message of the user's, asks for the reply, and opens the conversation. */
export function postMessage(message: ChatMessage, conversation: Conversation) {
  showWaitingReplies();
  conversation.messages.push(message);
  void refreshAutoConversationTitle(conversation);
  void handleUserInput(message, conversation);
  switchConversation(conversation.id);
}
