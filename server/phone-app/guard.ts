import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { Refusal } from '../../common/protocol/routes.ts';
import { APP_KEY_FILE } from '../../common/protocol/server.ts';
import { NONCE, openSeal, PROOF_HEADER, randomName, RUN_HEADER } from '../../common/sealed-requests.ts';
import { writePrivately } from '../access/private-file.ts';
import type { Config } from '../config.ts';

/**
 * Stands in front of the server inside the phone app, in place of the usual guard. The app's page has an origin of its own
 * and no login. Any other app can reach the port and name that origin, so only requests that the page has sealed come
 * through.
 */
export function appGuard(app: Hono, { appOrigin, dataDir }: Pick<Config, 'appOrigin' | 'dataDir'>): Hono {
  const key = openKey(join(dataDir, APP_KEY_FILE));
  const run = randomName();

  async function answer(c: Context<{ Bindings: HttpBindings }>): Promise<Response> {
    const { incoming, outgoing } = c.env;
    if ((c.req.header('origin') ?? appOrigin) !== appOrigin) return c.json(REFUSAL, 403);
    // Some routes write their replies past the framework, which would leave out headers set with `c.header`.
    for (const [name, value] of Object.entries(CROSS_ORIGIN)) outgoing.setHeader(name, value);
    outgoing.setHeader('access-control-allow-origin', appOrigin);
    if (c.req.method === 'OPTIONS') return c.body(null, 204);

    const seal = openSeal(key, run, incoming.socket.localPort!);
    const nonce = c.req.query(NONCE) ?? '';
    const prove = async () => outgoing.setHeader(PROOF_HEADER, await seal.proof(nonce));
    // The page asks who is there, before it says anything.
    if (c.req.method === 'GET') {
      await prove();
      return c.body(null, 204, { [RUN_HEADER]: run });
    }
    const opened = await seal.unseal(nonce, incoming).catch(() => null);
    if (!opened) return c.json(REFUSAL, 403);
    await prove();
    const { method, route, headers } = opened.head;
    const request = new Request(new URL(route, c.req.url), { method, headers, signal: c.req.raw.signal });
    // Routes read what they are sent from here, and how much that will be.
    const body = Readable.from(opened.body, { objectMode: false });
    const { socket, headers: sealed } = incoming;
    return app.fetch(request, { incoming: Object.assign(body, { socket, headers: sealed }), outgoing });
  }

  return new Hono().all('*', answer);
}

/** What else lets a page of another origin ask, and read the answers. */
const CROSS_ORIGIN = {
  'access-control-allow-methods': '*',
  'access-control-allow-headers': '*',
  'access-control-expose-headers': '*',
  'access-control-allow-private-network': 'true',
  'access-control-max-age': '7200',
};

const REFUSAL: Refusal = { ok: false, code: 'FOREIGN_PAGE', message: '请求不是来自这个应用自己的页面，已拒绝。' };

/** The key in a file, which is made at the first start. */
function openKey(file: string): string {
  try {
    const key = readFileSync(file, 'utf8').trim();
    if (key) return key;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const key = randomBytes(32).toString('base64url');
  writePrivately(file, key);
  return key;
}
