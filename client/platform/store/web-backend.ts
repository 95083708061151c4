import { inParts, valueKeyOf } from '../../../common/parts.ts';
import { ROUTES, type Refusal } from '../../../common/protocol/routes.ts';
import {
  STORE_CLIENT_HEADER,
  type PartsSnapshot,
  type ServerAlive,
  type StorePatch,
  type StoreSnapshot,
  type StoreWrite,
  type StoreWritten,
} from '../../../common/protocol/store.ts';
import type { ClientApiError } from '../../base/errors/client-api-error.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { asRequestBody } from '../../base/request-body.ts';
import { HAS_EMBEDDED_SERVER } from '../edition.ts';
import { askServerNow, fetchFromServer } from '../server/ask.ts';
import { atWork } from '../server/at-work.ts';
import { admission, signOfLife } from '../server/contact.ts';
import { beaconToServer } from '../server/send.ts';
import type { EarlierQuestion, LiveEvent, LoadedStore, Question, Save, SaveOutcome, StoreBackend } from './backend.ts';
import { LiveStream, SHOWN } from './live-worker.ts';

/**
 * Requests that outlive their page (`keepalive`, beacons) may carry 64 KiB of UTF-8, shared by all
 * that are in flight. The rest is left for the log.
 */
const KEEPALIVE_BYTES = 60_000;

/** The time after which a request counts as lost. Saves are idempotent, so the same one may go again. */
const TIMEOUT_MS = 120_000;

/** The silence after which the worker counts as gone: it sends a heartbeat every 10 seconds. */
const SILENCE_MS = 35_000;

type Hear = (event: LiveEvent | ServerAlive) => void;

