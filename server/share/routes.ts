/*
 * One route opens a share on this device, the other fetches a backup from a share elsewhere and
 * streams it to the page. Both use the same set of shares: opening a new one ends those before it,
 * and pulling passes their ports to the address check. A share leaves the set once its `ended`
 * resolves, and `close` closes whatever is still in there.
 */
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { Hono } from 'hono';
import * as v from 'valibot';
import { type OpenShareReply, SECRETS_HEADER } from '../../common/protocol/backup.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { Backup } from '../backup/export.ts';
import { secretsOf } from '../backup/routes.ts';
import { readJson, Refused, streamToPage } from '../http.ts';
import { readShareAddress } from './address.ts';
import { fetchBackup, SILENCE_MS } from './fetch.ts';
import { openShare, type Share, type ShareSource } from './share.ts';

const MAX_BODY_BYTES = 10_000;

const Asked = v.object({ sourceUrl: v.string(), password: v.string() });

interface Parts extends Omit<ShareSource, 'exportBackup'> {
  /** Makes a backup with a phone's keys, which lie in its key store. */
  exportBackup(secrets: Record<string, string>): Promise<Backup>;
  ownPorts(): number[];
}

/** Moves everything from one device to another in the same network. */
export function shareRoutes({ exportBackup, ownPorts, ...source }: Parts) {
  const { access, log } = source;
  const routes = new Hono<{ Bindings: HttpBindings }>();
  /** The open share, and those from which somebody is still downloading. */
  const shares = new Set<Share>();

  routes.post(ROUTES.openShare, async (c) => {
    if (!access.hasPassword()) {
      throw new Refused(
        409,
        'NO_PASSWORD',
        '还没有设置访问密码，对方要用它登录。请先在「设置 → 高级设置 → 访问密码」设置一个。',
      );
    }
    const secrets = secretsOf(c.req.header(SECRETS_HEADER));
    const share = await openShare({ ...source, exportBackup: () => exportBackup(secrets) });
    // The new share is open by now, so a failure in `openShare` leaves the earlier ones running.
    // An ended share stays in the set while somebody downloads from it, so that `close` can still
    // cut that off.
    for (const earlier of shares) earlier.end();
    shares.add(share);
    void share.ended.then(() => shares.delete(share));
    return c.json({ ok: true, share: share.info } satisfies OpenShareReply);
  });

  routes.post(ROUTES.pullShare, async (c) => {
    const asked = await readJson(c, Asked, MAX_BODY_BYTES);
    const address = readShareAddress(asked.sourceUrl, [...ownPorts(), ...[...shares].map(({ info }) => info.port)]);
    const pageLeft = c.req.raw.signal;
    const backup = await fetchBackup(address, asked.password, pageLeft).catch((error: Error) => {
      // A page that has left aborts the fetch itself, which is no reason for a warning.
      if (!pageLeft.aborted) log.warn('Share', `没有从 ${address.host} 取到备份：${error.message}`);
      throw error;
    });
    // The status goes out before the backup's first byte, so a failure after this can't become an
    // error reply any more.
    c.env.outgoing.writeHead(200, { 'content-type': 'application/zip', 'cache-control': 'no-store' });
    const isWhole = await streamToPage(backup, c.env.outgoing, SILENCE_MS);
    if (!isWhole && !pageLeft.aborted) log.warn('Share', `${address.host} 的备份没有传完`);
    return RESPONSE_ALREADY_SENT;
  });

  return {
    routes,
    /** Ends all shares, together with the server. */
    async close() {
      await Promise.all([...shares].map((share) => share.close()));
    },
  };
}
