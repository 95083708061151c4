/** The web search services. Their requests are in `client/chat/web-search/`. */
export const SEARCH_PROVIDERS = Object.freeze({
  tavily: { label: 'Tavily', maxResultsLimit: 20 },
  custom: { label: '自定义', maxResultsLimit: 100 },
});

export type SearchProviderId = keyof typeof SEARCH_PROVIDERS;

export const DEFAULT_SEARCH_PROVIDER = 'tavily';
