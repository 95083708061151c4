import { changesToText, joined, Parts, valueKeyOf } from '../../../common/parts.ts';
import {
  ROUTES,
  STORE_CLIENT_HEADER,
  type Refusal,
  type StorePatch,
  type StoreSnapshot,
  type StoreWrite,
  type StoreWritten,
} from '../../../common/protocol.ts';
import { isRecord, parseJson } from '../../base/json.ts';

/** One delivery of changes, in parts. */
export interface Save {
  id: string;
  patch: StorePatch;
  bases?: StoreWrite['bases'];
}

export type SaveOutcome =
  /** `late` is what the server had that was newer. */
  | { kind: 'accepted'; rev: number; late: StorePatch }
  | { kind: 'refused'; status: number; code: string; message: string; key?: string }
  | { kind: 'unreachable' };

/** What has changed since a revision (0 asks for everything), or all that lies below a part. */
export type Question = { since: number } | { below: string };

export interface LoadedStore {
  data: StorePatch;
  /** What the data lack isn't there. */
  whole: boolean;
  /** Lists of which only the end is here. */
  cut: string[];
  /** 0 for a server that doesn't number its changes. */
  rev: number;
  /** How often damage has cost the server data. */
  damage: number;
}

/** The road between the store and the authority for its values. */
export interface StoreBackend {
  /** Blocks until the answer is there, for callers that rely on what they read. */
  loadNow(question: Question): LoadedStore | null;
  load(question: Question): Promise<LoadedStore | null>;
  /** Never fails; every ending is an outcome. */
  save(save: Save): Promise<SaveOutcome>;
  /** A last try while the page goes away; nobody will see the outcome. */
  handOver(save: Save): void;
}

/**
 * Browsers let requests outlive their page up to 64 KiB of UTF-8, shared by all that are
 * under way; a little is left for the log.
 */
const OUTLIVING_BYTES = 60_000;

/** After this long an answer no longer counts. The same delivery may safely go again. */
const PATIENCE_MS = 120_000;

/** The local server's store endpoint. `textOf` gives whole values, for servers that don't know of parts. */
export function createWebBackend(clientId: string, textOf: (key: string) => string | null): StoreBackend {
  let takesParts = true;

  function read(status: number, text: string): LoadedStore | null {
    const reply: Partial<StoreSnapshot> | null = status === 200 ? parseJson(text) : null;
    if (!isRecord(reply)) return null;
    const { data = {}, parts = false, whole = !parts, cut = [], rev = 0, damage = 0 } = reply;
    takesParts = parts;
    return { data: parts ? data : inParts(data), whole, cut, rev, damage };
  }

  function bodyOf({ id, patch, bases }: Save, client?: string): string {
    const write: StoreWrite = takesParts ? { data: patch, parts: true, bases } : { data: inWhole(patch) };
    return JSON.stringify({ ...write, save: id || undefined, client } satisfies StoreWrite);
  }

  const inWhole = (patch: StorePatch) =>
    Object.fromEntries([...new Set(Object.keys(patch).map(valueKeyOf))].map((key) => [key, textOf(key)]));

  function post(body: string | Blob, keepalive: boolean) {
    return fetch(ROUTES.store, {
      method: 'POST',
      headers: { 'content-type': 'application/json', [STORE_CLIENT_HEADER]: clientId },
      body,
      keepalive,
      signal: AbortSignal.timeout(PATIENCE_MS),
    });
  }

  /** Writing out a long list and encoding it for the wire take a while each. In between the page reacts. */
  async function postLong(body: string) {
    await new Promise((later) => setTimeout(later));
    return post(new Blob([body]), false);
  }

  /** The quota may be used up by others, which fails at once; then the same goes as a plain request. */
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
        const response = await fetch(address(question), { signal: AbortSignal.timeout(PATIENCE_MS) });
        return read(response.status, await response.text());
      } catch {
        return null;
      }
    },

    async save(save) {
      const body = bodyOf(save);
      try {
        const response = await (outlives(body)
          ? post(body, true).catch((error) => retryPlain(error, body))
          : postLong(body));
        return outcomeOf(response.ok, response.status, await response.text());
      } catch {
        return { kind: 'unreachable' };
      }
    },

    handOver(save) {
      const body = bodyOf(save, clientId);
      if (outlives(body)) navigator.sendBeacon(ROUTES.store, new Blob([body], { type: 'application/json' }));
    },
  };
}

const address = (question: Question) =>
  `${ROUTES.store}?${'below' in question ? `below=${encodeURIComponent(question.below)}` : `parts=${question.since}`}`;

function inParts(data: StorePatch): StorePatch {
  const texts = Object.entries(data).filter(([, text]) => typeof text === 'string');
  return joined(texts.map(([key, text]) => changesToText(new Parts(), key, text)));
}

function outlives(body: string): boolean {
  return body.length <= OUTLIVING_BYTES && new TextEncoder().encode(body).length <= OUTLIVING_BYTES;
}

function outcomeOf(ok: boolean, status: number, text: string): SaveOutcome {
  const { rev = 0, late = {}, code, message, key } = (parseJson(text) ?? {}) as Partial<StoreWritten & Refusal>;
  if (ok) return { kind: 'accepted', rev, late };
  return { kind: 'refused', status, code: code ?? '', message: message ?? '', key };
}
