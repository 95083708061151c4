/** Reads what was said in the user's conversations, for whoever goes through all of it. */
import { setImmediate as nextTask } from 'node:timers/promises';
import { isRecord, parseJson } from '../../common/json.ts';
import { jsonOf, nameOf, partAbove, partKey, splitPart, type PlaceInList } from '../../common/parts.ts';
import { withPictureNotes } from '../../common/pictures-in-text.ts';
import { CONVERSATIONS_KEY, messagesFrom, withText } from '../../common/record-lists.ts';
import type { Values } from '../store/values.ts';

/** The number of characters that are read in one task, so that the server answers others in between. */
const PIECE = 300_000;

/** A message as it is stored, of any version. */
export type StoredMessage = Record<string, any> & { id: string; text: string };

/** The id of a message, and its JSON. */
type Undecoded = readonly [id: string, json: string];

const historyOf = (conversationId: string) => partKey(partKey(CONVERSATIONS_KEY, conversationId), 'messages');

/** The messages of a conversation, the newest first, without damaged ones. */
export async function* saidIn(values: Values, conversationId: string): AsyncGenerator<StoredMessage> {
  for await (const piece of undecodedIn(values, conversationId))
    for (const each of piece) {
      const message = decoded(each);
      if (message) yield message;
    }
}

/**
 * The same messages in pieces, to be `decoded` where that is worth it: most time goes into that. With `before`, only those
 * in front of the message with this id.
 */
export async function* undecodedIn(
  values: Values,
  conversationId: string,
  before = '',
): AsyncGenerator<readonly Undecoded[]> {
  const history = historyOf(conversationId);
  yield wholeHistory(values, history).toReversed();
  let place: PlaceInList | null = (before && placeOf(values, history, before)) || [Infinity, ''];
  while (place) {
    const { messages, hasMore } = values.earlier(history, place, PIECE);
    yield messages.map(undecoded);
    const first = messages.at(-1);
    place = hasMore && first ? [Number.parseFloat(first[1]), first[0]] : null;
    await nextTask();
  }
}

/** A message of a conversation and all behind it. */
export function* saidFrom(values: Values, conversationId: string, messageId: string): Generator<StoredMessage> {
  const history = historyOf(conversationId);
  const place = placeOf(values, history, messageId);
  const whole = wholeHistory(values, history);
  const found = place ? values.from(history, place) : whole.slice(whole.findIndex(([id]) => id === messageId));
  for (const each of found) {
    const message = decoded(place ? undecoded(each) : each);
    if (message) yield message;
  }
}

function placeOf(values: Values, history: string, messageId: string): PlaceInList | null {
  const part = partKey(history, messageId);
  const text = values.part(part);
  return text === null ? null : [Number.parseFloat(text), splitPart(part)[1]];
}

const undecoded = ([name, text]: readonly [name: string, text: string]): Undecoded => [nameOf(name), jsonOf(text)];

/** Gives a message the form in which a page reads it; null for a damaged one. */
export function decoded([id, json]: Undecoded): StoredMessage | null {
  const stored: unknown = parseJson(json);
  if (!isRecord(stored)) return null;
  const message: StoredMessage = withText({ ...stored, id });
  if (message.role === 'ai' && !message.hidden) message.text = withPictureNotes(message.text);
  return message;
}

/** The messages of a history that is one text, since they lack ids; else none. */
function wholeHistory(values: Values, history: string): Undecoded[] {
  const text = values.part(history) ?? '[]';
  if (text === '[]') return [];
  return messagesFrom(parseJson(text), nameOf(partAbove(history))).map((each) => [each.id, JSON.stringify(each)]);
}
