/*
 * Answers pages' questions that concern all conversations: the log's tail without quoted talk, the
 * number of messages, and the addresses that a user gave. The counts and addresses take ids one by
 * one from `conversationIds`, which lets other requests in between, and query `values` for each.
 * The log's route instead compares new lines with what `sayings` returns, including messages that
 * the page sends along.
 */
import { Hono } from 'hono';
import * as v from 'valibot';
import { addressesWith } from '../../common/given-addresses.ts';
import { isInDeepNight } from '../../common/message-hour.ts';
import type { LogTailReply } from '../../common/protocol/log.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { GivenAddresses, HotCounts, TalkCounts } from '../../common/protocol/talks.ts';
import { QueryNumber, readJson, readQuery } from '../http.ts';
import type { Log } from '../log/log.ts';
import { readTail } from '../log/routes.ts';
import type { Memory } from '../memory/routes.ts';
import type { Values } from '../store/values.ts';
import { hideTalk } from './hide.ts';
import { countHot } from './hot-counts.ts';
import { conversationIds, historyOf, messagesAmong, saidInOneText } from './said.ts';
import { openSayings } from './sayings.ts';
import { searchRoutes } from './search.ts';

const BODY_LIMIT = 64 * 1024 * 1024;

/**
 * Messages that aren't saved yet come with the request. Only `id` and `text` are checked; other
 * fields are kept.
 */
const unsaved = v.array(v.looseObject({ id: v.string(), text: v.string() }));
const host = v.pipe(v.string(), v.minLength(1), v.maxLength(253));

/** Goes through all conversations for pages, which have only those that they show. */
export function talkRoutes({ values, memory, log }: { values: Values; memory: Memory; log: Log }) {
  const sayings = openSayings(values, memory.core.read);
  const routes = new Hono();
  routes.route('/', searchRoutes(values));

  routes.post(ROUTES.talkLog, async (c) => {
    const given = await readJson(c, v.object({ unsaved }), BODY_LIMIT);
    const tail = readTail(c, log);
    // An open log asks every two seconds, and mostly nothing is new.
    const entries = tail.entries.length > 0 ? await hideTalk(tail.entries, await sayings(given.unsaved)) : [];
    // `entries` has to come after the spread: it replaces the tail's own entries, which still
    // contain what was said.
    return c.json({ ...tail, entries } satisfies LogTailReply);
  });

  routes.get(ROUTES.hotCounts, async (c) => {
    const { tokens = 0 } = readQuery(c, v.object({ tokens: QueryNumber }));
    // The signal is looked at before each conversation, so one that has been started is still
    // counted to its end.
    const counts = await countHot(values, tokens, c.req.raw.signal);
    return c.json({ ok: true, counts } satisfies HotCounts);
  });

  routes.get(ROUTES.talkCounts, async (c) => {
    // The mere presence of `night` counts, whatever its value: `?night=0` asks for it too.
    const seeksNight = c.req.query('night') !== undefined;
    const counts = { messages: 0, inDeepNight: false };
    for await (const id of conversationIds(values)) {
      counts.messages += values.count(historyOf(id));
      // Once one conversation has a message from deep night, `||=` no longer calls `hasDeepNight`
      // for the rest, while the messages are still counted.
      if (seeksNight) counts.inDeepNight ||= hasDeepNight(values, id);
    }
    return c.json({ ok: true, ...counts } satisfies TalkCounts);
  });

  routes.get(ROUTES.talkAddresses, async (c) => {
    const { host: asked } = readQuery(c, v.object({ host }));
    const found = new Set<string>();
    for await (const id of conversationIds(values)) {
      const messages = messagesAmong(values.recordsWith(historyOf(id), asked));
      // Conversations stored as one text and messages stored one by one are both read here. The
      // set keeps an address once, however many messages repeat it.
      for (const { role, text } of [...saidInOneText(values, id), ...messages])
        if (role === 'user') for (const address of addressesWith(asked, text)) found.add(address);
    }
    return c.json({ ok: true, addresses: [...found] } satisfies GivenAddresses);
  });

  return routes;
}

/**
 * Looks at both forms of storage: first a history kept as one text, then, if that has no such
 * hour, the timestamps of messages stored singly.
 */
const hasDeepNight = (values: Values, conversationId: string) =>
  saidInOneText(values, conversationId).some(({ timestamp }) => isInDeepNight(timestamp)) ||
  values.members(historyOf(conversationId), 'timestamp').some(isInDeepNight);
