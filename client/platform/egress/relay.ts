import { RELAYED_HEADER, ROUTES, type RelayRequest } from '../../../common/protocol.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { IS_NATIVE_APP } from '../runtime.ts';
import { fetchWithTimeout } from './fetch-with-timeout.ts';
import { readResult, type EgressResult } from './result.ts';

const PROBE_TIMEOUT_MS = 5000;

/** The server applies the request's time-out itself; the page waits a little longer for its word. */
const GRACE_MS = 10_000;

/** What goes to the provider, besides its address. */
export type ProviderRequest = Pick<RelayRequest, 'method' | 'headers' | 'body'>;

let probe: Promise<boolean> | null = null;

/**
 * Whether the page's own server relays requests. Callers share one question; a yes holds for
 * the life of the page, a no is asked again, so that a server that comes back is found.
 */
export function detectLocalRelay(): Promise<boolean> {
  probe ??= askServer().then((usable) => {
    if (!usable) probe = null;
    return usable;
  });
  return probe;
}

async function askServer(): Promise<boolean> {
  if (IS_NATIVE_APP || !/^https?:$/.test(location.protocol)) return false;
  try {
    const response = await fetchWithTimeout(serverUrl(ROUTES.serverInfo), {}, PROBE_TIMEOUT_MS);
    const { ok, payload } = await readResult(response, PROBE_TIMEOUT_MS);
    return ok && Boolean(payload?.ok);
  } catch {
    return false;
  }
}

/** One plain request to a provider over the page's own server. */
export async function relayRequest(
  url: string,
  { method = 'POST', headers = {}, body }: Partial<ProviderRequest> = {},
  timeoutMs = 120_000,
  signal?: AbortSignal | null,
): Promise<EgressResult> {
  return readRelayed(await fetchOverRelay(url, { method, headers, body }, timeoutMs, signal), timeoutMs);
}

/** What `fetchWithTimeout` does, over the page's own server. */
export function fetchOverRelay(
  url: string,
  request: ProviderRequest,
  timeoutMs: number,
  signal?: AbortSignal | null,
): Promise<Response> {
  const order: RelayRequest = { url, ...request, timeoutMs };
  const post = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(order) };
  return fetchWithTimeout(serverUrl(ROUTES.relay), post, timeoutMs + GRACE_MS, signal);
}

/** What `fetchWithTimeout` does, by the way that is open. Services that don't know of browsers answer only over the server. */
export async function fetchFromDevice(
  url: string,
  request: ProviderRequest,
  timeoutMs: number,
  signal?: AbortSignal | null,
): Promise<Response> {
  if (!(await unlessStopped(signal, detectLocalRelay))) return fetchWithTimeout(url, request, timeoutMs, signal);
  const response = await fetchOverRelay(url, request, timeoutMs, signal);
  if (!response.headers.has(RELAYED_HEADER)) raiseRelayFailure(await readResult(response.clone(), timeoutMs));
  return response;
}

/** The provider's reply, read whole; fails when the relay speaks for itself. */
export async function readRelayed(response: Response, idleTimeoutMs: number): Promise<EgressResult> {
  const result = await readResult(response, idleTimeoutMs);
  if (!response.headers.has(RELAYED_HEADER)) raiseRelayFailure(result);
  return result;
}

/** Other servers don't mark what came from the provider; what is not surely the relay's own stays a result. */
function raiseRelayFailure({ ok, status, payload }: EgressResult): void {
  const message = typeof payload?.message === 'string' ? payload.message : '';
  if (payload?.relayError) {
    throw new ClientApiError('UPSTREAM_UNAVAILABLE', message || '本地中转请求失败');
  }
  if (payload?.needLogin === true) {
    throw new ClientApiError('LOCAL_SERVER_UNAUTHORIZED', message || '本机服务的登录状态已失效，需要重新输入访问密码');
  }
  if (!ok && payload?.ok === false && payload.code && message) {
    const code = inferApiErrorCode(status, payload);
    throw new ClientApiError(code, message, { status, retryable: code === 'REQUEST_TIMEOUT' });
  }
}

function serverUrl(route: string): string {
  return new URL(route, location.origin).href;
}
