import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { type ErrorHandler, Hono } from 'hono';
import * as v from 'valibot';
import type { LanShareInfo } from '../../common/protocol/backup.ts';
import { type Access, TypedPassword } from '../access/access.ts';
import type { Attempts } from '../access/attempts.ts';
import { NETWORK, secureEndpoint } from '../access/endpoint.ts';
import { networkAddresses } from '../access/network.ts';
import type { Backup } from '../backup/export.ts';
import { sendBackup } from '../backup/routes.ts';
import { readJson, Refused } from '../http.ts';
import type { Log } from '../log/log.ts';

/**
 * The path at which a share gives its backup, in reply to a POST with the password. The server itself has no such path.
 */
export const SHARED_BACKUP = '/shared-backup';

const OPEN_MS = 5 * 60_000;
/** The time after which a connection on which nothing moves is closed. */
const STALLED_MS = 60_000;
const MAX_BODY_BYTES = 10_000;

export interface ShareSource {
  dataDir: string;
  access: Access;
  attempts: Attempts;
  log: Log;
  /** Replies to failed requests, in the same way as the server. */
  onError: ErrorHandler;
  exportBackup(): Promise<Backup>;
}

export interface Share {
  info: LanShareInfo;
  /** Closes the port. Downloads that have begun may finish. */
  end(): void;
  /** Resolves when nobody is connected any more. */
  ended: Promise<void>;
  /** Closes the port and ends all connections. */
  close(): Promise<void>;
}

/**
 * Opens a share: for five minutes, other devices in the network get a backup for the access password. The port is the
 * share's own, so that the server itself can keep to this computer.
 */
export async function openShare({
  dataDir,
  access,
  attempts,
  log,
  onError,
  exportBackup,
}: ShareSource): Promise<Share> {
  let isOpen = true;
  const app = new Hono<{ Bindings: HttpBindings }>();

  app.post(SHARED_BACKUP, async (c) => {
    const given = await readJson(c, v.object({ password: TypedPassword }), MAX_BODY_BYTES);
    // The request may come over a connection from before the share's end.
    if (!isOpen) throw new Refused(410, 'SHARE_ENDED', '这次共享已经结束。');
    const attempt = await attempts.make(c, async () => (await access.accepts(given.password)) || null);
    if (attempt.granted === null) throw new Refused(attempt.status, 'WRONG_PASSWORD', attempt.message);
    log.info('Share', `${c.env.incoming.socket.remoteAddress} 正在取走备份`);
    await sendBackup(c.env.outgoing, await exportBackup());
    return RESPONSE_ALREADY_SENT;
  });
  app.notFound((c) => c.body(null, 404));
  app.onError(onError);

  const endpoint = await secureEndpoint(app.fetch, dataDir);
  endpoint.server.setTimeout(STALLED_MS);
  await endpoint.listen(0, NETWORK);
  const ended = new Promise<void>((resolve) => endpoint.server.once('close', resolve));
  const timer = setTimeout(end, OPEN_MS);

  function end() {
    if (!isOpen) return;
    isOpen = false;
    clearTimeout(timer);
    endpoint.server.close();
    log.info('Share', '局域网共享已关闭');
  }

  const port = endpoint.port();
  log.info('Share', `局域网共享已开启，端口 ${port}`);
  return {
    info: { addresses: networkAddresses(), port, expiresAt: Date.now() + OPEN_MS },
    end,
    ended,
    async close() {
      end();
      await endpoint.close();
    },
  };
}
