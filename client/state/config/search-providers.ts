/** The web search services. `client/providers/web-search/` knows how each is asked. */
export const SEARCH_PROVIDER_IDS = ['tavily', 'custom'] as const;

export type SearchProviderId = (typeof SEARCH_PROVIDER_IDS)[number];

export const DEFAULT_SEARCH_PROVIDER = 'tavily';
