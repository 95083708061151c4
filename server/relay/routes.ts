import { type IncomingMessage, type ServerResponse, validateHeaderName, validateHeaderValue } from 'node:http';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { Hono } from 'hono';
import * as v from 'valibot';
import type { LogLevel } from '../../common/protocol/log.ts';
import { AT_WORK_MS, type AtWorkAnswer, RELAYED_HEADER, type RelayFailure } from '../../common/protocol/relay.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { Egress } from '../egress/egress.ts';
import { readJson, Refused, streamToPage } from '../http.ts';
import type { Log } from '../log/log.ts';
import { askProvider, isWebAddress, Unreachable } from './provider.ts';

/** The largest request: images and audio are sent inside the JSON. */
const MAX_BODY_BYTES = 64 * 1024 * 1024;
/** Enough for a model on the user's own computer, which may read its prompt for many minutes. */
const LONGEST_TIMEOUT_MS = 30 * 60_000;
/** How much longer the relay waits than the page, which has the same time-out and a better message for it. */
const GRACE_MS = 1000;

const Asked = v.object({
  url: v.string(),
  method: v.picklist(['POST', 'GET']),
  headers: v.optional(v.record(v.string(), v.string()), {}),
  body: v.optional(v.string()),
  timeoutMs: v.optional(v.number(), 120_000),
  answering: v.optional(v.array(v.string()), []),
});

const AtWork = v.object({ page: v.string(), answering: v.array(v.string()) });

/**
 * Sends the page's requests to AI providers, many of which a browser would block as cross-origin. `answering` names the
 * user's messages for which that happens now, or for which the persona does something on any page.
 */
export function relayRoutes(log: Log, egress: Pick<Egress, 'ask'>) {
  const routes = new Hono<{ Bindings: HttpBindings }>();
  /** The messages that are being answered, by request. */
  const answering = new Set<readonly string[]>();
  /**
   * The messages for which the persona does something, each with the page. Between her requests, no connection tells of
   * that. A page says so again with each sign of life that it gets (`ALIVE_MS`).
   */
  const atWork = new Map<string, { page: string; until: number }>();

  routes.post(ROUTES.relay, async (c) => {
    const asked = await readJson(c, Asked, MAX_BODY_BYTES);
    answering.add(asked.answering);
    // This also comes when the page has crashed.
    c.env.outgoing.once('close', () => answering.delete(asked.answering));
    const { method } = asked;
    const url = readUrl(asked.url);
    const headers = readHeaders(asked.headers);
    const timeoutMs = Math.min(Math.max(asked.timeoutMs, 1), LONGEST_TIMEOUT_MS);

    const started = performance.now();
    // Only the host is logged: paths and queries can contain keys.
    const logOutcome = (level: LogLevel, outcome: string) =>
      log.write(level, 'Relay', `${method} ${url.host} ${Math.round(performance.now() - started)} ms：${outcome}`);

    const pageLeft = c.req.raw.signal;
    const logFailure = (reason: string) => {
      if (pageLeft.aborted) logOutcome('DEBUG', '页面取消了请求');
      else logOutcome('WARN', reason);
    };

    let reply: IncomingMessage;
    try {
      reply = await askProvider({ url, method, headers, body: asked.body, egress }, timeoutMs, pageLeft);
    } catch (error) {
      logFailure((error as Error).message);
      if (pageLeft.aborted) return RESPONSE_ALREADY_SENT;
      if (error instanceof Unreachable) {
        const { message, isHere } = error;
        return c.json({ ok: false, relayError: true, message, isHere } satisfies RelayFailure, 502);
      }
      throw error;
    }
    // The failure is logged before `passReply` closes the page's side: afterwards, the page would seem to have cancelled.
    reply.once('error', (error) => logFailure(`回复没有传完（${error.message}）`));
    const whole = await passReply(reply, c.env.outgoing, timeoutMs + GRACE_MS);
    if (whole) logOutcome('DEBUG', `HTTP ${reply.statusCode}`);
    return RESPONSE_ALREADY_SENT;
  });

  routes.post(ROUTES.atWork, async (c) => {
    const { page, answering } = await readJson(c, AtWork, 100_000);
    // Of two pages that begin the same task, the first gets it.
    const elsewhere = messagesAtWork().filter((id) => answering.includes(id) && atWork.get(id)!.page !== page);
    for (const [id, work] of atWork) if (work.page === page) atWork.delete(id);
    for (const id of answering)
      if (!elsewhere.includes(id)) atWork.set(id, { page, until: performance.now() + AT_WORK_MS });
    return c.json({ ok: true, elsewhere } satisfies AtWorkAnswer);
  });

  function messagesAtWork(): string[] {
    for (const [id, { until }] of atWork) if (until < performance.now()) atWork.delete(id);
    return [...atWork.keys()];
  }

  return { routes, answering: () => [...new Set([...[...answering].flat(), ...messagesAtWork()])] };
}

/**
 * Headers that aren't sent to the provider: those of the connection, which is the relay's own, and cookies, which
 * belong to this server.
 */
const NOT_PASSED =
  /^(host|connection|keep-alive|content-length|transfer-encoding|te|trailer|upgrade|expect|proxy-.*|cookie)$/i;

function readUrl(text: string): URL {
  const url = URL.parse(text.trim());
  if (url && isWebAddress(url)) return url;
  throw new Refused(400, 'APP_BAD_URL', '服务商的地址无效。请检查设置里的接口地址，它要以 https:// 或 http:// 开头。');
}

function readHeaders(given: Record<string, string>): Record<string, string> {
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(given)) {
    if (NOT_PASSED.test(name)) continue;
    headers[name] = value.trim();
    try {
      validateHeaderName(name);
      validateHeaderValue(name, value.trim());
    } catch {
      throw new Refused(400, 'BAD_HEADER', 'Key 里多半混进了中文或换行，请求发不出去。请重新粘贴 Key。');
    }
  }
  return headers;
}

/** The provider's headers that reach the page. A provider's cookies and login prompts must not take effect there. */
const PASSED_HEADERS = ['content-type', 'content-encoding', 'content-length', 'retry-after'];

/** Passes the provider's reply on. Resolves to whether the page got all of it. */
function passReply(reply: IncomingMessage, page: ServerResponse, idleTimeoutMs: number): Promise<boolean> {
  const headers = Object.entries(reply.headers).filter(([name]) => PASSED_HEADERS.includes(name));
  page.writeHead(reply.statusCode!, {
    ...Object.fromEntries(headers),
    [RELAYED_HEADER]: '1',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  });
  page.flushHeaders();
  return streamToPage(reply, page, idleTimeoutMs);
}
