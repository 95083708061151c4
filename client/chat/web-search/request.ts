import { postJsonFromDevice, type EgressResult } from '../../platform/egress/index.ts';
import type { SearchProviderId } from '../../state/config/search-providers.ts';
import { describeSearchFailure, readRefusal } from './failures.ts';
import {
  isSafeSearchEndpoint,
  resolveSearchEndpoint,
  SEARCH_PROVIDERS,
  searchKey,
  type SearchOptions,
} from './providers.ts';
import type { SearchResultSet } from './results.ts';

export interface SearchFailure {
  ok: false;
  /** The first three are found before anything is sent. */
  reason: 'no key' | 'no address' | 'unsafe address' | 'unreachable' | 'refused';
  /** 0 when there was none. */
  status: number;
  /** In the words of the service or of the connection. */
  detail: string;
  hint: string;
  /** Another service may do better. */
  switchable: boolean;
}

export type SearchOutcome = { ok: true; results: SearchResultSet } | SearchFailure;

type SearchRequest = Omit<SearchOptions, 'key'> & { timeoutMs?: number };

/** Asks one service once. Never throws: a failure says whether another service is worth a try. */
export async function requestSearch(
  id: SearchProviderId,
  query: string,
  { maxResults, depth, timeoutMs = 30_000 }: SearchRequest,
): Promise<SearchOutcome> {
  const provider = SEARCH_PROVIDERS[id];
  const key = searchKey(id);
  const endpoint = resolveSearchEndpoint(provider);
  if (!key) return failed('no key');
  if (!endpoint) return failed('no address');
  if (!isSafeSearchEndpoint(endpoint)) return failed('unsafe address');

  const count = Math.min(provider.maxResultsLimit, Math.max(1, maxResults));
  const body = provider.buildBody(query, { maxResults: count, depth, key });
  let result: EgressResult;
  try {
    result = await postJsonFromDevice(endpoint, body, provider.buildHeaders(key), { timeoutMs });
  } catch (error) {
    return failed('unreachable', { detail: (error as Error).message, switchable: true });
  }
  const refusal = readRefusal(result);
  if (!refusal) return { ok: true, results: provider.parse(result.payload) };
  return failed('refused', { ...refusal, ...describeSearchFailure(refusal.status, refusal.detail, provider) });
}

function failed(reason: SearchFailure['reason'], more: Partial<SearchFailure> = {}): SearchFailure {
  return { status: 0, detail: '', hint: '', switchable: false, ...more, ok: false, reason };
}
