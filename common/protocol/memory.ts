import type { MemoryCore } from '../memory.ts';

/** GET /api/memory/core?rev=<revision>&damage=<damage>&save=<save>, and the reply to an accepted POST. */
export interface MemoryCoreReply {
  ok: true;
  /** The memory; missing when the page has this revision already. */
  core?: MemoryCore;
  /** The number of the last write; 0 when the database is new. */
  rev?: number;
  /** How often damage has cost data. After one more, a page gives back what it still has. */
  damage?: number;
  /** Whether the save that the page asks about has arrived, though its answer was lost. */
  isSaved?: boolean;
}

/** POST /api/memory/core: adds and changes these entries. Others stay, unless `dropIds` names them. */
export interface MemoryCoreWrite {
  core: MemoryCore;
  dropIds: string[];
  /** The writing page, which isn't told of its own change. */
  client: string;
  /** The revision that the page goes by. If it isn't the last one, the reply is 409, and the page has to merge first. */
  rev?: number;
  /** The name of this save. */
  save?: string;
}

/** POST /api/memory/claim-summary: the page is about to summarise a conversation unasked. */
export interface SummaryClaim {
  page: string;
  conversationId: string;
  /** The last message that a summary has read; empty before the first. */
  summarisedTo: string;
}

export interface SummaryClaimed {
  ok: true;
  /** Whether another page is doing the same. */
  isTaken: boolean;
}

/** GET /api/memory/search?q=<words>&limit=<number>&kind=<kind> */
export interface MemorySearchReply {
  ok: true;
  /** The memories that were found, best first. */
  items: MemoryItemHit[];
}

export interface MemoryItemHit {
  id: string;
  kind: string;
  /** The entry's text. */
  content: string;
  /** The conversation of a diary entry. */
  scopeId: string;
}

/** A text's vector as it is stored. */
export interface VectorRecord {
  /** The hash of the text, which tells whether the vector still belongs to it. */
  h: string;
  /** The vector, one byte for each dimension, in base64. */
  v: string;
}

/**
 * GET /api/memory/index?fingerprint=<fingerprint>: the vectors of one embedding model, its bucket. With `&limit=` only
 * so many, in the order of their ids, and with `&after=<id>` those that follow.
 * Below this route:
 * - GET `/status?fingerprint=`: whether an index can be kept here.
 * - POST `/reset` empties a bucket.
 * - POST `/begin` opens a build, and ends any other: what that one still sends is refused with 409.
 * - POST `/delete` and `/upsert` change vectors, at once and for good.
 * - POST `/commit` ends the build.
 */
export interface MemoryIndexReply {
  ok: true;
  fingerprint?: string;
  /** The length of every vector; 0 or missing for an empty bucket. */
  dims?: number;
  items?: Record<string, VectorRecord>;
  /** The last id of `items`, null when there are none. Missing where the server has sent all at once. */
  last?: string | null;
}

export interface MemoryIndexWrite {
  fingerprint: string;
  /** The length of the vectors, with `/begin` and `/upsert`. */
  dims?: number;
  /** The open build; without one, the vectors are written all the same. */
  buildId?: string;
  /** The vectors to delete, with `/delete`. */
  ids?: string[];
  /** The vectors to write, with `/upsert`. */
  items?: (VectorRecord & { id: string })[];
}
