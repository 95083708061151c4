/** Servers that stand for different computers, and what backups do between them. */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { type ImportReply, SECRETS_HEADER } from '../common/protocol/backup.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { type RunningServer, startServer } from '../server/app.ts';
import { readConfig } from '../server/config.ts';

export type Device = RunningServer & { dataDir: string };
/** A server on another computer, with these values and files. */
export async function device(
  values: Record<string, unknown> = {},
  files: Record<string, string> = {},
): Promise<Device> {
  const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-backup-'));
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(dataDir, path)), { recursive: true });
    await writeFile(join(dataDir, path), text);
  }
  const env = { OSTREL_DATA_DIR: dataDir, OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' };
  const started = { ...(await startServer(readConfig(env))), dataDir };
  onTestFinished(async () => {
    await started.close();
    await rm(dataDir, { recursive: true });
  });
  await post(started, ROUTES.store, { data: texts(values) });
  return started;
}

export const texts = (values: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(values).map(([key, value]) => [key, typeof value === 'string' ? value : JSON.stringify(value)]),
  );

export async function post({ url }: Pick<Device, 'url'>, path: string, body: object) {
  const headers = { 'content-type': 'application/json' };
  return (await fetch(url + path, { method: 'POST', headers, body: JSON.stringify(body) })).json();
}
export const get = async ({ url }: Device, path: string) => (await fetch(url + path)).json();
export const remember = (on: Pick<Device, 'url'>, core: object) =>
  post(on, ROUTES.memoryCore, { core, dropIds: [], client: '' });

export async function backupOf({ url }: Device, headers = {}): Promise<Uint8Array<ArrayBuffer>> {
  const reply = await fetch(url + ROUTES.dataExport, { headers });
  expect([reply.status, reply.headers.get('x-backup-filename')]).toEqual([
    200,
    expect.stringMatching(/^didevurude-backup-[\d-]{19}\.zip$/),
  ]);
  return new Uint8Array(await reply.arrayBuffer());
}

type Reply = ImportReply & { status: number };

interface Sent {
  mode?: string | undefined;
  client?: string | undefined;
  /** The answers to a question about what the backup brings. */
  consent?: string | undefined;
  refusal?: string | undefined;
  /** The id of a backup that the server has already, in place of its bytes. */
  backup?: string | undefined;
  /** The keys from a phone's key store. */
  secrets?: Record<string, string>;
}

/** Sends a backup in the way of a page. */
export async function sendBackup(
  { url }: Device,
  body: Uint8Array<ArrayBuffer> | null,
  { mode = 'merge', client = '', secrets = {}, ...answer }: Sent = {},
): Promise<Reply> {
  const headers = {
    'content-type': 'application/octet-stream',
    'x-store-client': client,
    [SECRETS_HEADER]: JSON.stringify(secrets),
  };
  const query = new URLSearchParams({ mode, ...JSON.parse(JSON.stringify(answer)) });
  const reply = await fetch(`${url}${ROUTES.dataImport}?${query}`, { method: 'POST', headers, body });
  return { status: reply.status, ...(await reply.json()) };
}

/** Restores a backup for a user who agrees to whatever it brings. */
export async function restore(
  on: Device,
  body: Uint8Array<ArrayBuffer>,
  mode?: string,
  client?: string,
): Promise<Reply> {
  const reply = await sendBackup(on, body, { mode, client });
  return reply.approvalToken ? sendBackup(on, null, { mode, client, consent: reply.approvalToken }) : reply;
}
