/** What a search found. Any of the texts may be empty. */
export interface SearchResultSet {
  /** The service's own summary. */
  answer: string;
  items: SearchResult[];
}

export interface SearchResult {
  title: string;
  url: string;
  content: string;
  date: string;
}
