/** The services that the persona may search the web with. What a search sends and reads lies with the agent. */
export const SEARCH_PROVIDERS: Readonly<Record<string, { label: string; maxResultsLimit: number }>> = Object.freeze({
  tavily: { label: 'Tavily', maxResultsLimit: 20 },
  custom: { label: '自定义', maxResultsLimit: 100 },
});

export const DEFAULT_SEARCH_PROVIDER = 'tavily';
