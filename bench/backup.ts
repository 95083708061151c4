import { randomBytes } from 'node:crypto';
import { openAsBlob } from 'node:fs';
import { cp, mkdir, mkdtemp, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { changesToText, Parts } from '../common/parts.ts';
import type { ImportReply } from '../common/protocol/backup.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { serverProcess, type ServerProcess } from '../test/server-process.ts';
import { history } from './long-history.ts';
import { LONG_TASK_MS, type Rows } from './measure.ts';
import { install } from './plugins.ts';

const MB = 1_000_000;
const MESSAGES = 20_000;
/** How many messages come to one with a picture, of the size that the page keeps. */
const WITH_PICTURE = 4;
const PICTURE_BYTES = 25_000;
const MEMORIES = 3000;
const DIMS = 1024;
/** The number of plug-ins, and that of skills. */
const PLUGINS = 20;
const PLUGIN_BYTES = 200_000;
/** The pause between two requests that ask whether the server still answers. */
const EVERY_MS = 20;

/**
 * What a backup costs: all that somebody has after years, in one file and back on an empty server, against a plain copy
 * of the data directory.
 */
export async function* measureBackup(): Rows {
  const [from, to] = [await serverProcess(), await serverProcess()];
  const folder = await mkdtemp(join(tmpdir(), 'ostrel-backup-'));
  await fill(from);

  const start = performance.now();
  await cp(from.dataDir, join(folder, 'copy'), { recursive: true });
  const copied = performance.now() - start;
  const file = join(folder, 'backup.zip');
  const exported = await watched(from, async () => {
    const reply = await fetch(from.url + ROUTES.dataExport);
    await writeFile(file, reply.body!);
  });
  const backup = await openAsBlob(file);
  const send = async (answer: string, body: Blob | null): Promise<ImportReply> => {
    const headers = { 'content-type': 'application/octet-stream' };
    return (await fetch(`${to.url}${ROUTES.dataImport}?mode=merge${answer}`, { method: 'POST', headers, body })).json();
  };
  const imported = await watched(to, async () => {
    // The other server asks for consent, since it doesn't have the plug-ins yet.
    const { approvalToken } = await send('', backup);
    const { ok, message } = await send(`&consent=${approvalToken}`, null);
    if (!ok) throw new Error(message);
    // The first write afterwards moves all that into the database's file.
    await to.write({ ostrel_theme: 'dark' });
  });
  const copySize = await sizeOf(join(folder, 'copy'));
  for (const server of [from, to]) await server.end();
  await rm(folder, { recursive: true });

  const what = (figure: string) => `backup of 20,000 messages, 5,000 with pictures: ${figure}`;
  yield* [
    { what: what('size, against the data directory'), unit: 'MB', ours: backup.size / MB, yardstick: copySize / MB },
    { what: what('exported, against a plain copy'), unit: 'ms', ours: exported.ms, yardstick: copied },
    { what: what('imported, against a plain copy'), unit: 'ms', ours: imported.ms, yardstick: copied },
    {
      what: what('longest wait for another reply in an export, against a long task'),
      unit: 'ms',
      ours: exported.silence,
      yardstick: LONG_TASK_MS,
    },
    { what: what('the same in an import'), unit: 'ms', ours: imported.silence, yardstick: LONG_TASK_MS },
  ];
}

async function fill(server: ServerProcess) {
  const conversations = history(MESSAGES);
  for (const { messages } of conversations)
    for (const [at, message] of messages.entries())
      if (at % WITH_PICTURE === 0)
        Object.assign(message, {
          imageDataUrl: `data:image/jpeg;base64,${randomBytes(PICTURE_BYTES).toString('base64')}`,
        });
  const post = async (path: string, body: object) => {
    const headers = { 'content-type': 'application/json' };
    const reply = await fetch(server.url + path, { method: 'POST', headers, body: JSON.stringify(body) });
    if (!reply.ok) throw new Error(await reply.text());
  };
  // Sent in parts, as by pages: no value may be longer than 64 MB.
  const parts = Object.entries(changesToText(new Parts(), 'ostrel_open_conversations', JSON.stringify(conversations)));
  for (let at = 0; at < parts.length; at += 1000)
    await post(ROUTES.store, { parts: true, data: Object.fromEntries(parts.slice(at, at + 1000)) });
  const ids = Array.from({ length: MEMORIES }, (_, at) => `d${at}`);
  const diary = ids.map((id, at) => ({
    id,
    date: '2026年1月1日',
    content: `第${at}天，${'雾很大。'.repeat(20)}`,
    essences: ['雾'],
  }));
  await post(ROUTES.memoryCore, { core: { diary }, dropIds: [], client: 'bench' });
  const items = ids.map((id) => ({ id, h: id, v: randomBytes(DIMS).toString('base64') }));
  await post(`${ROUTES.memoryIndex}/upsert`, { fingerprint: 'm', dims: DIMS, items });
  for (let at = 0; at < PLUGINS; at++) {
    const manifest = JSON.stringify({ id: `bench-${at}`, version: '1.0.0' });
    await install(server, { 'manifest.json': manifest, 'index.js': '', 'picture.png': randomBytes(PLUGIN_BYTES) });
    const skill = join(server.dataDir, 'skills', `技能${at}`);
    await mkdir(skill);
    await writeFile(join(skill, 'SKILL.md'), `---\nname: 技能${at}\n---\n${'先烧水。'.repeat(500)}`);
  }
}

/** How long the work takes, and the longest time for which the server answers nobody meanwhile. */
export async function watched(server: ServerProcess, work: () => Promise<void>) {
  let [silence, isDone] = [0, false];
  const asking = (async () => {
    while (!isDone) {
      const asked = performance.now();
      await (await fetch(server.url + ROUTES.serverInfo)).text();
      silence = Math.max(silence, performance.now() - asked);
      await wait(EVERY_MS);
    }
  })();
  const start = performance.now();
  await work();
  const ms = performance.now() - start;
  isDone = true;
  await asking;
  return { ms, silence };
}

async function sizeOf(folder: string): Promise<number> {
  const names = await readdir(folder, { recursive: true });
  const sizes = await Promise.all(names.map(async (name) => (await stat(join(folder, name))).size));
  return sizes.reduce((sum, size) => sum + size, 0);
}
