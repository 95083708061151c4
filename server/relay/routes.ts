import type { IncomingMessage } from 'node:http';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { Hono } from 'hono';
import * as v from 'valibot';
import { type LogLevel, type RelayFailure, ROUTES } from '../../common/protocol.ts';
import { standIns } from '../addresses.ts';
import { readJson } from '../http.ts';
import type { Log } from '../log/log.ts';
import { Unreachable } from './failures.ts';
import { askProvider } from './provider.ts';
import { passReply } from './reply.ts';
import { readHeaders, readUrl } from './request.ts';

/** Pictures and voice travel inside the JSON. */
const MAX_BODY_BYTES = 64 * 1024 * 1024;
const LONGEST_TIMEOUT_MS = 10 * 60_000;
/** The page watches the same silence and explains it better, so it gets to speak first. */
const PAGE_FIRST_MS = 1000;

const Asked = v.object({
  url: v.string(),
  method: v.picklist(['POST', 'GET']),
  headers: v.optional(v.record(v.string(), v.string()), {}),
  body: v.optional(v.string()),
  timeoutMs: v.optional(v.number(), 120_000),
});

/** Performs the page's requests to AI providers, which a browser would often block between two sites. */
export function relayRoutes({ log, addresses }: { log: Log; addresses: Record<string, string> }) {
  const standIn = standIns(addresses);
  const routes = new Hono<{ Bindings: HttpBindings }>();

  routes.post(ROUTES.relay, async (c) => {
    const asked = await readJson(c, Asked, MAX_BODY_BYTES);
    const { method } = asked;
    const url = standIn(readUrl(asked.url));
    const headers = readHeaders(asked.headers);
    const ownPort = c.env.incoming.socket.localPort!;
    const timeoutMs = Math.min(Math.max(asked.timeoutMs, 1), LONGEST_TIMEOUT_MS);

    const started = performance.now();
    // The host alone: paths and queries can hold keys.
    const note = (level: LogLevel, outcome: string) =>
      log.write(level, 'Relay', `${method} ${url.host} ${Math.round(performance.now() - started)} ms：${outcome}`);

    const pageLeft = c.req.raw.signal;
    const noteFailure = (reason: string) => {
      if (pageLeft.aborted) note('DEBUG', '页面取消了请求');
      else note('WARN', reason);
    };

    let reply: IncomingMessage;
    try {
      reply = await askProvider({ url, method, headers, body: asked.body, ownPort }, timeoutMs, pageLeft);
    } catch (error) {
      noteFailure((error as Error).message);
      if (pageLeft.aborted) return RESPONSE_ALREADY_SENT;
      if (error instanceof Unreachable) {
        return c.json({ ok: false, relayError: true, message: error.message } satisfies RelayFailure, 502);
      }
      throw error;
    }
    // At once, since the side that breaks takes the other one down with it.
    reply.once('error', (error) => noteFailure(`回复没有传完（${error.message}）`));
    const whole = await passReply(reply, c.env.outgoing, timeoutMs + PAGE_FIRST_MS);
    if (whole) note('DEBUG', `HTTP ${reply.statusCode}`);
    return RESPONSE_ALREADY_SENT;
  });

  return routes;
}
