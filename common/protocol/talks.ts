import type { Quote } from '../quotes.ts';

/** The reply to POST /api/talks/search, which takes a `QuoteSearch`: what was said that is worth quoting, best first. */
export interface TalksFound {
  ok: true;
  quotes: Quote[];
}

/** GET /api/talks/hot-counts?tokens=<size>: how many messages of each conversation, by its id, a hot tier of that size has. */
export interface HotCounts {
  ok: true;
  counts: Record<string, number>;
}
