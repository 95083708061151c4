/** Reads what was said in the user's conversations, for whoever goes through all of it. */
import { setImmediate as nextTask } from 'node:timers/promises';
import { isRecord, parseJson } from '../../common/json.ts';
import { jsonOf, nameOf, partKey } from '../../common/parts.ts';
import type { PartTree } from '../../common/protocol/store.ts';
import { CONVERSATIONS_KEY, messagesFrom, withText } from '../../common/record-lists.ts';
import type { Values } from '../store/values.ts';
import { openPauses } from './pauses.ts';

/** The number of characters that are read in one task, so that the server answers others in between. */
const PIECE = 300_000;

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
  const history = historyOf(conversationId);
  for (let before: [place: number, name: string] | null = [Infinity, '']; before;) {
    const { messages, hasMore } = values.earlier(history, before, PIECE);
    yield* messages.flatMap(([name, text]) => messageOf(name, text) ?? []);
    const first = messages.at(-1);
    before = hasMore && first ? [Number.parseFloat(first[1]), first[0]] : null;
    await nextTask();
  }
}

/** The messages of a conversation that is stored as one text, since they had no ids. */
export function saidInOneText(values: Values, conversationId: string): StoredMessage[] {
  const whole = values.part(historyOf(conversationId));
  return whole === '[]' ? [] : messagesFrom(parseJson(whole ?? ''), conversationId);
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

function messageOf(name: string, text: string | null): StoredMessage | null {
  const message: unknown = parseJson(jsonOf(text ?? ''));
  return isRecord(message) ? withText({ ...message, id: nameOf(name) }) : null;
}
