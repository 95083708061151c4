import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import { parseJson } from '../../common/json.ts';
import { MEMORY_KINDS } from '../../common/memory.ts';
import {
  BACKUP_NAME_HEADER,
  type DataInfo,
  type ImportReply,
  type LossesReply,
  SECRETS_HEADER,
  type UploadProgress,
} from '../../common/protocol/backup.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { STORE_CLIENT_HEADER } from '../../common/protocol/store.ts';
import { CARDS_KEY, CONVERSATIONS_KEY } from '../../common/record-lists.ts';
import { loginOf } from '../agent/access-level.ts';
import { openConsents } from '../agent/consents.ts';
import { mediaType, Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import { rmSync } from '../patience.ts';
import type { Live } from '../store/live.ts';
import type { BackedUp } from './backed-up.ts';
import { type Backup, EXPORTED, exportBackup } from './export.ts';
import { Secrets } from './format.ts';
import { openImports, Undecided, UPLOADED } from './import.ts';

const importMode = v.picklist(['merge', 'replace']);

/** The refusal for pages of older versions and for command lines, which can't ask the user. */
const UNDECIDED =
  '这份备份带来了这台电脑上没有的插件、程序、插件商店或 AI 服务，或者更高的 AI 权限，要先由你决定。请刷新页面，再导入一次。用命令行导入的，不带文件再发一次：地址后面加 &consent= 和这里的 approvalToken 就一起导入，加 &refusal= 和它就不带它们。';

/** Gives the user's data as one file, takes them back, and tells how much there is. */
export function backupRoutes(from: BackedUp, live: Live, log: Log) {
  const { dataDir, values, memory, mods, skills } = from;
  // A server that was killed has left some folders.
  for (const name of readdirSync(dataDir))
    if (name.startsWith(EXPORTED) || name.startsWith(UPLOADED))
      rmSync(join(dataDir, name), { recursive: true, force: true });

  const { importBackup, findLosses } = openImports(from, log);
  /** The uploads that are being received or read, by the names of their pages. */
  const uploads = new Map<string, { received: number }>();
  const consents = openConsents();
  const routes = new Hono<{ Bindings: HttpBindings }>();

  routes.get(ROUTES.dataInfo, async (c) => {
    const core = memory.core.read();
    const counts = {
      // The first card comes with the program, and isn't stored until the user changes it.
      characters: Math.max(1, values.count(CARDS_KEY)),
      conversations: values.count(CONVERSATIONS_KEY),
      memoryEntries: MEMORY_KINDS.reduce((sum, kind) => sum + core[kind].length, 0),
      mods: (await mods.list()).plugins.length,
      skills: (await skills.list()).length,
    };
    return c.json({ ok: true, dir: dataDir, counts } satisfies DataInfo);
  });

  routes.get(ROUTES.dataExport, async (c) => {
    const backup = await exportBackup(from, secretsOf(c.req.header(SECRETS_HEADER)));
    await sendBackup(c.env.outgoing, backup);
    return RESPONSE_ALREADY_SENT;
  });

  routes.post(ROUTES.dataLosses, async (c) => {
    requireBytes(c);
    const { incoming } = c.env;
    const client = c.req.header(STORE_CLIENT_HEADER) ?? '';
    const upload = { received: 0 };
    uploads.set(client, upload);
    incoming.on('data', ({ length }: Buffer) => (upload.received += length)).pause();
    try {
      const { losses, id } = await findLosses(incoming, c.req.query('keep') !== undefined, c.req.raw.signal);
      return c.json({ ok: true, losses, ...(id && { backup: id }) } satisfies LossesReply);
    } finally {
      if (uploads.get(client) === upload) uploads.delete(client);
    }
  });

  routes.get(ROUTES.dataLosses, (c) => {
    const upload = uploads.get(c.req.header(STORE_CLIENT_HEADER) ?? '');
    return c.json({ ok: true, received: upload?.received ?? 0 } satisfies UploadProgress);
  });

  // `curl -T` sends a PUT.
  routes.on(['POST', 'PUT'], ROUTES.dataImport, async (c) => {
    requireBytes(c);
    const mode = v.safeParse(importMode, c.req.query('mode'));
    if (!mode.success) throw new Refused(400, 'BAD_REQUEST', '没有说明导入方式：merge 或 replace。');
    const { consent, refusal, backup } = c.req.query();
    // The consent names the backup that waits, and the question.
    const [waiting, token = ''] = (consent ?? refusal ?? backup)?.split('.') ?? [];
    // Taking over a large backup lasts longer than pages wait for a server that says nothing.
    live.sayAlive();
    try {
      await importBackup(waiting ?? c.env.incoming, {
        mode: mode.output,
        secrets: secretsOf(c.req.header(SECRETS_HEADER)),
        mayBring({ brings, subject }, id) {
          const question = { login: loginOf(c), kind: 'import', subject };
          if (consents.redeem(question, token)) return consent !== undefined;
          throw new Undecided(brings, `${id}.${consents.ask(question)}`);
        },
      });
    } catch (error) {
      if (!(error instanceof Undecided)) throw error;
      const { brings, approvalToken } = error;
      return c.json({ ok: false, message: UNDECIDED, needApproval: true, approvalToken, brings } satisfies ImportReply);
    }
    log.info('Backup', `导入了备份（${mode.output === 'merge' ? '合并' : '覆盖'}）`);
    // The page that has sent the backup loads itself anew, unless it never learns that the import has succeeded.
    const client = c.env.outgoing.destroyed ? '' : (c.req.header(STORE_CLIENT_HEADER) ?? '');
    live.publishRestore(client, () => values.texts());
    live.publishMemoryChange(client);
    return c.json({ ok: true });
  });

  return routes;
}

/** Refuses other types: another website can only send this one, or a PUT, after a CORS preflight, which fails. */
function requireBytes(c: Context) {
  if (c.req.method !== 'PUT' && mediaType(c) !== 'application/octet-stream')
    throw new Refused(
      415,
      'BYTES_EXPECTED',
      '请直接发备份文件的内容，并加上请求头 Content-Type: application/octet-stream。',
    );
}

/**
 * Sends a backup. Ends when the receiver has everything, or has gone. A backup that breaks off also breaks the
 * connection.
 */
export async function sendBackup(reply: HttpBindings['outgoing'], { name, content }: Backup) {
  // The receiver has left while the backup was made. A pipeline into a closed reply would never end.
  if (reply.destroyed) return void content.destroy();
  reply.writeHead(200, {
    'content-type': 'application/zip',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    [BACKUP_NAME_HEADER]: name,
  });
  await pipeline(content, reply).catch(() => reply.destroy());
}

/** The keys that a phone sends in a header. */
export function secretsOf(header: string | undefined): Secrets {
  if (!header) return {};
  const secrets = v.safeParse(Secrets, parseJson(header));
  if (!secrets.success) throw new Refused(400, 'BAD_REQUEST', `${SECRETS_HEADER} 的内容不合要求。`);
  return secrets.output;
}
