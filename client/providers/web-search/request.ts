import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { extractProviderErrorMessage, isWebPage } from '../../base/errors/reply-words.ts';
import { asText } from '../../base/json.ts';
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
  const results = provider.parse(result.payload);
  if (isRefusal(result, results)) {
    const status = result.status || Number(result.payload?.code) || 0;
    return failed('refused', { status, detail: detailOf(result), ...describeSearchFailure(status, provider) });
  }
  // A reply without JSON comes from a network that wants a login first, or from a wrong address.
  if (!result.payload)
    return failed('unreachable', { detail: '回复的不是搜索结果，可能是网络的登录页，或地址填错了', switchable: true });
  return { ok: true, results };
}

function failed(reason: SearchFailure['reason'], more: Partial<SearchFailure> = {}): SearchFailure {
  return { status: 0, detail: '', hint: '', switchable: false, ...more, ok: false, reason };
}

const SUCCESS = /^ok\b|\bsuccess|(?<![不未没])成功/i;
const NOTHING_FOUND =
  /\b(no|any|0) ([\w-]+ ){0,2}(results?|matches|hits)\b|(没有?|未|无)([找搜查检]\S?到)?(相关|匹配|符合条件)?的?(搜索)?(结果|内容|数据)($|[\s\p{P}])|(结果|内容|数据)(返回)?为空/iu;
/** What stands in the place of a code. Those of a success begin with 0, 1 or 2. */
const FAILURE = /^(false|err|fail|-|[3-9])/i;

/**
 * Whether a service has refused the request. Many do so with the status 200, each with codes of its own. So where
 * nothing is found, the reply's words decide, or else its signs of a failure.
 */
function isRefusal({ ok, payload, rawText }: EgressResult, { answer, items }: SearchResultSet): boolean {
  const { code, status, success } = payload ?? {};
  if (!ok || /^[45]\d\d$/.test(asText(code).trim())) return true;
  if (answer || items.length > 0) return false;
  const words = isWebPage(rawText) ? '' : extractProviderErrorMessage(payload, rawText);
  if (words) return !SUCCESS.test(words) && !NOTHING_FOUND.test(words);
  return reportsFailure(payload) || [code, status, success].some((sign) => FAILURE.test(asText(sign)));
}

/** What a service says about its refusal. */
function detailOf({ payload, rawText }: EgressResult): string {
  const { detail, error, message } = payload ?? {};
  const others = [extractProviderErrorMessage(payload, rawText), payload && rawText];
  // Some only have a sign there, such as `error: true`.
  const words = [detail?.error, detail, error?.message, error, message, ...others].find(
    (value) => value && ['string', 'object'].includes(typeof value),
  );
  return cutText(typeof words === 'string' ? words : JSON.stringify(words ?? ''), 300);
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
  // A refusal with the status of a success doesn't tell which of the two it was.
  const { hint, switchable } = REFUSALS[status] ?? { hint: '', switchable: status < 300 };
  return { hint: hint === USED_UP ? `${hint} ${quotaHint}` : hint, switchable };
}
