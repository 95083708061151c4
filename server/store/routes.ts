import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { Hono } from 'hono';
import * as v from 'valibot';
import { ROUTES, STORE_CLIENT_HEADER, type StoreSnapshot, type StoreWritten } from '../../common/protocol.ts';
import { SQLITE, sqliteCode } from '../database.ts';
import { Refused, readJson } from '../http.ts';
import type { Live } from './live.ts';
import type { Values } from './values.ts';

/** The longest value, in characters: 64 MB of plain text, three times that in Chinese. */
const VALUE_LIMIT = 64 * 1024 * 1024;
const BODY_LIMIT = 256 * 1024 * 1024;

const name = v.pipe(v.string(), v.maxLength(200));
const storeWrite = v.object({
  data: v.record(name, v.nullable(v.string())),
  save: v.optional(name),
  client: v.optional(name),
});

/** The store endpoint and its live stream. */
export function storeRoutes(values: Values, live: Live) {
  const routes = new Hono<{ Bindings: HttpBindings }>();

  routes.get(ROUTES.store, (c) => {
    const { saves, rev } = c.req.query();
    const current = values.revision();
    const reply: StoreSnapshot = { ok: true, rev: current };
    // Whoever has something undelivered compares it with everything.
    if (!saves && Number(rev) === current) reply.unchanged = true;
    else reply.data = values.all();
    if (saves) Object.assign(reply, { accepted: values.accepted(saves.split(',')), writes: values.lastWrites() });
    return c.json(reply);
  });

  routes.post(ROUTES.store, async (c) => {
    const body = await readJson(c, storeWrite, BODY_LIMIT).catch((error) => {
      throw error instanceof Refused && error.status === 413 ? tooLarge(BODY_LIMIT) : error;
    });
    for (const [key, value] of Object.entries(body.data)) {
      if (value && value.length > VALUE_LIMIT) throw tooLarge(value.length, key);
    }
    const from = c.req.header(STORE_CLIENT_HEADER) ?? body.client ?? '';
    const { rev, applied, late } = write(values, body.data, body.save);
    live.publish({ type: 'store-change', data: applied, from, rev }, from);
    return c.json({ ok: true, rev, ...(late.length > 0 && { late }) } satisfies StoreWritten);
  });

  routes.get(ROUTES.storeStream, (c) => {
    live.subscribe(c.env.outgoing as import('node:http').ServerResponse, c.req.query('client') ?? '');
    return RESPONSE_ALREADY_SENT;
  });

  return routes;
}

function write(values: Values, data: Record<string, string | null>, save: string | undefined) {
  try {
    return values.write(data, save);
  } catch (error) {
    if (sqliteCode(error) !== SQLITE.FULL) throw error;
    throw new Refused(507, 'DISK_FULL', '磁盘空间不足。腾出一些空间后再改一次，就会存上');
  }
}

function tooLarge(length: number, key?: string) {
  const size = Math.ceil(length / 1024 / 1024);
  return new Refused(413, 'KEY_TOO_LARGE', `有一项数据约 ${size} MB，单项最多 ${VALUE_LIMIT / 1024 / 1024} MB`, key ? { key } : {});
}
