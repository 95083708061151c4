import type { Histories, MessagePlace, SaidMessage } from '../../common/quotes.ts';
import type { Values } from '../store/values.ts';
import { decoded, saidFrom, type StoredMessage, undecodedIn } from './said.ts';

/** Whether the user has certainly read a message. Its text stands in front of all that an operation may have brought. */
const isPlain = (json: string) => /"text":"(?![\s"\\])/.test(json) && !json.includes('"hidden":');

const isSaid = ({ hidden, text }: StoredMessage) => !hidden && text.trim() !== '';

/** The histories in the database, as far as they lie before the question. Nothing more is read once the page has gone. */
export const historiesIn = (
  values: Values,
  question: MessagePlace | null,
  gone: AbortSignal,
): Histories<SaidMessage> => ({
  async *backwards(conversationId, look) {
    if (gone.aborted) return;
    const before = question?.conversationId === conversationId ? question.messageId : '';
    for await (const piece of undecodedIn(values, conversationId, before)) {
      if (gone.aborted) return;
      for (const each of piece) {
        const [id, json] = each;
        if (!look(json, id) && isPlain(json)) {
          yield null;
          continue;
        }
        const message = decoded(each);
        if (message && isSaid(message)) yield message as unknown as SaidMessage;
      }
    }
  },
  from({ conversationId, messageId }, count) {
    const found: SaidMessage[] = [];
    for (const message of saidFrom(values, conversationId, messageId)) {
      if (found.length === count || (question?.conversationId === conversationId && message.id === question.messageId))
        break;
      const { id, role, text, timestamp, remindedAt } = message;
      if (isSaid(message)) found.push({ id, role, text, timestamp, remindedAt });
    }
    return found;
  },
});
