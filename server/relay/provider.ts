import type { IncomingMessage } from 'node:http';
import { isLocalAddress } from '../../common/local-address.ts';
import { isAboutCertificate } from '../egress/certificates.ts';
import { type Egress, PUBLIC_HEADERS, redirectTarget } from '../egress/egress.ts';
import { reasonHere } from '../egress/reasons.ts';
import { Refused } from '../http.ts';

interface ProviderRequest {
  url: URL;
  method: 'POST' | 'GET';
  headers: Record<string, string>;
  body?: string | undefined;
  egress: Pick<Egress, 'ask'>;
}

const MAX_REDIRECTS = 5;

/**
 * Sends the request, and resolves to the reply once its headers have arrived.
 * Rejects with `Unreachable`, with `Refused` after the time-out, or with the reason of `cancel`.
 */
export async function askProvider(
  request: ProviderRequest,
  timeoutMs: number,
  cancel: AbortSignal,
): Promise<IncomingMessage> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(timedOut(timeoutMs)), timeoutMs);
  try {
    return await sendThroughRedirects(request, AbortSignal.any([cancel, late.signal]));
  } finally {
    clearTimeout(timer);
  }
}

async function sendThroughRedirects(request: ProviderRequest, signal: AbortSignal): Promise<IncomingMessage> {
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const reply = await send(request, signal);
    const target = redirectTarget(request.url, reply);
    if (!target) return reply;
    reply.destroy();
    request = redirected(request, target);
  }
  throw new Unreachable(`${request.url.host} 一直在转到别的地址。请检查接口地址。`);
}

async function send(
  { url, method, headers, body, egress }: ProviderRequest,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  try {
    return await egress.ask(url, { method, headers, body: method === 'GET' ? undefined : body, signal });
  } catch (error) {
    throw signal.aborted ? signal.reason : explainFailure(error as Error, url);
  }
}

function timedOut(ms: number) {
  return new Refused(
    504,
    'REQUEST_TIMEOUT',
    `等待 ${Math.round(ms / 1000)} 秒没有收到模型数据，连接已按超时断开（timeout）。`,
  );
}

export const isWebAddress = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:';

/**
 * The request to the redirect's target. Throws when following would send the key to a host or port
 * that the user didn't enter, or send it unencrypted.
 *
 * Keeps method and body, unlike a browser: an API that has moved expects the same request.
 */
function redirected(request: ProviderRequest, target: URL): ProviderRequest {
  const { url } = request;
  if (!isWebAddress(target))
    throw new Unreachable(`${url.host} 要求改用 ${target.protocol} 开头的地址，那里没有模型服务。请检查接口地址。`);
  const staysEncrypted = target.protocol === 'https:' || target.protocol === url.protocol;
  // With default ports, this also allows the usual redirect from http to https on the same host.
  const isSameService = target.hostname === url.hostname && target.port === url.port && staysEncrypted;
  if (isSameService || holdsNothingPrivate(request)) return { ...request, url: target };
  throw new Unreachable(
    `${url.host} 要求改用地址 ${target.origin}。为了不把 Key 交给别处，请求没有转过去。如果这是网络的登录页，请登录后再试；如果是服务商换了地址，而且你信任它，就把它填进设置。`,
  );
}

function holdsNothingPrivate({ url, method, headers }: ProviderRequest): boolean {
  const hasPlainUrl = !url.search && !url.username && !url.password;
  return (
    method === 'GET' && hasPlainUrl && Object.keys(headers).every((name) => PUBLIC_HEADERS.includes(name.toLowerCase()))
  );
}

/** Thrown when the provider gave no reply. The message is for the user. */
export class Unreachable extends Error {
  /** Whether the reason lies with this computer's way to the web. */
  isHere = false;
}

/** How connections fail that lead nowhere. In the user's own network, the other computer may be off. */
const NO_WAY = /^(?:ETIMEDOUT|EHOSTUNREACH|ENETUNREACH)$/;

/** Says what a failed connection means for the user. The error code stays in the text, for bug reports. */
function explainFailure(error: NodeJS.ErrnoException, url: URL): Unreachable {
  const code = error.code ?? error.name;
  const reason = reasonHere(error, url);
  const words = reason ? `${reason}。` : sentence(code, url.host);
  const isHere = Boolean(reason) || (NO_WAY.test(code) && !isLocalAddress(url.href));
  return Object.assign(new Unreachable(`${words}（${code}）`, { cause: error }), { isHere });
}

function sentence(code: string, host: string): string {
  switch (code) {
    case 'OWN_SERVER':
      return `${host} 是本程序自己的地址，不是模型服务。请在设置里把接口地址改成模型服务的地址。`;
    case 'ENOTFOUND':
    case 'EAI_AGAIN':
      return `找不到地址 ${host}。请检查接口地址有没有写错，电脑能不能上网。`;
    case 'ECONNREFUSED':
      return `${host} 没有接受连接。请检查接口地址和端口；如果模型服务在自己的电脑上，请先启动它。`;
    case 'ETIMEDOUT':
    case 'EHOSTUNREACH':
    case 'ENETUNREACH':
      return `连不上 ${host}。请检查网络和接口地址；要用代理才能打开的服务，请先打开代理软件的「系统代理」。`;
    case 'ECONNRESET':
    case 'EPIPE':
      return `${host} 没有回复就断开了连接。国外的服务（如 OpenAI、Google）在国内要用代理：请先打开代理软件的「系统代理」，或者换一家国内的服务商。别的服务请稍后再试，并检查接口地址开头是 http 还是 https。`;
  }
  if (isAboutCertificate(code)) {
    return `${host} 的安全证书无效，为了保护密钥没有发送请求。请检查接口地址和电脑的日期时间。`;
  }
  if (/^(EPROTO|ERR_SSL|HPE_)/.test(code)) {
    return `${host} 的回复无法识别。请检查接口地址开头是 http 还是 https，端口对不对。`;
  }
  return `请求 ${host} 失败。请检查接口地址和网络后再试。`;
}
