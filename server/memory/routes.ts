/*
 * Puts the persona's memory on HTTP: the entries themselves, a search through them, the vectors,
 * and claims on summaries. Each request is checked against a valibot schema before it reaches a
 * store, and the stores do the merging and writing. `openMemory` opens both stores on one
 * database, and `memoryRoutes` builds the routes on them. Large replies are put together from JSON
 * that the stores have ready, so that it needn't be parsed and encoded again. A write that changed
 * something is announced to the other pages.
 */
import type { DatabaseSync } from 'node:sqlite';
import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import { isRecord } from '../../common/json.ts';
import { MEMORY_KINDS, type MemoryCore, TEXT_KINDS } from '../../common/memory.ts';
import type {
  MemoryCoreReply,
  MemoryIndexReply,
  MemorySearchReply,
  SummaryClaimed,
} from '../../common/protocol/memory.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { Claims } from '../claims.ts';
import { jsonBody, QueryLimit, readJson, readQuery, withMember } from '../http.ts';
import type { Log } from '../log/log.ts';
import type { Live } from '../store/live.ts';
import { type CoreStore, openCore } from './core.ts';
import { openSearch } from './search.ts';
import { openVectors, type VectorStore } from './vectors.ts';

const BODY_LIMIT = 256 * 1024 * 1024;
/**
 * Taken when a search names no limit.
 */
const SEARCH_LIMIT = 16;
/** How long a page may take for a summary. Only models on the user's own machines are slower, and cost nothing. */
const SUMMARY_MS = 5 * 60_000;

const isText = (entry: unknown) => typeof entry === 'string';
/**
 * Only `content` is checked. Other fields, such as a date or a mood, pass as they are.
 */
const isTextRecord = (entry: unknown) => isRecord(entry) && isText(entry.content);

/** Whether this is a memory. Lists may be missing. */
const isMemoryCore = (core: unknown) =>
  isRecord(core) &&
  MEMORY_KINDS.every((kind) => {
    const isEntry = (TEXT_KINDS as readonly string[]).includes(kind) ? isText : isTextRecord;
    // Only a missing list passes, not null. One wrong entry refuses the whole memory, so a write
    // is never taken in part. Members outside the known kinds aren't looked at and go through.
    return core[kind] === undefined || (Array.isArray(core[kind]) && core[kind].every(isEntry));
  });

/**
 * `v.object` drops members of the request that it doesn't know, but `v.custom` hands `core` on
 * unchanged, so unknown members of the memory reach the store. Without `rev` the store merges
 * whatever revision the page has seen.
 */
const coreWrite = v.object({
  core: v.custom<MemoryCore>(isMemoryCore),
  dropIds: v.array(v.string()),
  client: v.string(),
  rev: v.optional(v.number()),
  save: v.optional(v.string()),
});

const summaryClaim = v.object({ page: v.string(), conversationId: v.string(), summarisedTo: v.string() });

const asked = v.optional(v.string());
const searchQuery = v.object({ q: asked, limit: QueryLimit, kind: asked });
const indexQuery = v.object({ fingerprint: asked, after: asked, limit: QueryLimit });

const text = v.pipe(v.string(), v.minLength(1));
const dims = v.pipe(v.number(), v.integer(), v.minValue(1));
/**
 * A request without a build gets the empty text, so the store always receives a string.
 */
const buildId = v.optional(v.string(), '');
const bucket = v.object({ fingerprint: text });
const indexBegin = v.object({ fingerprint: text, dims });
const indexDelete = v.object({ fingerprint: text, buildId, ids: v.array(v.string()) });
/**
 * `v` must be base64 that isn't empty. It stays text here; decoding is left to the store.
 */
const records = v.array(v.object({ id: text, h: text, v: v.pipe(text, v.base64()) }));
const indexUpsert = v.object({ fingerprint: text, dims, buildId, items: records });
const indexCommit = v.object({ fingerprint: text, buildId });

/** All that is remembered: entries and vectors. */
export interface Memory {
  core: CoreStore;
  vectors: VectorStore;
}

export const openMemory = (database: DatabaseSync): Memory => ({
  core: openCore(database),
  vectors: openVectors(database),
});

interface Parts {
  memory: Memory;
  /** How often the database was damaged and rescued. */
  damage: number;
  live: Live;
  log: Log;
}

