import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { Refused } from '../http.ts';
import { explainFailure, Unreachable } from './failures.ts';
import { redirected, redirectTarget } from './redirects.ts';
import type { ProviderRequest } from './request.ts';

const MAX_REDIRECTS = 5;

const connections = {
  keepAlive: true,
  // Shorter than common servers keep an idle connection: a request that meets a closing one
  // is lost, and can't be repeated without the risk of paying twice.
  timeout: 4000,
  // By default each address of a host gets 250 ms to connect, too little for a provider overseas.
  autoSelectFamilyAttemptTimeout: 2000,
};
const plain = new http.Agent(connections);
const secure = new https.Agent(connections);

/**
 * Sends the request and gives the reply as soon as its head is there.
 * Fails with `Unreachable`, with `Refused` after the time-out, or with the reason of `cancel`.
 */
export async function askProvider(request: ProviderRequest, timeoutMs: number, cancel: AbortSignal): Promise<IncomingMessage> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(timedOut(timeoutMs)), timeoutMs);
  try {
    return await follow(request, AbortSignal.any([cancel, late.signal]));
  } finally {
    clearTimeout(timer);
  }
}

async function follow(request: ProviderRequest, signal: AbortSignal): Promise<IncomingMessage> {
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const reply = await send(request, signal);
    const target = redirectTarget(request, reply);
    if (!target) return reply;
    reply.destroy();
    request = redirected(request, target);
  }
  throw new Unreachable(`${request.url.host} 一直在转到别的地址。请检查 Base URL。`);
}

/** Not with `fetch`, which adds headers of its own and ends long silences by its own clock. */
function send({ url, method, headers, body }: ProviderRequest, signal: AbortSignal): Promise<IncomingMessage> {
  const encrypted = url.protocol === 'https:';
  return new Promise((resolve, reject) => {
    const request = (encrypted ? https : http).request(url, { method, headers, agent: encrypted ? secure : plain, signal });
    const fail = (error: Error) => reject(signal.aborted ? signal.reason : explainFailure(error, url.host));
    request.on('response', (reply) => (reply.statusCode! < 200 ? reply.destroy() : resolve(reply)));
    request.on('error', fail);
    // Whoever answers in another protocol than HTTP is let go without an error.
    request.on('close', () => fail(Object.assign(new Error(), { code: 'ECONNRESET' })));
    request.end(body);
  });
}

function timedOut(ms: number) {
  return new Refused(504, 'REQUEST_TIMEOUT', `等待 ${Math.round(ms / 1000)} 秒没有收到模型数据，连接已按超时断开（timeout）。`);
}
