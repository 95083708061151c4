/*
 * Sends the password to another device's share and hands back the reply with its body still
 * unread, for the caller to consume. One timer at a time limits the wait, first for the connection
 * and then for the answer. Failures on the way, be they timeouts, network errors or refusals by
 * the other device, reach the caller as a Refused with a message for the user.
 */
import type { IncomingMessage } from 'node:http';
import { request } from 'node:https';
import * as v from 'valibot';
import { parseJson } from '../../common/json.ts';
import { BACKUP_NAME_HEADER } from '../../common/protocol/backup.ts';
import { Refused } from '../http.ts';
import type { ShareAddress } from './address.ts';
import { SHARED_BACKUP } from './share.ts';

const CONNECT_MS = 10_000;
export const SILENCE_MS = 30_000;

/**
 * Asks another device's share for its backup, and resolves to the reply once that has begun.
 * Rejects with a message for the user.
 */
export async function fetchBackup(
  { host, port }: ShareAddress,
  password: string,
  pageLeft: AbortSignal,
): Promise<IncomingMessage> {
  const body = JSON.stringify({ password });
  const asked = request({
    host,
    port,
    path: SHARED_BACKUP,
    method: 'POST',
    headers: { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) },
    // Each server signs its own certificate, so no authority knows it.
    rejectUnauthorized: false,
    agent: false,
    signal: pageLeft,
  });
  // The error given to destroy comes back through the request's error event, and the catch below
  // passes it on unchanged because it is a Refused already.
  const giveUp = (message: string) => () => asked.destroy(failure(message));
  let timer = setTimeout(giveUp(`连不上 ${host}。${CHECK}`), CONNECT_MS);
  asked.once('socket', (socket) =>
    socket.once('secureConnect', () => {
      // The longer wait starts only after the TLS handshake, so an unreachable host is reported
      // after 10 seconds, not 30.
      clearTimeout(timer);
      timer = setTimeout(giveUp(`${host} 太久没有回应。请在对方设备上重新开启共享，再试一次。`), SILENCE_MS);
    }),
  );
  try {
    const reply = await new Promise<IncomingMessage>((resolve, reject) => {
      asked.once('response', resolve).on('error', reject).end(body);
    });
    // Node lowercases the names of incoming headers. The status alone would not do, since any web
    // server may answer 200.
    if (reply.statusCode === 200 && reply.headers[BACKUP_NAME_HEADER.toLowerCase()]) return reply;
    throw failure((await readRefusal(reply)) ?? NO_SHARE);
  } catch (error) {
    throw error instanceof Refused ? error : failure(explain(error as NodeJS.ErrnoException, host));
  } finally {
    // From here on no timer watches the body; that is left to the caller.
    clearTimeout(timer);
  }
}

const failure = (message: string) => new Refused(502, 'SHARE_FAILED', message);

const CHECK = '请核对 IP，并确认两台设备连着同一个网络、对方的防火墙没有拦住。';
const NO_SHARE = '那个端口上不是局域网共享。请照对方弹窗里的 IP 和端口填。';

const Refusal = v.object({ ok: v.literal(false), message: v.string() });
const LONGEST_REFUSAL = 1000;

/** Why the other device has refused, in its own words; null when some other program answers. */
async function readRefusal(reply: IncomingMessage): Promise<string | null> {
  let text = '';
  for await (const piece of reply.setEncoding('utf8')) {
    text += piece;
    // Some other program may send text without end. Leaving the loop also destroys the reply.
    if (text.length > LONGEST_REFUSAL) return null;
  }
  const refusal = v.safeParse(Refusal, parseJson(text));
  return refusal.success ? `对方设备回答：${refusal.output.message}` : null;
}

function explain({ code = '' }: NodeJS.ErrnoException, host: string): string {
  if (code === 'ECONNREFUSED') {
    return `${host} 没有开着这个端口：共享还没开启、已经到时间关闭，或者端口填错了。请在对方设备上点「开启局域网共享」，照新弹窗里的填。`;
  }
  // Prefixes cover whole families of codes: EHOST matches both EHOSTUNREACH and EHOSTDOWN.
  if (/^(ETIMEDOUT|EHOST|ENET|EADDR|EACCES)/.test(code)) return `连不上 ${host}（${code}）。${CHECK}`;
  return NO_SHARE;
}
