/**
 * The page's way to its own server. Only blocking requests (`ask.ts`) and the store's live stream, which `fetch` can't do,
 * have ways of their own.
 */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { HAS_EMBEDDED_SERVER } from '../edition.ts';

/** The routes of the user's data, which only the server has. */
const DATA = /^\/api\/(store|data|memory|talks)\b/;

/**
 * In the phone app, `phone/interception.ts` decides who answers a route. Those of the user's data go to the server itself;
 * until it is up, this throws what `fetch` throws when nobody answers.
 */
function addressOf(route: string): string {
  if (!HAS_EMBEDDED_SERVER || !DATA.test(route)) return route;
  if (!globalThis.__nodeBase) throw new TypeError('The server inside the app is not up');
  return globalThis.__nodeBase + route;
}

/** `fetch` for a route of the server. Most callers want `askServer` or `fetchFromServer`. */
export const sendToServer = async (route: string, request?: RequestInit): Promise<Response> =>
  fetch(addressOf(route), request);

/** Posts from a page that may be closing, which never learns the answer. False when the browser takes no more. */
export function beaconToServer(route: string, body: Blob): boolean {
  try {
    return navigator.sendBeacon(route, body);
  } catch {
    return false;
  }
}

/**
 * Throws what the user should read about a request to the server without an answer. The browser's own words are
 * English, and the same for any other host.
 */
export function blameServer(error: unknown): never {
  const isTimeout = (error as Error).name === 'TimeoutError';
  if (!isTimeout && !(error instanceof TypeError)) throw error;
  const code = isTimeout ? 'REQUEST_TIMEOUT' : 'LOCAL_SERVER_UNREACHABLE';
  throw new ClientApiError(code, '本机服务没有回应，可能已经停止', { retryable: true });
}
