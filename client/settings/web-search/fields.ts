/** Which control of the web search form holds which setting, and what an edit there means for it. */
import { agent } from '../../chat/services.ts';
import {
  currentSearchProvider,
  isSafeSearchEndpoint,
  resolveSearchEndpoint,
  searchKey,
} from '../../chat/web-search/providers.ts';
import { state } from '../../state/app-state.ts';
import type { SearchProviderId } from '../../state/config/search-providers.ts';
import { DEFAULT_SETTINGS } from '../../state/settings/defaults.ts';

/** Controls that say what their setting holds. An emptied text becomes the default. */
export const PLAIN_FIELDS = {
  settingTavilyEnabled: 'tavilySearchEnabled',
  settingSearchProvider: 'searchProvider',
  settingTavilySearchDepth: 'tavilySearchDepth',
  settingSearchCustomAuth: 'searchCustomAuth',
  settingSearchCustomAuthHeader: 'searchCustomAuthHeader',
  settingSearchCustomBody: 'searchCustomBody',
  settingSearchCustomResultsPath: 'searchCustomResultsPath',
} as const;

type PlainSetting = (typeof PLAIN_FIELDS)[keyof typeof PLAIN_FIELDS];

export function editSetting(name: PlainSetting, value: string | boolean) {
  Object.assign(state.settings, { [name]: value || DEFAULT_SETTINGS[name] });
}

export function editSearchKey(id: SearchProviderId, key: string) {
  state.settings[`searchApiKey_${id}`] = key;
}

/** A service gives only so many, whatever another one was asked for. */
export const resultCount = (wanted = state.settings.tavilyMaxResults) =>
  Math.min(currentSearchProvider().def.maxResultsLimit, Math.max(1, wanted));

export function editResultCount(text: string) {
  state.settings.tavilyMaxResults = resultCount(Number.parseInt(text, 10) || DEFAULT_SETTINGS.tavilyMaxResults);
}

/** Whether the address was taken. */
export function editSearchAddress(address: string): boolean {
  const isTaken = !address || isSafeSearchEndpoint(address);
  if (isTaken) state.settings.searchCustomEndpoint = address;
  return isTaken;
}

/** Whether the persona can search now, and what is missing. */
export function describeWebSearch(): string {
  if (!state.settings.tavilySearchEnabled) return '关着的时候 AI 看不到这个能力，也不会发起任何搜索请求。';
  if (!agent.current?.hasOperation('web_search')) {
    return '已打开，但自动联网搜索还没有装上 —— 现在 AI 仍然搜不了，装上后按这里的选择来；连接现在就可以试。';
  }
  const { id, def } = currentSearchProvider();
  if (!searchKey(id)) return '已打开，但还没填 Key —— 现在 AI 仍然搜不了，填上之后立刻可用。';
  if (!isSafeSearchEndpoint(resolveSearchEndpoint(def)))
    return '已打开，但还没填搜索接口地址 —— 现在 AI 仍然搜不了，填上之后立刻可用。';
  return '已就绪：AI 觉得需要查最新信息时会自己搜一次，并把结果当作资料回答（会注明出处）。';
}
