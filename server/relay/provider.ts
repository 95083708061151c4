import http, { type ClientRequest, type IncomingMessage } from 'node:http';
import https from 'node:https';
import type { Socket } from 'node:net';
import { isOwnAddress } from '../access/network.ts';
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
export async function askProvider(
  request: ProviderRequest,
  timeoutMs: number,
  cancel: AbortSignal,
): Promise<IncomingMessage> {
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
function send({ url, method, headers, body, ownPort }: ProviderRequest, signal: AbortSignal): Promise<IncomingMessage> {
  const encrypted = url.protocol === 'https:';
  return new Promise((resolve, reject) => {
    const fail = (error: unknown) => reject(signal.aborted ? signal.reason : explainFailure(error as Error, url.host));
    let request: ClientRequest;
    try {
      request = (encrypted ? https : http).request(url, { method, headers, agent: encrypted ? secure : plain, signal });
    } catch (error) {
      // For instance a login in the address with a stray per cent sign.
      return fail(error);
    }
    request.on('response', (reply) => (reply.statusCode! < 200 ? reply.destroy() : resolve(reply)));
    request.on('error', fail);
    // Whoever answers in another protocol than HTTP is let go without an error.
    request.on('close', () => fail(Object.assign(new Error(), { code: 'ECONNRESET' })));
    request.on('socket', (socket) => {
      // Only the connection tells who is there: an address has many spellings, and a name can change its mind.
      const begin = () => {
        if (!leadsTo(ownPort, socket)) return void request.end(method === 'GET' ? undefined : body);
        reject(
          new Unreachable(`${url.host} 是本程序自己的地址，不是模型服务。请在设置里把 Base URL 改成模型服务的地址。`),
        );
        request.destroy();
      };
      if (socket.connecting) socket.once('connect', begin);
      else begin();
    });
  });
}

const leadsTo = (port: number, { remotePort, remoteAddress = '' }: Socket) =>
  remotePort === port && isOwnAddress(remoteAddress);

function timedOut(ms: number) {
  return new Refused(
    504,
    'REQUEST_TIMEOUT',
    `等待 ${Math.round(ms / 1000)} 秒没有收到模型数据，连接已按超时断开（timeout）。`,
  );
}
