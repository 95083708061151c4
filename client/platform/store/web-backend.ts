import { ROUTES, STORE_CLIENT_HEADER, type Refusal, type StoreSnapshot, type StoreWrite, type StoreWritten } from '../../../common/protocol.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import type { LoadQuestion, LoadedStore, Save, SaveOutcome, StoreBackend } from './backend.ts';

/**
 * Browsers let requests outlive their page up to 64 KiB of UTF-8, shared by all that are
 * under way; a little is left for the log.
 */
const OUTLIVING_BYTES = 60_000;

/** After this long an answer no longer counts. The same delivery may safely go again. */
const PATIENCE_MS = 120_000;

/** The local server's store endpoint. */
export function createWebBackend(clientId: string): StoreBackend {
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
      return request.status === 200 ? readSnapshot(request.responseText) : null;
    },

    async load(question) {
      try {
        const response = await fetch(address(question), { signal: AbortSignal.timeout(PATIENCE_MS) });
        return response.status === 200 ? readSnapshot(await response.text()) : null;
      } catch {
        return null;
      }
    },

    async save(save) {
      const body = bodyOf(save);
      try {
        const response = await (outlives(body) ? post(body, true).catch((error) => retryPlain(error, body)) : postLong(body));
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

function address({ saves, rev }: LoadQuestion): string {
  const query = new URLSearchParams();
  if (saves.length > 0) query.set('saves', saves.join(','));
  if (rev > 0) query.set('rev', String(rev));
  return query.size > 0 ? `${ROUTES.store}?${query}` : ROUTES.store;
}

function readSnapshot(text: string): LoadedStore | null {
  const reply = parseJson(text);
  if (!isRecord(reply)) return null;
  const { unchanged, data = {}, rev = 0, accepted = [], writes = {} }: Partial<StoreSnapshot> = reply;
  return { data: unchanged ? undefined : data, rev, accepted, writes };
}

function bodyOf({ id, patch }: Save, client?: string): string {
  return JSON.stringify({ data: patch, save: id || undefined, client } satisfies StoreWrite);
}

function outlives(body: string): boolean {
  return body.length <= OUTLIVING_BYTES && new TextEncoder().encode(body).length <= OUTLIVING_BYTES;
}

function outcomeOf(ok: boolean, status: number, text: string): SaveOutcome {
  const { rev = 0, late = [], code, message, key } = (parseJson(text) ?? {}) as Partial<StoreWritten & Refusal>;
  if (ok) return { kind: 'accepted', rev, late };
  return { kind: 'refused', status, code: code ?? '', message: message ?? '', key };
}
