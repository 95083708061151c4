/** The settings of web search: what an edit changes, what is missing, and a test of the chosen service. */
import { isBodyTemplate } from '../../providers/web-search/custom-service.ts';
import {
  alternateSearchProviderId,
  currentSearchProvider,
  isSafeSearchEndpoint,
  resolveSearchEndpoint,
  SEARCH_PROVIDERS,
  searchKey,
} from '../../providers/web-search/providers.ts';
import { requestSearch, type SearchFailure } from '../../providers/web-search/request.ts';
import { state } from '../../state/app-state.ts';
import type { SearchProviderId } from '../../state/config/search-providers.ts';
import { DEFAULT_SETTINGS } from '../../state/settings/defaults.ts';
import { isWebAddress, tidyKey, tidyUrl } from '../pasted.ts';

/** The controls by their id, each with the setting that it shows. An emptied text becomes the default. */
export const PLAIN_FIELDS = {
  settingTavilyEnabled: 'tavilySearchEnabled',
  settingSearchProvider: 'searchProvider',
  settingTavilySearchDepth: 'tavilySearchDepth',
  settingSearchCustomAuth: 'searchCustomAuth',
  settingSearchCustomAuthHeader: 'searchCustomAuthHeader',
  settingSearchCustomResultsPath: 'searchCustomResultsPath',
} as const;

type PlainSetting = (typeof PLAIN_FIELDS)[keyof typeof PLAIN_FIELDS];

export function editSetting(name: PlainSetting, value: string | boolean) {
  Object.assign(state.settings, { [name]: value || DEFAULT_SETTINGS[name] });
}

export function editSearchKey(id: SearchProviderId, key: string) {
  // With a service of one's own, "Bearer" and the like may belong to the value of its header.
  const isRaw = id === 'custom' && state.settings.searchCustomAuth === 'raw';
  const name = `searchApiKey_${id}` as const;
  state.settings[name] = isRaw ? key : tidyKey(key, state.settings[name]);
}

/** The number of results within the limit of the chosen service. */
export const resultCount = (wanted = state.settings.tavilyMaxResults) =>
  Math.min(currentSearchProvider().def.maxResultsLimit, Math.max(1, wanted));

export function editResultCount(text: string) {
  state.settings.tavilyMaxResults = resultCount(Number.parseInt(text, 10) || DEFAULT_SETTINGS.tavilyMaxResults);
}

interface StrictField {
  setting: 'searchCustomEndpoint' | 'searchCustomBody';
  fits(text: string): boolean;
  /** Puts right what can be, in a text that doesn't fit. */
  tidy?(text: string): string;
  /** What the user reads when their text doesn't fit. */
  refusal: { title: string; text: string };
}

/** The controls by their id whose text is refused unless it fits. An empty text always does. */
export const STRICT_FIELDS: Readonly<Record<string, StrictField>> = {
  settingSearchCustomEndpoint: {
    setting: 'searchCustomEndpoint',
    fits: isSafeSearchEndpoint,
    tidy: (text) => (isWebAddress(tidyUrl(text)) ? tidyUrl(text) : text),
    refusal: {
      title: '地址不安全',
      text: '自定义搜索源的地址必须以 https:// 开头。\n\nKey 会随请求发出去，明文 http 不安全。',
    },
  },
  settingSearchCustomBody: {
    setting: 'searchCustomBody',
    fits: isBodyTemplate,
    refusal: {
      title: '请求体模板有误',
      text: '请求体模板不是有效的 JSON，没有保存。\n\n引号、冒号和逗号要用英文的，例如：\n{"query":"{{query}}","count":{{count}}}',
    },
  },
};

/** Changes the setting of a strict field. Returns false, and changes nothing, if the text doesn't fit. */
export function editStrictly({ setting, fits, tidy }: StrictField, typed: string): boolean {
  const text = !typed || fits(typed) || !tidy ? typed : tidy(typed);
  const isTaken = !text || fits(text);
  if (isTaken) state.settings[setting] = text;
  return isTaken;
}

/** Tells whether the persona can search now, or what is missing. */
export function describeWebSearch(): string {
  if (!state.settings.tavilySearchEnabled) return '关着的时候 AI 看不到这个能力，也不会发起任何搜索请求。';
  const { id, def } = currentSearchProvider();
  if (!searchKey(id)) return '已打开，但还没填 Key —— 现在 AI 仍然搜不了，填上之后立刻可用。';
  if (!isSafeSearchEndpoint(resolveSearchEndpoint(def)))
    return '已打开，但还没填搜索接口地址 —— 现在 AI 仍然搜不了，填上之后立刻可用。';
  return '已就绪：AI 觉得需要查最新信息时会自己搜一次，并把结果当作资料回答（会注明出处）。';
}

interface Verdict {
  title: string;
  text: string;
  /** The field to fill or to change before the next test. */
  gap?: 'key' | 'baseUrl';
}

/** Tests with a real query: a valid key may have no credit left. */
export async function testSearchConnection(): Promise<Verdict> {
  const { id, def } = currentSearchProvider();
  const outcome = await requestSearch(id, '连接测试', { maxResults: 1, depth: 'basic', timeoutMs: 20_000 });
  if (outcome.ok)
    return {
      title: '联网搜索正常',
      text: `${def.label} 可用，测试查询返回了 ${outcome.results.items.length} 条结果。`,
    };
  const alternate = alternateSearchProviderId(id);
  return VERDICTS[outcome.reason](def.label, outcome, alternate && SEARCH_PROVIDERS[alternate].label);
}

/** The texts about each failure. `other` is the name of another service that is ready, or an empty text. */
const VERDICTS: Readonly<
  Record<SearchFailure['reason'], (label: string, failure: SearchFailure, other: string) => Verdict>
> = {
  'no key': (label) => ({ title: '还没填 Key', text: `请先填写 ${label} 的 API Key。`, gap: 'key' }),
  'no address': () => ({
    title: '还没填地址',
    text: '请先在下面填写自定义搜索源的地址（https:// 开头）。',
    gap: 'baseUrl',
  }),
  'unsafe address': () => ({
    title: '地址不安全',
    text: '自定义搜索源的地址必须以 https:// 开头。\n\nKey 会随请求发出去，明文 http 等于把 Key 交给链路上的任何人。',
    gap: 'baseUrl',
  }),
  unreachable: (label, { detail }, other) => ({
    title: `${label} 连不上`,
    text: `${label} 连不上：\n${detail}\n\n${
      other
        ? `可以直接把「搜索服务商」换成 ${other}（你已经填过它的 Key）。`
        : '换个网络环境再试，或在下面换一家服务商并填上它的 Key。'
    }`,
  }),
  refused: (label, { status, detail, hint, switchable }, other) => ({
    title: switchable ? '这一家暂时用不了' : '测试失败',
    ...([401, 403].includes(status) && { gap: 'key' }),
    text: [
      `${label} 返回 HTTP ${status}`,
      hint,
      detail && `服务商返回：${detail}`,
      switchable &&
        (other
          ? `可以先把「搜索服务商」换成 ${other}（你已经填过它的 Key），那边还有额度就能继续搜。`
          : '换一家服务商并填上它的 Key 就能继续搜。'),
    ]
      .filter(Boolean)
      .join('\n\n'),
  }),
};
