import { extractProviderErrorMessage, isWebPage } from '../../base/errors/reply-words.ts';
import { cutText } from '../../base/text.ts';
import { postJsonFromDevice, type EgressResult, type PostOptions } from '../../platform/egress/index.ts';
import type { SearchProviderId } from '../../state/config/search-providers.ts';
import {
  isSafeSearchEndpoint,
  resolveSearchEndpoint,
  SEARCH_PROVIDERS,
  searchKey,
  type SearchOptions,
  type SearchProviderDef,
} from './providers.ts';
import type { SearchResultSet } from './results.ts';

export interface SearchFailure {
  ok: false;
  /** Why the search failed. The first three reasons mean that nothing was sent. */
  reason: 'no key' | 'no address' | 'unsafe address' | 'unreachable' | 'refused';
  /** The HTTP status; 0 when there was no answer. */
  status: number;
  /** The error text of the service or of the connection. */
  detail: string;
  hint: string;
  /** Whether another service may succeed. */
  switchable: boolean;
}

type SearchOutcome = { ok: true; results: SearchResultSet } | SearchFailure;

type SearchRequest = Omit<SearchOptions, 'key'> & PostOptions;

/** Sends one request to one service. Never throws: a failure says whether another service is worth a try. */
export async function requestSearch(
  id: SearchProviderId,
  query: string,
  { maxResults, depth, timeoutMs = 30_000, signal }: SearchRequest,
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
    result = await postJsonFromDevice(endpoint, body, provider.buildHeaders(key), { timeoutMs, signal });
  } catch (error) {
    return failed('unreachable', { detail: (error as Error).message, switchable: !signal?.aborted });
  }
  const refusal = readRefusal(result);
  // A reply without JSON comes from a network that wants a login first, or from a wrong address.
  if (!refusal && !result.payload)
    return failed('unreachable', { detail: '回复的不是搜索结果，可能是网络的登录页，或地址填错了', switchable: true });
  if (!refusal) return { ok: true, results: provider.parse(result.payload) };
  return failed('refused', { ...refusal, ...describeSearchFailure(refusal.status, provider) });
}

function failed(reason: SearchFailure['reason'], more: Partial<SearchFailure> = {}): SearchFailure {
  return { status: 0, detail: '', hint: '', switchable: false, ...more, ok: false, reason };
}

/** The refusal in a reply; null for a success. Some services send failures with the status 200. */
function readRefusal({ ok, status, payload, rawText }: EgressResult): { status: number; detail: string } | null {
  const code = String(payload?.code ?? '').trim();
  if (ok && !/^[45]\d\d$/.test(code)) return null;
  const { detail, error, message } = payload ?? {};
  const body = isWebPage(rawText) ? extractProviderErrorMessage(null, rawText) : rawText;
  const words = [detail?.error, detail, error?.message, error, message, body].find(Boolean) ?? '';
  return {
    status: status || Number(code) || 0,
    detail: cutText(typeof words === 'string' ? words : JSON.stringify(words), 300),
  };
}

const BAD_KEY = 'Key 无效或没有权限，检查一下填的 Key';
const USED_UP = '额度用完了，或这个 Key 的花费上限被触发了。';

/** Advice by status. `switchable`: another service helps when the account was refused, not when the request was. */
const REFUSALS: Readonly<Record<number, { hint: string; switchable: boolean }>> = {
  401: { hint: BAD_KEY, switchable: true },
  402: { hint: USED_UP, switchable: true },
  403: { hint: BAD_KEY, switchable: true },
  429: { hint: '请求太频繁或额度用完了', switchable: true },
  // Tavily's own: the plan is used up, or the limit that the user has set for what goes beyond it.
  432: { hint: USED_UP, switchable: true },
  433: { hint: USED_UP, switchable: true },
};

function describeSearchFailure(status: number, { quotaHint }: SearchProviderDef) {
  const { hint, switchable } = REFUSALS[status] ?? { hint: '', switchable: false };
  return { hint: hint === USED_UP ? `${hint} ${quotaHint}` : hint, switchable };
}
