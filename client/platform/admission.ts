/**
 * Whether the page's own server lets this page in. All requests to it go through `fetchOwn`, so that an ended login is
 * noticed whoever asks.
 */
import { ROUTES } from '../../common/protocol/routes.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { parseJson } from '../base/json.ts';
import { port } from '../base/port.ts';

/** The server has refused a request, and may refuse this page altogether. */
export const turnedAway = port<[]>('[Server] 没能查明服务为什么拒绝:');

export async function fetchOwn(address: string, request?: RequestInit): Promise<Response> {
  const response = await fetch(address, request).catch(blameServer);
  if (response.status === 401 || response.status === 403) turnedAway.call();
  return response;
}

/** Of a request to the server that got no answer. The browser's own words are English, and the same for any other host. */
export function blameServer(error: unknown): never {
  throw error instanceof TypeError
    ? new ClientApiError('LOCAL_SERVER_UNREACHABLE', '本机服务没有回应，可能已经停止', { retryable: true })
    : error;
}

export type Admission = 'admitted' | 'unreachable' | 'login' | { refusal: string };

/** A connection that was lost may never say so. */
const ANSWER_MS = 10_000;

export async function askForAdmission(): Promise<Admission> {
  try {
    // Whoever is let in may ask this.
    const reply = await fetch(ROUTES.authStatus, { cache: 'no-store', signal: AbortSignal.timeout(ANSWER_MS) });
    if (reply.ok) return 'admitted';
    if (reply.status === 401) return 'login';
    return { refusal: parseJson(await reply.text())?.message || `HTTP ${reply.status}` };
  } catch {
    return 'unreachable';
  }
}
