import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import { LEVELS } from '../../common/log-lines.ts';
import type { LogLevel, LogTailReply } from '../../common/protocol/log.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { QueryLimit, QueryNumber, readJson, readQuery } from '../http.ts';
import type { Log } from './log.ts';

const MAX_BATCH_BYTES = 1024 * 1024;

const PageLines = v.object({
  items: v.array(
    v.object({ level: v.picklist(['error', 'warn', 'debug', 'info']), text: v.string(), page: v.string() }),
  ),
});

const Tail = v.object({
  level: v.optional(v.picklist(LEVELS)),
  tags: v.optional(v.string()),
  search: v.optional(v.string()),
  since: QueryNumber,
  sinceSeq: QueryNumber,
  limit: QueryLimit,
});

/** Takes lines from the page into the log, and gives the log to its viewer. */
export function logRoutes(log: Log) {
  const routes = new Hono();

  routes.post(ROUTES.clientLog, async (c) => {
    const { items } = await readJson(c, PageLines, MAX_BATCH_BYTES);
    for (const { level, text, page } of items) {
      const { tag, message } = splitModule(text);
      log.write(level.toUpperCase() as LogLevel, tag, message, page);
    }
    return c.json({ ok: true });
  });

  routes.get(ROUTES.logTail, (c) => c.json(readTail(c, log)));

  return routes;
}

/** The lines for which an address asks. */
export function readTail(c: Context, log: Log): LogTailReply {
  const { tags: tag, ...rest } = readQuery(c, Tail);
  return log.tail({ ...rest, tag });
}

/** Splits a line of the page, which starts with its module, `[Store] …`, or with a plug-in's name, `[Mod:name] …`. */
function splitModule(text: string): { tag: string; message: string } {
  const prefix = /^\[(?:Mod:([^\]\n]+)|([A-Za-z][\w.-]*))\]\s*/.exec(text);
  if (!prefix) return { tag: 'Page', message: text };
  return { tag: (prefix[1] ?? prefix[2])!, message: text.slice(prefix[0].length) };
}
