import type { IncomingMessage } from 'node:http';
import { Unreachable } from './failures.ts';
import { isWebAddress, type ProviderRequest } from './request.ts';

const PUBLIC_HEADERS = ['accept', 'content-type', 'user-agent'];

/** Where the reply sends the request instead, if it does. */
export function redirectTarget(request: ProviderRequest, { statusCode, headers }: IncomingMessage): URL | null {
  const moved = [301, 302, 303, 307, 308].includes(statusCode!);
  return moved && headers.location ? URL.parse(headers.location, request.url) : null;
}

/**
 * The request for the new address; fails when following would hand the key to a host or a port
 * that the user didn't enter, or send it unencrypted.
 *
 * Method and body stay, unlike in a browser: an interface that has moved still wants the same request.
 */
export function redirected(request: ProviderRequest, target: URL): ProviderRequest {
  const { url } = request;
  if (!isWebAddress(target))
    throw new Unreachable(`${url.host} 要求改用 ${target.protocol} 开头的地址，那里没有模型服务。请检查 Base URL。`);
  const asSafe = target.protocol === 'https:' || target.protocol === url.protocol;
  // Without a port, the secure address of the same host is the usual step up.
  const isSameService = target.hostname === url.hostname && target.port === url.port && asSafe;
  if (isSameService || holdsNothingPrivate(request)) return { ...request, url: target };
  throw new Unreachable(
    `${url.host} 要求改用地址 ${target.origin}。为了不把 Key 交给别处，请求没有转过去。如果信任这个地址，请把它填进 Base URL。`,
  );
}

function holdsNothingPrivate({ url, method, headers }: ProviderRequest): boolean {
  const bare = !url.search && !url.username && !url.password;
  return method === 'GET' && bare && Object.keys(headers).every((name) => PUBLIC_HEADERS.includes(name.toLowerCase()));
}
