/** Reads what was said in the user's conversations, for whoever goes through all of it. */
import { setImmediate as nextTask } from 'node:timers/promises';
import { isRecord, parseJson } from '../../common/json.ts';
import { jsonOf, nameOf, partKey } from '../../common/parts.ts';
import { CONVERSATIONS_KEY, messagesFrom, withText } from '../../common/record-lists.ts';
import type { Values } from '../store/values.ts';

/** The number of characters that are read in one task, so that the server answers others in between. */
const PIECE = 300_000;

/** A message as it is stored, of any version. */
export type StoredMessage = Record<string, any> & { id: string; text: string };

/** The messages of a conversation, the newest first, without damaged ones. */
export async function* saidIn(values: Values, conversationId: string): AsyncGenerator<StoredMessage> {
  const history = partKey(partKey(CONVERSATIONS_KEY, conversationId), 'messages');
  const whole = values.part(history);
  // Messages without ids are one text.
  if (whole !== '[]') yield* messagesFrom(parseJson(whole ?? ''), conversationId).toReversed() as StoredMessage[];
  for (let before: [place: number, name: string] | null = [Infinity, '']; before;) {
    const { messages, hasMore } = values.earlier(history, before, PIECE);
    for (const [name, text] of messages) {
      const message: unknown = parseJson(jsonOf(text));
      if (isRecord(message)) yield withText({ ...message, id: nameOf(name) });
    }
    const first = messages.at(-1);
    before = hasMore && first ? [Number.parseFloat(first[1]), first[0]] : null;
    await nextTask();
  }
}
