/** The results of a search. Any of the texts may be empty. */
export interface SearchResultSet {
  /** The answer in the service's own words. */
  answer: string;
  items: SearchResult[];
}

export interface SearchResult {
  title: string;
  url: string;
  content: string;
  date: string;
}
