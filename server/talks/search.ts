/** Searches all conversations for what is worth quoting, for a persona who looks up what was said. */
import { Hono } from 'hono';
import * as v from 'valibot';
import { jsonOf, nameOf, partKey, placeInList, splitPart } from '../../common/parts.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { TalksFound, TalksSearch } from '../../common/protocol/talks.ts';
import { findQuotes, type Histories, type MessagePlace, type SaidMessage } from '../../common/quotes.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';
import { longJson, readJson } from '../http.ts';
import type { Values } from '../store/values.ts';
import { historyOf, messageOf, saidInOneText, storedIn, type StoredMessage } from './said.ts';

const BODY_LIMIT = 16 * 1024 * 1024;

const texts = v.array(v.string());
const span = v.tuple([v.number(), v.number()]);
const place = v.object({ conversationId: v.string(), messageId: v.string() });
/**
 * `conversations` may be null, which stands for all of them, while an empty list names none.
 */
const quoteSearch = v.object({
  conversations: v.nullable(texts),
  words: texts,
  wordsIn: v.array(v.object({ conversationId: v.string(), words: texts })),
  recalled: v.array(place),
  time: v.nullable(v.array(span)),
  inParts: v.boolean(),
  beginnings: v.nullable(v.array(v.object({ conversationId: v.string(), time: span }))),
  question: v.nullable(place),
});

export function searchRoutes(values: Values) {
  const routes = new Hono();
  routes.post(ROUTES.searchTalks, async (c) => {
    const search = await readJson(c, quoteSearch, BODY_LIMIT);
    // The request's own signal goes along, so that a search ends early when the page that asked
    // has gone.
    return longJson(c, await searchTalks(values, search, c.req.raw.signal));
  });
  return routes;
}

export async function searchTalks(values: Values, search: TalksSearch, gone?: AbortSignal): Promise<TalksFound> {
  const conversations = search.conversations ?? lastUsedFirst(values);
  return {
    ok: true,
    quotes: await findQuotes({ ...search, conversations }, historiesIn(values, search.question, gone)),
  };
}

/**
 * Compares `updatedAt` as stored text, the greatest first. A conversation without one counts as ''
 * and so comes last.
 */
function lastUsedFirst(values: Values): string[] {
  const all = values.names(CONVERSATIONS_KEY).map((name) => ({
    id: nameOf(name),
    usedAt: values.part(`${CONVERSATIONS_KEY}/${name}/updatedAt`) ?? '',
  }));
  return all.sort((one, other) => other.usedAt.localeCompare(one.usedAt)).map(({ id }) => id);
}

/** The histories in the database, as far as they lie before the question. Once the page has gone, they end. */
function historiesIn(values: Values, question: MessagePlace | null, gone?: AbortSignal): Histories<SaidMessage> {
  // Without a question, `question?.conversationId` is undefined, which equals no id, so no message
  // is taken for it.
  const isQuestion = (conversationId: string, { id }: StoredMessage) =>
    conversationId === question?.conversationId && id === question.messageId;
  return {
    async *backwards(conversationId, look, patterns) {
      if (gone?.aborted) return;
      // Messages kept together in one text come first, the last of them leading, then those stored
      // one by one.
      yield* saidInOneText(values, conversationId).filter(isSaid).toReversed().map(quotable);
      // Undefined for other conversations, and for a question that isn't stored as a part of its
      // own: then no bound is given.
      const before = conversationId === question?.conversationId ? placeOf(values, question) : undefined;
      for await (const messages of storedIn(values, conversationId, before, patterns)) {
        if (gone?.aborted) return;
        for (const [name, text] of messages) {
          // Decoding is spared where the raw text tells enough. A text that `look` rejects is
          // still decoded unless it is plain: it may be hidden or blank, and then it must yield
          // nothing at all, not the null that marks a passed-over message.
          const isWorthIt = jsonOf(text) !== '' && (look(text, nameOf(name)) || !isPlain(text));
          const message = isWorthIt && messageOf(name, text);
          if (!isWorthIt) yield null;
          else if (message && isSaid(message)) yield quotable(message);
        }
      }
    },
    // Gives up to `count` readable messages from `start` on. Hidden and blank ones are passed over
    // without counting, and the question ends the list even when fewer were found.
    from(start, count) {
      const said: SaidMessage[] = [];
      for (const message of messagesSince(values, start)) {
        if (said.length === count || isQuestion(start.conversationId, message)) break;
        if (isSaid(message)) said.push(quotable(message));
      }
      return said;
    },
  };
}

/** Whether a stored text is certainly that of a message with words that the user could read. */
const isPlain = (text: string) => /"text":"(?![\s"\\])/.test(text) && !text.includes('"hidden":');

/**
 * A message with nothing but a picture isn't quotable either, since its text is empty.
 */
const isSaid = ({ hidden, text }: StoredMessage) => !hidden && text.trim() !== '';

/** A message without its picture and all else that nobody quotes. */
const quotable = ({ id, role, text, timestamp, remindedAt }: StoredMessage): SaidMessage => ({
  id,
  role,
  text,
  timestamp,
  remindedAt,
});

/**
 * Finds where a message stands in its conversation's list. Undefined when it has no part of its
 * own, as when it lies in the one text.
 */
function placeOf(values: Values, { conversationId, messageId }: MessagePlace) {
  const part = partKey(historyOf(conversationId), messageId);
  const text = values.part(part);
  return text === null ? undefined : placeInList(splitPart(part)[1], text);
}

/** A message and all behind it. */
function* messagesSince(values: Values, start: MessagePlace): Generator<StoredMessage> {
  const whole = saidInOneText(values, start.conversationId);
  const at = whole.findIndex(({ id }) => id === start.messageId);
  // The check matters: `findIndex` gives -1 for a missing message, and `slice(-1)` would yield the
  // last one instead of none.
  if (at >= 0) yield* whole.slice(at);
  const first = placeOf(values, start);
  // Without a place there is nothing to start from, so the loop runs over an empty list.
  for (const [name, text] of first ? values.from(historyOf(start.conversationId), first) : []) {
    const message = messageOf(name, text);
    if (message) yield message;
  }
}
