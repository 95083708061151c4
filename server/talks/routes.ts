import { Hono } from 'hono';
import * as v from 'valibot';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { HotCounts, TalksFound } from '../../common/protocol/talks.ts';
import { findQuotes } from '../../common/quotes.ts';
import { longJson, QueryNumber, readJson, readQuery } from '../http.ts';
import type { Values } from '../store/values.ts';
import { historiesIn } from './histories.ts';
import { countHot } from './hot-counts.ts';

const BODY_LIMIT = 16 * 1024 * 1024;

const texts = v.array(v.string());
const span = v.tuple([v.number(), v.number()]);
const place = v.object({ conversationId: v.string(), messageId: v.string() });
const quoteSearch = v.object({
  conversations: texts,
  words: texts,
  wordsIn: v.array(v.object({ conversationId: v.string(), words: texts })),
  recalled: v.array(place),
  time: v.nullable(v.array(span)),
  inParts: v.boolean(),
  beginnings: v.nullable(v.array(v.object({ conversationId: v.string(), time: span }))),
  question: v.nullable(place),
});

const hotQuery = v.object({ tokens: QueryNumber });

/** What goes through all of the user's conversations. */
export function talkRoutes(values: Values) {
  const routes = new Hono();
  routes.post(ROUTES.searchTalks, async (c) => {
    const search = await readJson(c, quoteSearch, BODY_LIMIT);
    const quotes = await findQuotes(search, historiesIn(values, search.question, c.req.raw.signal));
    return longJson(c, { ok: true, quotes } satisfies TalksFound);
  });
  routes.get(ROUTES.hotCounts, async (c) => {
    const { tokens = 0 } = readQuery(c, hotQuery);
    const counts = await countHot(values, tokens, c.req.raw.signal);
    return c.json({ ok: true, counts } satisfies HotCounts);
  });
  return routes;
}
