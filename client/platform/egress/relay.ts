import { isLocalAddress } from '../../../common/local-address.ts';
import { RELAYED_HEADER, type RelayRequest } from '../../../common/protocol/relay.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { serviceAt } from '../../../common/services.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { hasServer } from '../edition.ts';
import { askForAdmission, turnedAway } from '../server/admission.ts';
import { askServer } from '../server/ask.ts';
import { sendWithinReach } from '../server/contact.ts';
import { blameServer } from '../server/send.ts';
import { fetchWithTimeout } from './fetch-with-timeout.ts';
import { whenStaying } from './leaving.ts';
import { readResult, type EgressResult } from './result.ts';

/** The longest wait for the relay's first sign: the user's message waits as well. */
const PROBE_TIMEOUT_MS = 5000;

/** The server applies the request's time-out itself, so the page waits a little longer for its answer. */
const GRACE_MS = 10_000;

export type ProviderRequest = Pick<RelayRequest, 'method' | 'headers' | 'body'>;

/** The ids of the user's messages that this page is having answered. */
export const answering = new Set<string>();

let probe: Promise<boolean> | null = null;

/**
 * Whether the page's own server relays requests. Concurrent callers share one probe. True is remembered for the life of
 * the page; after false the next call probes again, in case the server has come back.
 */
export function detectLocalRelay(): Promise<boolean> {
  probe ??= probeServer().then((usable) => {
    if (!usable) probe = null;
    return usable;
  });
  return probe;
}

async function probeServer(): Promise<boolean> {
  if (!hasServer()) return false;
  const answer = askServer(ROUTES.serverInfo, { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
  return answer.then(({ ok }) => ok).catch(() => false);
}

/**
 * Throws what the user should hear of a lost connection: if the server is gone, that was the reason, and not the
 * provider. Browsers report both alike.
 */
export async function explainLoss(error: unknown): Promise<never> {
  const isLost = error instanceof TypeError && hasServer();
  if (isLost && (await askForAdmission()) === 'unreachable') blameServer(error);
  throw error;
}

/**
 * `fetchWithTimeout` for providers: over the relay if there is one, since many services send no CORS headers, else directly.
 * Throws when the relay itself has failed.
 */
export async function fetchFromDevice(
  url: string,
  request: ProviderRequest,
  timeoutMs: number,
  signal?: AbortSignal | null,
): Promise<Response> {
  await unlessStopped(signal, whenStaying);
  if (!(await unlessStopped(signal, detectLocalRelay)))
    return fetchWithTimeout(url, request, timeoutMs, signal).catch(explainLoss);
  const response = await fetchOverRelay(url, request, timeoutMs, signal);
  if (!response.headers.has(RELAYED_HEADER) && !isEventStream(response))
    raiseRelayFailure(url, await readResult(response.clone(), timeoutMs));
  return response;
}

function fetchOverRelay(
  url: string,
  request: ProviderRequest,
  timeoutMs: number,
  signal?: AbortSignal | null,
): Promise<Response> {
  const relayed: RelayRequest = { url, ...request, timeoutMs };
  if (answering.size > 0) relayed.answering = [...answering];
  const post = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(relayed) };
  return fetchWithTimeout(ROUTES.relay, post, timeoutMs + GRACE_MS, signal, sendWithinReach).catch(blameServer);
}

export const isEventStream = ({ headers }: Response) => /text\/event-stream/i.test(headers.get('content-type') ?? '');

/**
 * Throws if the relay itself has failed. Other servers don't mark relayed replies, so only what is certainly the
 * relay's own failure counts.
 */
function raiseRelayFailure(url: string, { ok, status, payload }: EgressResult): void {
  const message = typeof payload?.message === 'string' ? payload.message : '';
  if (payload?.relayError) {
    const isHere = payload.isHere === true;
    const isAddressRight = isHere || isLocalAddress(url) || serviceAt(url) !== null;
    throw new ClientApiError('UPSTREAM_UNAVAILABLE', message || '本地中转请求失败', {
      isHere,
      advice: message,
      field: isAddressRight ? null : 'baseUrl',
    });
  }
  if (payload?.needLogin === true) {
    turnedAway.call();
    throw new ClientApiError('LOCAL_SERVER_UNAUTHORIZED', message || '本机服务的登录状态已失效，需要重新输入访问密码');
  }
  if (!ok && payload?.ok === false && payload.code && message) {
    const code = inferApiErrorCode(status, payload);
    throw new ClientApiError(code, message, { status, retryable: code === 'REQUEST_TIMEOUT' });
  }
}