/** The persona's memory. */
export function memoryRoutes(parts: Parts) {
  const { core, vectors } = parts.memory;
  // Gets the function and not its result, so that the search can read the current memory after
  // each write. `read` doesn't use `this` and may be passed on its own.
  const search = openSearch(core.read);
  const routes = new Hono();
  routes.route(ROUTES.memoryCore, coreRoutes(core, parts));
  routes.get(ROUTES.memorySearch, (c) => {
    const { q = '', limit = SEARCH_LIMIT, kind } = readQuery(c, searchQuery);
    const items = search(q, limit, kind);
    return c.json({ ok: true, items } satisfies MemorySearchReply);
  });
  routes.route(ROUTES.memoryIndex, indexRoutes(vectors));
  const summaries = new Claims(SUMMARY_MS);
  routes.post(ROUTES.claimSummary, async (c) => {
    // A claim is three short texts, hence a far smaller limit than for the memory.
    const { page, conversationId, summarisedTo } = await readJson(c, summaryClaim, 10_000);
    const isTaken = summaries.take(page, conversationId, summarisedTo) === 0;
    return c.json({ ok: true, isTaken } satisfies SummaryClaimed);
  });
  return routes;
}

function coreRoutes(core: CoreStore, { damage, live, log }: Parts) {
  const routes = new Hono();

  // `isKnown` leaves out the memory and sends only the numbers. `isSaved` appears only if a save
  // of that name is on record; a page whose save went unanswered can learn from it that the save
  // arrived.
  const reply = (c: Context, isKnown = false, save = '') => {
    const saved = core.hasSave(save) ? { isSaved: true } : {};
    const head = { ok: true, rev: core.revision(), damage, ...saved } satisfies MemoryCoreReply;
    return isKnown ? c.json(head) : jsonBody(c, withMember(head, 'core', core.json()));
  };

  routes.get('/', (c) => {
    const { rev, damage: known, save } = c.req.query();
    // Both numbers must match, since damage can cost entries that no revision tells of. A missing
    // number becomes NaN, which equals nothing, so a page that knows nothing gets the whole
    // memory.
    return reply(c, Number(rev) === core.revision() && Number(known) === damage, save);
  });

  routes.post('/', async (c) => {
    // `client` only serves the announcement. The rest, with `rev` and `save`, goes to the store.
    const { client, ...write } = await readJson(c, coreWrite, BODY_LIMIT);
    const { dropIds } = write;
    // Throws when `rev` is out of date, so nothing is announced or logged then. It returns false
    // when no row differs, and the other pages hear nothing. When it returns true, the transaction
    // is complete, and pages that read at once get the new state.
    if (core.write(write)) {
      live.publishMemoryChange(client);
      // The log tells later where a memory has gone. The ids tell its day, but nothing that was said.
      if (dropIds.length > 0) log.info('Memory', `删除了 ${dropIds.length} 条记忆：${dropIds.join('、')}`);
    }
    // Always the whole memory, even if nothing changed: merging may have added entries that the
    // page hasn't seen, and ids for its new ones.
    return reply(c);
  });

  return routes;
}

function indexRoutes(vectors: VectorStore) {
  const routes = new Hono();

  routes.get('/', (c) => {
    // SQLite takes -1 for no limit.
    const { fingerprint = '', after = '', limit = -1 } = readQuery(c, indexQuery);
    // `items` is kept apart from the small members because it goes into the body as a ready piece
    // of JSON.
    const { items, ...rest } = vectors.load(fingerprint, after, limit);
    const head = { ok: true, fingerprint, ...rest } satisfies Omit<MemoryIndexReply, 'items'>;
    return jsonBody(c, withMember(head, 'items', [items]));
  });
  // Pages ask here whether the server has a memory at all.
  routes.get('/status', (c) => c.json({ ok: true, available: true }));

  /** Adds a route that changes vectors. `run` may add to the reply. */
  const post = <S extends v.GenericSchema>(path: string, schema: S, run: (body: v.InferOutput<S>) => object | void) =>
    routes.post(path, async (c) => c.json({ ok: true, ...run(await readJson(c, schema, BODY_LIMIT)) }));

  // Where a store method returns nothing, the reply is just `ok`: spreading undefined adds no
  // members.
  post('/reset', bucket, ({ fingerprint }) => vectors.reset(fingerprint));
  // The page gets the build's id here and names it in the upserts, deletions and the commit that
  // belong to this build.
  post('/begin', indexBegin, ({ fingerprint, dims }) => ({ buildId: vectors.begin(fingerprint, dims) }));
  post('/delete', indexDelete, ({ fingerprint, ids, buildId }) => vectors.delete(fingerprint, ids, buildId));
  post('/upsert', indexUpsert, ({ fingerprint, dims, items, buildId }) =>
    vectors.upsert(fingerprint, dims, items, buildId),
  );
  post('/commit', indexCommit, ({ fingerprint, buildId }) => vectors.commit(fingerprint, buildId));

  return routes;
}