/** The local server's store endpoint and live stream. `textOf` gives whole values, for servers that don't know of parts. */
export function createWebBackend(clientId: string, textOf: (key: string) => string | null): StoreBackend {
  let takesParts = true;

  function read(status: number, text: string): LoadedStore | null {
    const reply: Partial<PartsSnapshot & StoreSnapshot> | null = status === 200 ? parseJson(text) : null;
    if (!isRecord(reply)) return null;
    takesParts = isRecord(reply.parts);
    const { parts = inParts(reply.data), whole = !takesParts, cut = [], bare, next, rev = 0, damage = 0 } = reply;
    return { parts, whole, cut, bare, next, rev, damage };
  }

  function bodyOf({ id, patch, bases, after }: Save, client?: string): string {
    const write: StoreWrite = takesParts ? { data: patch, parts: true, bases, after } : { data: inWhole(patch) };
    return JSON.stringify({ ...write, save: id, client } satisfies StoreWrite);
  }

  const inWhole = (patch: StorePatch) =>
    Object.fromEntries([...new Set(Object.keys(patch).map(valueKeyOf))].map((key) => [key, textOf(key)]));

  function post(body: string | Blob, keepalive: boolean) {
    return fetchFromServer(ROUTES.store, {
      method: 'POST',
      headers: { 'content-type': 'application/json', [STORE_CLIENT_HEADER]: clientId },
      body,
      keepalive,
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
  }

  /** Sends a save again without `keepalive`: with the quota used up, a keepalive request fails at once. */
  function retryPlain(error: ClientApiError, body: string) {
    if (error.code === 'REQUEST_TIMEOUT' || admission() === 'unreachable') throw error;
    return post(body, false);
  }

  return {
    loadNow(question) {
      const answer = askServerNow(address(question));
      return answer && read(answer.status, answer.text);
    },

    async load(question) {
      try {
        // In the phone app, the page has to do without its server.
        const pictures = HAS_EMBEDDED_SERVER ? '' : '&pictures=apart';
        const response = await fetchFromServer(address(question) + pictures, {
          signal: AbortSignal.timeout(TIMEOUT_MS),
        });
        return read(response.status, await response.text());
      } catch {
        return null;
      }
    },

    async save(save) {
      const body = bodyOf(save);
      try {
        const response = await (fitsKeepalive(body)
          ? post(body, true).catch((error) => retryPlain(error, body))
          : post(await asRequestBody(body), false));
        return outcomeOf(response.ok, response.status, await response.text());
      } catch {
        return { kind: 'unreachable' };
      }
    },

    handOver(save) {
      const body = bodyOf(save, clientId);
      if (fitsKeepalive(body)) beaconToServer(ROUTES.store, new Blob([body], { type: 'application/json' }));
    },

    listen: (hear) =>
      openLiveStream(clientId, (event) => {
        if (typeof event === 'object' && event.type === 'alive') signOfLife.call(event);
        else hear(event);
      }),
  };
}

function address(question: Question): string {
  const { before = {}, ...plain } = question as Partial<EarlierQuestion>;
  const ends = Object.entries(before).flatMap(([history, [place, name]]) => [
    ['history', history],
    ['before', `${place} ${name}`],
  ]);
  const others = Object.entries(plain).flatMap(([name, value]) => [value].flat().map((each) => [name, `${each}`]));
  return `${ROUTES.store}?${new URLSearchParams([...ends, ...others])}`;
}

function fitsKeepalive(body: string): boolean {
  return body.length <= KEEPALIVE_BYTES && new TextEncoder().encode(body).length <= KEEPALIVE_BYTES;
}

function outcomeOf(ok: boolean, status: number, text: string): SaveOutcome {
  const reply: unknown = text ? parseJson(text) : {};
  const {
    rev = 0,
    late = {},
    code = '',
    message = `回答的不是本机服务（HTTP ${status}）`,
    key,
  } = (isRecord(reply) ? reply : {}) as Partial<StoreWritten & Refusal>;
  // A proxy's login page is no success, whatever its status.
  return ok && isRecord(reply) ? { kind: 'accepted', rev, late } : { kind: 'refused', status, code, message, key };
}

/**
 * Receives the changes that other pages make.
 *
 * Browsers allow six connections to one server, and a stream occupies one for good. So all tabs
 * share a stream in a SharedWorker, where the browser has one.
 */
function openLiveStream(clientId: string, hear: Hear) {
  const openOwn = () => keepOwnStream(clientId, hear);
  try {
    shareStream(hear, openOwn);
  } catch {
    openOwn();
  }
}

/** Calls `react` when the page may have been shown or hidden. Returns a function that ends that. */
function whenShownOrHidden(react: () => void): () => void {
  const ended = new AbortController();
  for (const [target, event] of [
    [document, 'visibilitychange'],
    // The browser had frozen the page.
    [document, 'resume'],
    [window, 'pageshow'],
  ] as const)
    target.addEventListener(event, react, { signal: ended.signal });
  return () => ended.abort();
}

const isShown = () => document.visibilityState === 'visible';

/**
 * Keeps a stream for this tab alone, while it is shown: with a stream for each hidden one, the seventh would never load.
 * A hidden tab where the persona is at work goes on listening, since the user may write to her on another device.
 */
function keepOwnStream(clientId: string, hear: Hear) {
  const stream = new LiveStream(clientId, (event) => {
    hear(event);
    // Her work may have ended since the tab was hidden.
    follow();
  });
  function follow() {
    const isNeeded = isShown() || atWork.size > 0;
    if (isNeeded === stream.isKept) return;
    if (isNeeded) return stream.open();
    stream.close();
    hear('paused');
  }
  whenShownOrHidden(() => {
    if (isShown()) stream.check();
    follow();
  });
  follow();
}

function shareStream(hear: Hear, openOwn: () => void) {
  const worker = new SharedWorker(new URL('./live-worker.ts', import.meta.url), { type: 'module' });
  const { port } = worker;
  const again = () => shareStream(hear, openOwn);
  // A message to a page in the back/forward cache would evict it.
  const hidden = () => leave(() => addEventListener('pageshow', again, { once: true }));
  const stopWatching = whenShownOrHidden(() => isShown() && port.postMessage(SHOWN));

  function leave(next: () => void) {
    clearTimeout(silence);
    stopWatching();
    removeEventListener('pagehide', hidden);
    port.close();
    next();
  }

  let silence = setTimeout(leave, SILENCE_MS, openOwn);
  worker.onerror = () => leave(openOwn);
  port.onmessage = ({ data }) => {
    clearTimeout(silence);
    // A crashed tab takes the worker with it when they share a process.
    silence = setTimeout(leave, SILENCE_MS, again);
    if (data) hear(data);
    else port.postMessage('still here');
  };
  addEventListener('pagehide', hidden);
}
