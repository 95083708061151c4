import type { DatabaseSync } from 'node:sqlite';
import { Hono } from 'hono';
import * as v from 'valibot';
import { isRecord } from '../../common/json.ts';
import { MEMORY_KINDS, type MemoryCore, TEXT_KINDS } from '../../common/memory.ts';
import { type MemoryCoreReply, ROUTES } from '../../common/protocol.ts';
import { readJson } from '../http.ts';
import type { Live } from '../store/live.ts';
import { openCore } from './core.ts';

const BODY_LIMIT = 256 * 1024 * 1024;

const isText = (entry: unknown) => typeof entry === 'string';
const isTextRecord = (entry: unknown) => isRecord(entry) && isText(entry.content);

/** Lists may be missing. */
const isMemoryCore = (core: unknown) =>
  isRecord(core) &&
  MEMORY_KINDS.every((kind) => {
    const isEntry = (TEXT_KINDS as readonly string[]).includes(kind) ? isText : isTextRecord;
    return core[kind] === undefined || (Array.isArray(core[kind]) && core[kind].every(isEntry));
  });

const coreWrite = v.object({
  core: v.custom<MemoryCore>(isMemoryCore),
  dropIds: v.array(v.string()),
  client: v.string(),
  rev: v.optional(v.number()),
});

interface Parts {
  database: DatabaseSync;
  /** How often the database was damaged and rescued. */
  damage: number;
  live: Live;
}

/** The persona's memory. */
export function memoryRoutes({ database, damage, live }: Parts) {
  const core = openCore(database);
  const routes = new Hono();

  routes.get(ROUTES.memoryCore, (c) => {
    const rev = core.revision();
    const isKnown = Number(c.req.query('rev')) === rev && Number(c.req.query('damage')) === damage;
    return c.json({ ok: true, rev, damage, ...(!isKnown && { core: core.read() }) } satisfies MemoryCoreReply);
  });

  routes.post(ROUTES.memoryCore, async (c) => {
    const { client, ...write } = await readJson(c, coreWrite, BODY_LIMIT);
    const written = core.write(write);
    if (written.isChanged) live.publishMemoryChange(client);
    return c.json({ ok: true, rev: core.revision(), damage, core: written.core } satisfies MemoryCoreReply);
  });

  // Pages ask here whether there is a memory at all.
  routes.get(`${ROUTES.memoryIndex}/status`, (c) => c.json({ ok: true, available: true }));

  return routes;
}
