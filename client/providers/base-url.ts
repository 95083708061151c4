/** The addresses of requests to providers, and the headers that carry the key. */
import { SERVICES, serviceAt } from '../../common/services.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { withoutEnd } from '../base/text.ts';
import { state } from '../state/app-state.ts';
import { adviseOnAddress, websiteNotice } from './right-address.ts';

/** The base URL of chat requests. Throws an error for the user when it is missing or unusable. */
export function getChatBaseUrl(settings: { baseUrl: string } = state.settings): string {
  const baseUrl = settings.baseUrl.trim().replace(/\/$/, '');
  if (!baseUrl) throw new ClientApiError('APP_BAD_URL', '请先在设置中填写 API Base URL');
  const notice = websiteNotice(checkedAddress(baseUrl));
  if (notice) throw new ClientApiError('APP_BAD_URL', notice);
  return baseUrl;
}

/**
 * Returns the URL, or throws if it can't be an interface's. The browser would resolve an incomplete one against the page's
 * own host, and send the key there.
 */
export function checkedAddress(url: string): string {
  if (!URL.canParse(url)) throw new ClientApiError('APP_BAD_URL', 'API Base URL 格式不正确');
  if (!/^https?:$/.test(new URL(url).protocol))
    throw new ClientApiError('APP_BAD_URL', 'API Base URL 必须使用 HTTP 或 HTTPS');
  return url;
}

/** The URL without the path of an operation, which users often paste along with it. Version segments stay. */
export function stripChatFunctionSuffix(url: string): string {
  return withoutEnd(url.trim(), /\//).replace(/\/(chat\/completions|completions|responses|messages)$/i, '');
}

/** Endpoint paths that users paste along with a base URL, besides those of the chat formats. */
const OPERATION = /\/(embeddings|rerank|audio\/speech|models)$/i;

/** Like `stripChatFunctionSuffix`, for an operation of any kind. */
export const withoutOperation = (url: string): string => stripChatFunctionSuffix(url).replace(OPERATION, '');

/** Adds the version segment that some services require and most users leave out. */
export function withVersion(baseUrl: string): string {
  return /\/v\d+$/i.test(baseUrl) ? baseUrl : `${baseUrl}/v1`;
}

/**
 * The endpoint at the site that takes the key, since keys of a plan or of another part of the world are refused at a
 * service's usual address. The provider may name the site; else it shows in how the key begins.
 */
export function endpointForKey(endpoint: string, key: string, named = ''): string {
  const service = serviceAt(endpoint);
  if (!service) return endpoint;
  const { address, sites = [] } = SERVICES[service];
  const site =
    sites.find(({ baseUrl }) => named.startsWith(new URL(baseUrl).origin)) ??
    sites.find(({ keyPrefix }) => keyPrefix && key.startsWith(keyPrefix));
  return site ? endpoint.replace(`${address}/`, `${new URL(site.baseUrl).origin}/`) : endpoint;
}

/** What tells services apart, whatever else their address holds, such as a key. */
export const serviceOf = ({ baseUrl }: { baseUrl: string }) =>
  URL.canParse(baseUrl.trim()) ? new URL(baseUrl.trim()).host : '';

/** The address without user name and password, for logs and error texts. */
export function withoutLogin(address: string): string {
  return address.replace(/\/\/[^/]*@/, '//');
}

/**
 * The error text for a failure that the provider doesn't explain. The statuses 404 and 405 usually mean a wrong
 * endpoint.
 */
export function failureText(failed: string, service: string, status: number, endpoint: string): string {
  const isMissing = status === 404 || status === 405;
  return isMissing ? wrongAddressText(endpoint, `这里没有${service}接口（HTTP ${status}）`) : failed;
}

/** What the user reads when something else than the service's interface is at an address. */
export const wrongAddressText = (endpoint: string, found: string): string =>
  `${adviseOnAddress(withoutOperation(withoutLogin(endpoint)))}\n· ${found}：${withoutLogin(endpoint)}`;

export const WEB_PAGE_FOUND = '这个地址打开的是网页';

/** The header with the key; none without a key, since local services need none. Some users paste it with its "Bearer". */
export function bearerHeaders(key: string): Record<string, string> {
  return key ? { Authorization: `Bearer ${key.replace(/^bearer\s+/i, '')}` } : {};
}
