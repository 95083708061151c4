import type { Quote } from '../quotes.ts';

/** The reply to POST /api/talks/search, which takes a `QuoteSearch`: what was said that is worth quoting, best first. */
export interface TalksFound {
  ok: true;
  quotes: Quote[];
}
