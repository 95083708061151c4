import type { Quote, QuoteSearch } from '../quotes.ts';

/**
 * What the server finds out about all conversations, since a page has only those that it shows. The answer to
 * POST `talkLog` is a `LogTailReply`.
 */

/** POST /api/talks/log, with the query of GET /api/logs/tail: its lines, with a mark in place of what was said. */
export interface LogWithoutTalk {
  /** The words of messages that the server hasn't saved yet. */
  unsaved: { id: string; text: string; voiceJp?: string; imageDescription?: string; remindedAt?: number }[];
}

/** GET /api/talks/counts, or with `?night` also whether a message is from between midnight and three o'clock. */
export interface TalkCounts {
  ok: true;
  messages: number;
  inDeepNight: boolean;
}

/** GET /api/talks/addresses?host=<host> */
export interface GivenAddresses {
  ok: true;
  /** What the user has written of addresses with this host, from the host on. */
  addresses: string[];
}

/** POST /api/talks/search */
export interface TalksSearch extends Omit<QuoteSearch, 'conversations'> {
  /** Null for all, the one last used first. */
  conversations: QuoteSearch['conversations'] | null;
}

export interface TalksFound {
  ok: true;
  /** What is worth quoting, best first. */
  quotes: Quote[];
}

/** GET /api/talks/hot-counts?tokens=<size>: how many messages of each conversation, by its id, a hot tier of that size has. */
export interface HotCounts {
  ok: true;
  counts: Record<string, number>;
}
