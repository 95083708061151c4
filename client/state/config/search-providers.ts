/**
 * The services that the persona may search the web with, as far as the settings need to know them.
 * `client/chat/web-search/` adds how each is asked.
 */
export const SEARCH_PROVIDERS = Object.freeze({
  tavily: { label: 'Tavily', maxResultsLimit: 20 },
  custom: { label: '自定义', maxResultsLimit: 100 },
});

export type SearchProviderId = keyof typeof SEARCH_PROVIDERS;

export const DEFAULT_SEARCH_PROVIDER = 'tavily';
