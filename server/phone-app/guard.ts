import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import type { MiddlewareHandler } from 'hono';
import type { Refusal } from '../../common/protocol/routes.ts';
import { APP_KEY_FILE, APP_KEY_HEADER } from '../../common/protocol/server.ts';
import { writePrivately } from '../access/private-file.ts';
import type { Config } from '../config.ts';

/**
 * Middleware in front of every route inside the phone app, in place of the usual guard. The app's page has an origin of its
 * own and no login. Any other app can reach the port and name that origin, so the page proves itself by a key that lies in
 * the app's own folder.
 */
export function appGuard({ appOrigin, dataDir }: Pick<Config, 'appOrigin' | 'dataDir'>): MiddlewareHandler {
  const key = digest(openKey(join(dataDir, APP_KEY_FILE)));
  return async (c, next) => {
    const { origin = appOrigin, [APP_KEY_HEADER.toLowerCase()]: given = '' } = c.req.header();
    if (origin !== appOrigin) return c.json(REFUSAL, 403);
    // Some routes write their replies past the framework, which would leave out headers set with `c.header`.
    const { outgoing } = c.env as HttpBindings;
    for (const [name, value] of Object.entries(SHARED)) outgoing.setHeader(name, value);
    outgoing.setHeader('access-control-allow-origin', appOrigin);
    // Browsers ask without the key whether they may send it.
    if (c.req.method === 'OPTIONS') return c.body(null, 204);
    return timingSafeEqual(digest(given), key) ? next() : c.json(REFUSAL, 403);
  };
}

/** What else lets a page of another origin ask, and read the answers. */
const SHARED = {
  'access-control-allow-methods': '*',
  'access-control-allow-headers': '*',
  'access-control-expose-headers': '*',
  'access-control-allow-private-network': 'true',
  'access-control-max-age': '7200',
};

const REFUSAL: Refusal = { ok: false, code: 'FOREIGN_PAGE', message: '请求不是来自这个应用自己的页面，已拒绝。' };

/** Of equal length for any text, as the comparison needs it. */
const digest = (text: string) => createHash('sha256').update(text).digest();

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
