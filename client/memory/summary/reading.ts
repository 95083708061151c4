/** Chooses what of a conversation a summary reads: what no summary has read yet, and a little of what came before. */
import { timeOfMessage } from '../../../common/message-time.ts';
import { timeOfId } from '../../../common/time-of-id.ts';
import { cutText, DAY_MS } from '../../base/text.ts';
import { type DatedMessage, withDays } from '../../chat/prompt/day-marks.ts';
import { NO_WORDS } from '../../chat/prompt/dialogue.ts';
import { wordsWithPicture } from '../../chat/prompt/pictures.ts';
import { serverTime } from '../../platform/server/clock.ts';
import type { RequestMessage } from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { diaryTime } from '../days.ts';
import { READ_MARK } from './prompts.ts';

export interface Portion {
  /** Noted down already: it only makes the rest understandable. */
  before: readonly ChatMessage[];
  fresh: readonly ChatMessage[];
  /** Whether the memory is newer than this, and so is right where both differ. */
  isOutdated: boolean;
}

/** How much of what was noted down already is read again: three rounds tell what “它” and “那天” mean. */
export const BEFORE = 6;

/**
 * How much older words have to be than what other conversations have brought. A change of the last weeks may be news that
 * this conversation alone has, even if another one was noted down first.
 */
const OUTDATED_MS = 30 * DAY_MS;

/**
 * The portions to read, oldest first, of no more than `count` new messages. Where nothing is new, all is read once more:
 * whoever asks for that misses something in the memory. `history` may lack what came before the last `count` and `BEFORE`
 * messages.
 */
export function portionsOf(
  conversation: Conversation,
  history: readonly ChatMessage[],
  isSaid: (message: ChatMessage, at: number, all: readonly ChatMessage[]) => boolean,
  count: number,
): Portion[] {
  const said = history.filter(isSaid);
  const unread = firstUnread(conversation, history, said);
  const isReread = unread < 0;
  const start = Math.max(0, unread, said.length - count);
  const knownTo = toldElsewhere(conversation) - (isReread ? 0 : OUTDATED_MS);
  const isCurrent = (message: ChatMessage) => (timeOfMessage(message) || Infinity) >= knownTo;
  const current = said.findIndex((message, at) => at >= start && message.role === 'user' && isCurrent(message));
  const middle = current < 0 ? said.length : current;
  const portionOf = (from: number, to: number, isOutdated: boolean): Portion => {
    const isAfterRead = from > start || start === unread;
    const before = isAfterRead ? said.slice(Math.max(0, from - BEFORE), from) : [];
    return { before, fresh: said.slice(from, to), isOutdated };
  };
  const portions = [portionOf(start, middle, true), portionOf(middle, said.length, false)];
  return portions.filter(({ fresh }) => fresh.some(({ role }) => role === 'user'));
}

/** The halves of a portion, by the rounds that begin with a message of the user; none of a single round. */
export function halvesOf(portion: Portion): Portion[] {
  const { fresh } = portion;
  const starts = fresh.flatMap(({ role }, at) => (at > 0 && role === 'user' ? at : []));
  const middle = starts[Math.floor(starts.length / 2)];
  if (!middle) return [];
  return [fresh.slice(0, middle), fresh.slice(middle)].map((half) => ({ ...portion, fresh: half }));
}

/**
 * The place of the first message that no summary has read; -1 if there is none. The last one that was read may have been
 * deleted since, but its id tells when that was.
 */
function firstUnread(
  { summarisedTo = '' }: Conversation,
  history: readonly ChatMessage[],
  said: readonly ChatMessage[],
): number {
  const last = history.findLastIndex(({ id }) => id === summarisedTo);
  const read = new Set(history.slice(0, last + 1));
  const isRead = (message: ChatMessage) =>
    last < 0 ? timeOfMessage(message) < timeOfId(summarisedTo) : read.has(message);
  return said.findIndex((message) => message.role === 'user' && !isRead(message));
}

/** Up to when the memory knows what was said in other conversations. The clock of some device may have been ahead. */
function toldElsewhere({ id }: Conversation): number {
  const times = state.memoryCore.diary.filter(({ conversationId }) => conversationId !== id).map(diaryTime);
  return Math.max(0, ...times.filter((time) => time <= serverTime()));
}

/** The longest part of a message that the model reads: the beginning of a pasted text tells what it was about. */
const MAX_MESSAGE = 4000;

/** The newest messages that fit, but at least the last. */
export function newestWithin({ before, fresh }: Portion, amount: number): RequestMessage[] {
  const messages: DatedMessage[] = [];
  let left = amount;
  for (const said of [...before, ...fresh].toReversed()) {
    const text = cutText(said.text, MAX_MESSAGE);
    const words = (said.imageDescription ? wordsWithPicture({ ...said, text }) : text) || NO_WORDS;
    const content = before.length > 0 && said === fresh[0] ? `${READ_MARK}\n${words}` : words;
    left -= content.length;
    if (left < 0 && messages.length > 0) break;
    const role = said.role === 'user' ? 'user' : 'assistant';
    messages.unshift({ message: { role, content }, time: timeOfMessage(said) });
  }
  return withDays(messages);
}
