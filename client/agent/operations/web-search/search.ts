/** One search of the web for the persona, at another service if the chosen one can't serve the user any more. */
import { cutText, inOneLine } from '../../../base/text.ts';
import {
  alternateSearchProviderId,
  currentSearchProvider,
  SEARCH_PROVIDERS,
} from '../../../providers/web-search/providers.ts';
import { requestSearch, type SearchFailure } from '../../../providers/web-search/request.ts';
import type { SearchResultSet } from '../../../providers/web-search/results.ts';
import { state } from '../../../state/app-state.ts';
import type { SearchProviderId } from '../../../state/config/search-providers.ts';
import type { OperationResult } from '../../ops.ts';

const TAVILY_SNIPPET_MAX = 500;
const TAVILY_OUTPUT_MAX = 6000;
const DEFAULT_COUNT = 5;

const PLACE = '「设置 → 模型 → 使用偏好 → 联网搜索」';

/** Never rejects. */
export async function webSearchQuery(query: string, signal: AbortSignal): Promise<OperationResult> {
  if (!query) return { ok: false, text: '没有给出要搜索的内容' };
  if (state.settings.tavilySearchEnabled !== true)
    return { ok: false, text: `联网搜索没有打开。需要的话请在${PLACE}里打开。` };
  const { id } = currentSearchProvider();
  const first = await searchOnProvider(id, query, signal);
  // `switchable` tells whether another service may be tried. Without it, or with no other service
  // to turn to, the first failure is the answer.
  const other = !first.ok && first.switchable && alternateSearchProviderId(id);
  if (!other) return first;
  // Both searches get the same signal, so a stop reaches whichever is running.
  const second = await searchOnProvider(other, query, signal);
  const [label, otherLabel] = [id, other].map((each) => SEARCH_PROVIDERS[each].label);
  if (!second.ok) {
    const text = `${first.text}\n改用 ${otherLabel} 也不行：${second.text}`;
    return { ok: false, foreign: first.foreign || second.foreign, text };
  }
  // The order counts: a text with both words is told as a used-up account. The words are looked
  // for in what `explain` wrote; if 连不上 were reworded there, the reason told here would become
  // 用不了.
  const reason = ['额度', '连不上'].find((word) => first.text.includes(word));
  const why = reason === '额度' ? '额度用完了' : (reason ?? '用不了');
  // Keeps `ok` and `foreign` of the second result and puts the note on a line of its own above its
  // text.
  return { ...second, text: `（${label} ${why}，这次改用了 ${otherLabel}）\n${second.text}` };
}

async function searchOnProvider(
  id: SearchProviderId,
  query: string,
  signal: AbortSignal,
): Promise<OperationResult & { switchable?: boolean }> {
  const { tavilyMaxResults, tavilySearchDepth } = state.settings;
  // `||` and not `??`, because `Number('')` is 0 and `Number(undefined)` is NaN, and both have to
  // fall back to 5.
  const wanted = { maxResults: Number(tavilyMaxResults) || DEFAULT_COUNT, depth: tavilySearchDepth, signal };
  const outcome = await requestSearch(id, query, wanted);
  const { label } = SEARCH_PROVIDERS[id];
  if (outcome.ok) return { ok: true, foreign: true, text: formatSearchResult(query, outcome.results, label) };
  const { detail, switchable } = outcome;
  return { ok: false, foreign: detail !== '', text: explain(outcome, label), switchable };
}

/**
 * Three of the reasons are for the user to mend in the settings, so their texts leave out
 * `detail`; the other two quote it.
 */
function explain({ reason, status, detail, hint }: SearchFailure, label: string): string {
  switch (reason) {
    case 'no key':
      return `还没有填 ${label} 的 API Key。请在${PLACE}里填上。`;
    case 'no address':
      return `还没有填自定义搜索源的地址。请在${PLACE}里填上。`;
    case 'unsafe address':
      return '自定义搜索源的地址必须以 https:// 开头（Key 会随请求发出去，明文 http 不安全）。';
    case 'unreachable':
      return `${label} 连不上：${detail}`;
    case 'refused':
      return `${label} 搜索失败（HTTP ${status}）${hint && `（${hint}）`}${detail && `：${detail}`}`;
  }
}

/** Each hit with its address, so that the model can name its sources. */
export function formatSearchResult(query: string, { answer, items }: SearchResultSet, label: string): string {
  // The empty entry puts a blank line between the summary and what follows.
  const summary = answer.trim() ? [`（搜索摘要）${answer.trim()}`, ''] : [];
  if (items.length === 0)
    return [...summary, '没有搜到结果。可以换个说法再搜一次，或者直接告诉用户没找到。'].join('\n');
  const hits = items.flatMap((item, index) => {
    // What is empty after this counts as missing: a title of mere blanks is shown as （无标题）.
    const [title, url, date, content] = [item.title, item.url, item.date, item.content].map(inOneLine);
    return [
      '',
      `${index + 1}. ${title || '（无标题）'}`,
      `   ${url || '（没有网址）'}`,
      date && `   （${date}）`,
      content && `   ${cutText(content, TAVILY_SNIPPET_MAX)}`,
    ];
  });
  const text = [...summary, `搜索「${query}」的结果${label && `（${label}）`}：`, ...hits].join('\n');
  // The summary and the heading count towards the 6000 characters as well, so a long summary
  // leaves less room for hits.
  return text.length > TAVILY_OUTPUT_MAX ? `${cutText(text, TAVILY_OUTPUT_MAX)}\n…（结果更长，已截断）` : text;
}
