/** The search services: their addresses, requests and replies. */
import { ADDRESSES } from '../../../common/services.ts';
import { textOf } from '../../base/json.ts';
import { state } from '../../state/app-state.ts';
import {
  DEFAULT_SEARCH_PROVIDER,
  SEARCH_PROVIDER_IDS,
  type SearchProviderId,
} from '../../state/config/search-providers.ts';
import { bearerHeaders } from '../base-url.ts';
import { customBody, customHeaders, parseLooseSearchPayload } from './custom-service.ts';
import { type SearchResultSet } from './results.ts';

export interface SearchOptions {
  maxResults: number;
  /** How thorough the search is: "advanced" finds more and costs more, and any other value means "basic". */
  depth: string;
  key: string;
}

export interface SearchProviderDef {
  label: string;
  maxResultsLimit: number;
  /** Whether its requests say how thorough the search is. */
  takesDepth: boolean;
  endpoint: string | (() => string);
  keyHint: string;
  /** The page on which users get a key. */
  keyUrl: string;
  /** The price of the service, in words for the user. */
  freeNote: string;
  /** Advice for when the quota is used up. */
  quotaHint: string;
  buildBody(query: string, options: SearchOptions): unknown;
  buildHeaders(key: string): Record<string, string>;
  parse(payload: any): SearchResultSet;
}

const TAVILY_SITE = ADDRESSES.tavily.replace('//api.', '//');

export const SEARCH_PROVIDERS: Readonly<Record<SearchProviderId, SearchProviderDef>> = Object.freeze({
  tavily: {
    label: 'Tavily',
    maxResultsLimit: 20,
    takesDepth: true,
    endpoint: `${ADDRESSES.tavily}/search`,
    keyHint: 'tvly-...',
    keyUrl: TAVILY_SITE,
    freeNote: '每月 1000 次（无需绑卡）。国内偶尔连接超时。',
    quotaHint: `Tavily 免费额度是每月 1000 次。到 ${TAVILY_SITE} 的 Dashboard 看本月用量；额度按自然月重置，不是用完就永久没了。`,
    buildBody: (query, { maxResults, depth }) => ({
      query,
      search_depth: depth === 'advanced' ? 'advanced' : 'basic',
      max_results: maxResults,
      include_answer: true,
    }),
    buildHeaders: (key) => ({ ...bearerHeaders(key), 'Content-Type': 'application/json' }),
    parse(payload) {
      const results: any[] = Array.isArray(payload?.results) ? payload.results : [];
      const items = results.map((hit) => ({
        title: textOf(hit?.title),
        url: textOf(hit?.url),
        content: textOf(hit?.content),
        date: '',
      }));
      return { answer: textOf(payload?.answer), items };
    },
  },
  custom: {
    label: '自定义',
    maxResultsLimit: 100,
    takesDepth: false,
    endpoint: () => state.settings.searchCustomEndpoint,
    keyHint: '你的 Key',
    keyUrl: '',
    freeNote: '用你自己的搜索服务，额度与计费由那边决定。',
    quotaHint: '到你所用的搜索服务控制台查看额度。',
    buildBody: (query, options) => customBody(state.settings.searchCustomBody, query, options),
    buildHeaders: (key) => customHeaders(state.settings, key),
    parse: (payload) => parseLooseSearchPayload(payload, state.settings.searchCustomResultsPath.trim()),
  },
});

export function currentSearchProvider(): { id: SearchProviderId; def: SearchProviderDef } {
  const id = SEARCH_PROVIDER_IDS.find((known) => known === state.settings.searchProvider) ?? DEFAULT_SEARCH_PROVIDER;
  return { id, def: SEARCH_PROVIDERS[id] };
}

export const searchKey = (id: SearchProviderId) => state.settings[`searchApiKey_${id}`].trim();

/** The fallback for a service: the first other one that has a key, else empty. */
export const alternateSearchProviderId = (primary: SearchProviderId) =>
  SEARCH_PROVIDER_IDS.find((id) => id !== primary && searchKey(id)) ?? '';

export const resolveSearchEndpoint = ({ endpoint }: SearchProviderDef) =>
  (typeof endpoint === 'string' ? endpoint : endpoint()).trim();

/** Whether an address is encrypted, which the key in the request requires. */
export const isSafeSearchEndpoint = (endpoint: string) => /^https:\/\//i.test(endpoint);
