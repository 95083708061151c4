/** Reads what was said in the user's conversations, for whoever goes through all of it. */
import { setImmediate as nextTask } from 'node:timers/promises';
import { isRecord, parseJson } from '../../common/json.ts';
import { jsonOf, nameOf, partKey, placeInList, type PlaceInList } from '../../common/parts.ts';
import { withReadableWords } from '../../common/pictures-in-text.ts';
import type { PartTree } from '../../common/protocol/store.ts';
import { CONVERSATIONS_KEY, messagesFrom, withText } from '../../common/record-lists.ts';
import type { Values } from '../store/values.ts';
import { openPauses } from './pauses.ts';

/** The number of characters that are read in one task, so that the server answers others in between. */
const PIECE = 100_000;

/** A message as it is stored, of any version. */
export type StoredMessage = Record<string, any> & { id: string; text: string };

/** The part with a conversation's messages. */
export const historyOf = (conversationId: string) => partKey(partKey(CONVERSATIONS_KEY, conversationId), 'messages');

/** The ids of all conversations. Whoever looks into each of them with a query leaves others time in between. */
export async function* conversationIds(values: Values): AsyncGenerator<string> {
  const pause = openPauses();
  for (const name of values.names(CONVERSATIONS_KEY)) {
    yield nameOf(name);
    await pause();
  }
}

/** The messages of a conversation, the newest first, without damaged ones. */
export async function* saidIn(values: Values, conversationId: string): AsyncGenerator<StoredMessage> {
  yield* saidInOneText(values, conversationId).toReversed();
  for await (const messages of storedIn(values, conversationId))
    yield* messages.flatMap(([name, text]) => messageOf(name, text) ?? []);
}

/**
 * The messages of a conversation before a place, the newest first, as they are stored: most time goes into decoding them
 * with `messageOf`. They come in pieces, each in a task of its own. Those that are like none of the patterns lack their JSON.
 */
export async function* storedIn(
  values: Values,
  conversationId: string,
  before: PlaceInList = [Infinity, ''],
  patterns?: readonly string[],
): AsyncGenerator<readonly [name: string, text: string][]> {
  const history = historyOf(conversationId);
  for (let place: PlaceInList | null = before; place;) {
    const { messages, hasMore } = values.earlier(history, place, PIECE, undefined, patterns);
    yield messages;
    const first = messages.at(-1);
    place = hasMore && first ? placeInList(...first) : null;
    await nextTask();
  }
}

/** The messages of a conversation that is stored as one text, since they had no ids. */
export function saidInOneText(values: Values, conversationId: string): StoredMessage[] {
  const whole = values.part(historyOf(conversationId));
  return whole === '[]' ? [] : messagesFrom(parseJson(whole ?? ''), conversationId).map(withReadableWords);
}

/** The messages among changed parts, without deleted and damaged ones. */
export function* messagesAmong(parts: PartTree): Generator<StoredMessage> {
  for (const [above, texts] of Object.entries(parts)) {
    const [key, conversation, list] = above.split('/');
    if (key !== CONVERSATIONS_KEY || !conversation) continue;
    if (list) yield* Object.entries(texts).flatMap(([name, text]) => messageOf(name, text) ?? []);
    else if (texts.messages) yield* messagesFrom(parseJson(texts.messages), nameOf(above));
  }
}

/** A message as a page reads it; null for a damaged one. */
export function messageOf(name: string, text: string | null): StoredMessage | null {
  const stored: unknown = parseJson(jsonOf(text ?? ''));
  if (!isRecord(stored)) return null;
  return withReadableWords(withText({ ...stored, id: nameOf(name) }));
}
