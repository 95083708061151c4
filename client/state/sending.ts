/**
 * Each message that is being sent stays in this browser until it is saved, since the page may end before that. The next
 * page gives it back to the composer, unless the server has it.
 */
import { timeOfMessage } from '../../common/message-time.ts';
import { timeOfId } from '../../common/time-of-id.ts';
import { pause } from '../base/pause.ts';
import { parts, saveNow, serverReached } from '../platform/store/index.ts';
import { keep, keptKeys, readKept } from '../platform/store/local.ts';
import { findConversation } from './app-state.ts';
import { hasEarlier, loadHistoryUntil, messagesIn } from './conversation-records.ts';
import type { ChatMessage } from './records.ts';
import { forgetSentPictures } from './sent-pictures.ts';
import { type ComposerImage, keepUnsent, readPicture, unsentChanged, unsentIn } from './unsent.ts';

/**
 * Begins the key of each message. A slow server leaves the user time to send the next one, also from another tab, and
 * that mustn't take the place of the first. Since ids begin with the time, sorted keys are in the order of sending.
 */
const KEY = 'ostrel_sending';

interface Sending {
  conversationId: string;
  messageId: string;
  text: string;
  picture: ComposerImage | null;
  /** Set by a page that has just opened. One that is still sending this takes the mark away. */
  isAsked?: boolean;
}

/** How long a page has to answer that it is still there. On a busy computer, that takes a while. */
const ANSWER_MS = 1500;

/** Runs `send`, which adds the message to its conversation and saves that. */
export function keepWhileSending(sending: Sending, send: () => void) {
  const key = `${KEY}_${sending.messageId}`;
  // Where there is no room for the picture, the words stay at least.
  const keepIt = () => keep(key, sending) || keep(key, { ...sending, picture: null });
  const answer = (change: StorageEvent) => change.key === key && keepIt();
  addEventListener('storage', answer);
  keepIt();
  keepUnsent();
  send();
  void saveNow().then(() => {
    removeEventListener('storage', answer);
    forget(key);
  });
}

const forget = (key: string) => keep(key, {});

/** Asks whether another page is still sending this. False if there is nothing to ask, or no room for the question. */
function askAbout(key: string): boolean {
  const sending = readKept(key);
  return 'messageId' in sending && keep(key, { ...sending, isAsked: true });
}

/** Looks for what the pages before this one were sending. Only the server knows whether it was saved. */
export function startGivingBack() {
  const left = keptKeys(KEY);
  if (left.length === 0) return;
  const ask = async () => {
    if (!(await parts.refresh())) return;
    stop();
    const asked = new Set(left.filter(askAbout));
    await Promise.all([pause(ANSWER_MS), ...left.map((key) => loadSince(readKept(key)))]);
    // Each goes in front of what is unsent, so the last is the first.
    for (const key of left.toReversed()) {
      const sending = readKept(key) as Partial<Sending>;
      // Another tab may have sent it by now, or be about to.
      const isLeft = sending.messageId && (sending.isAsked || !asked.has(key));
      if (isLeft && giveBack(sending as Sending)) forget(key);
    }
  };
  const stop = serverReached.add((isThere) => isThere && ask());
  void ask();
}

/** Other devices write with their own clocks, which may be set to the wrong zone. */
const CLOCKS_DIFFER_MS = 24 * 60 * 60_000;

/** Tells whether messages reach back to when another one was sent, and so have it if it was saved. */
const reachBackTo = (messageId: string) => (messages: readonly ChatMessage[]) => {
  const start = timeOfId(messageId) - CLOCKS_DIFFER_MS;
  const oldest = messages[0] ? timeOfMessage(messages[0]) : 0;
  return (oldest > 0 && oldest < start) || messages.some(({ id }) => id === messageId);
};

/** Waits until the page has all that has come since a message was sent, and with it the message, if it was saved. */
async function loadSince({ conversationId, messageId = '' }: Partial<Sending>) {
  const conversation = findConversation(conversationId ?? null);
  if (conversation) await loadHistoryUntil(conversation, reachBackTo(messageId));
}

/**
 * Returns false if the message has to wait for another page: the composer holds only one picture, and without the server
 * nobody knows whether the message was saved.
 */
function giveBack({ conversationId, messageId, text, ...kept }: Sending): boolean {
  const picture = readPicture(kept.picture);
  const conversation = findConversation(conversationId);
  const messages = messagesIn(conversationId);
  if (messages.some(({ id }) => id === messageId)) return true;
  if (conversation && hasEarlier(conversation) && !reachBackTo(messageId)(messages)) return false;
  forgetSentPictures((_, id) => id === messageId);
  const unsent = unsentIn(conversation && conversationId);
  if (picture && unsent.picture && picture.dataUrls[0] !== unsent.picture.dataUrls[0]) return false;
  // A page that ended at the wrong moment has left the words in both places.
  if (!`${unsent.text}\n`.startsWith(`${text}\n`)) unsent.text = [text, unsent.text].filter(Boolean).join('\n');
  unsent.picture ??= picture;
  keepUnsent();
  unsentChanged.call();
  return true;
}
