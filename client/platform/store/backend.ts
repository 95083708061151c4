import { changesToText, Parts, splitPart, valueKeyOf } from '../../../common/parts.ts';
import { ROUTES, type Refusal } from '../../../common/protocol/routes.ts';
import {
  STORE_CLIENT_HEADER,
  type PartsSnapshot,
  type PartTree,
  type StorePatch,
  type StoreSnapshot,
  type StoreWrite,
  type StoreWritten,
} from '../../../common/protocol/store.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { asRequestBody } from '../../base/request-body.ts';
import { fetchOwn } from '../admission.ts';

/** One delivery of changes, in parts. */
export interface Save {
  id: string;
  patch: StorePatch;
  bases?: StoreWrite['bases'];
}

export type SaveOutcome =
  /** `late` holds what newer writes had already put in its place. */
  | { kind: 'accepted'; rev: number; late: StorePatch }
  /** Without a code, somebody on the way has refused, and not the server. */
  | { kind: 'refused'; status: number; code: string; message: string; key?: string }
  | { kind: 'unreachable' };

/** The queries of `PartsSnapshot`. */
export type Question = { parts: number } | { history: string } | { after: string; limit?: number };

export interface LoadedStore extends Omit<PartsSnapshot, 'ok' | 'whole' | 'cut'> {
  whole: boolean;
  cut: string[];
}

/** How the store reaches the server. A load without an answer gives null. */
export interface StoreBackend {
  /** Blocks the page until the answer is there, for plug-ins, which read without waiting. */
  loadNow(question: Question): LoadedStore | null;
  load(question: Question): Promise<LoadedStore | null>;
  /** Never rejects. */
  save(save: Save): Promise<SaveOutcome>;
  /** A last try while the page is being closed; nobody learns the outcome. */
  handOver(save: Save): void;
}

/**
 * Requests that outlive their page (`keepalive`, beacons) may carry 64 KiB of UTF-8, shared by all
 * that are in flight. The rest is left for the log.
 */
const KEEPALIVE_BYTES = 60_000;

/** Then a request counts as lost. Saves are idempotent, so the same one may go again. */
const TIMEOUT_MS = 120_000;

/** The local server's store endpoint. `textOf` gives whole values, for servers that don't know of parts. */
export function createWebBackend(clientId: string, textOf: (key: string) => string | null): StoreBackend {
  let takesParts = true;

  function read(status: number, text: string): LoadedStore | null {
    const reply: Partial<PartsSnapshot & StoreSnapshot> | null = status === 200 ? parseJson(text) : null;
    if (!isRecord(reply)) return null;
    takesParts = isRecord(reply.parts);
    const { parts = inParts(reply.data), whole = !takesParts, cut = [], next, rev = 0, damage = 0 } = reply;
    return { parts, whole, cut, next, rev, damage };
  }

  function bodyOf({ id, patch, bases }: Save, client?: string): string {
    const write: StoreWrite = takesParts ? { data: patch, parts: true, bases } : { data: inWhole(patch) };
    return JSON.stringify({ ...write, save: id, client } satisfies StoreWrite);
  }

  const inWhole = (patch: StorePatch) =>
    Object.fromEntries([...new Set(Object.keys(patch).map(valueKeyOf))].map((key) => [key, textOf(key)]));

  function post(body: string | Blob, keepalive: boolean) {
    return fetchOwn(ROUTES.store, {
      method: 'POST',
      headers: { 'content-type': 'application/json', [STORE_CLIENT_HEADER]: clientId },
      body,
      keepalive,
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
  }

  /** With the quota used up, a keepalive request fails at once; a plain one still goes. */
  function retryPlain(error: Error, body: string) {
    if (error.name === 'TimeoutError') throw error;
    return post(body, false);
  }

  return {
    loadNow(question) {
      const request = new XMLHttpRequest();
      try {
        request.open('GET', address(question), false);
        request.send();
      } catch {
        return null;
      }
      return read(request.status, request.responseText);
    },

    async load(question) {
      try {
        const response = await fetchOwn(address(question), { signal: AbortSignal.timeout(TIMEOUT_MS) });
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
      if (fitsKeepalive(body)) navigator.sendBeacon(ROUTES.store, new Blob([body], { type: 'application/json' }));
    },
  };
}

const address = (question: Question) =>
  `${ROUTES.store}?${new URLSearchParams(question as unknown as Record<string, string>)}`;

function inParts(data: StorePatch = {}): PartTree {
  const parts: PartTree = {};
  for (const [key, text] of Object.entries(data)) {
    if (typeof text !== 'string') continue;
    for (const [part, value] of Object.entries(changesToText(new Parts(), key, text))) {
      const [above, name] = splitPart(part);
      (parts[above] ??= Object.create(null) as PartTree[string])[name] = value;
    }
  }
  return parts;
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
  // A proxy's login page is no success.
  return ok && isRecord(reply) ? { kind: 'accepted', rev, late } : { kind: 'refused', status, code, message, key };
}
