/** What was said last in a conversation, as its row shows it. Of most, the page gets that only once the row is in sight. */
import { port } from '../../base/port.ts';
import { cutText } from '../../base/text.ts';
import { isMessageShown } from '../../chat/turn/deliver.ts';
import { serverReached } from '../../platform/store/index.ts';
import {
  hasEarlier,
  hasMessages,
  lastMessage,
  loadHistoryEnd,
  loadHistoryUntil,
} from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { messageDisplayText } from '../history/message-text.ts';

const MAX_PREVIEW = 56;
/** How much markup is read for the preview: enough for its visible characters. */
const MAX_READ = 2000;

/** Called when a row can show more than the last time. */
export const lastWordsArrived = port<[]>('[对话] 列表没能更新:');

// Rows that were drawn without a server ask again.
serverReached.add((isThere) => isThere && lastWordsArrived.call());

/** The last visible message in one line. Empty while it is being loaded. */
export function conversationPreviewText(conversation: Conversation): string {
  const last = lastMessage(conversation, isMessageShown);
  if (!last && hasEarlier(conversation)) void loadLastWords(conversation);
  if (!last && hasMessages(conversation)) return '';
  const said = messageDisplayText(cutText(last?.text ?? '', MAX_READ));
  const line = said
    .replace(/<[^>]*>/g, ' ')
    .replace(/[`*_>#]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return cutText(line, MAX_PREVIEW) || (last?.imageDataUrl ? '[图片]' : '还没有消息');
}

/** The conversations whose last words are on their way. */
const awaited = new Set<string>();

/** Loads the last visible message. Conversations whose rows are drawn together share a request. */
async function loadLastWords(conversation: Conversation) {
  const { id } = conversation;
  if (awaited.has(id)) return;
  awaited.add(id);
  const isThere = (messages: readonly ChatMessage[]) => messages.some(isMessageShown);
  // Behind it may stand a whole task of hidden steps, though seldom.
  const hasArrived =
    isThere(await loadHistoryEnd(conversation, 2)) || isThere(await loadHistoryUntil(conversation, isThere));
  awaited.delete(id);
  if (hasArrived) lastWordsArrived.call();
}
