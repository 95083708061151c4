/*
 * Kills real server processes at random moments and then checks what is left on disk. The first
 * and the last test share the one server started here and bring it back after each kill; the two
 * between them spawn processes of their own on temporary folders. Because a random kill hits a
 * critical moment only now and then, three of the tests repeat it in rounds. A round waits for the
 * kill to be over, starts or opens the data again, and only then looks at what was kept.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { ImportReply } from '../common/protocol/backup.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { ROOT } from '../scripts/project.mjs';
import { SERVER } from '../scripts/run.mjs';
import { openDatabase } from '../server/database.ts';
import { freePort, serverProcess } from './server-process.ts';

/** So many moments of an import are tried. */
const IMPORTS = 8;

const server = await serverProcess();
afterAll(() => server.end());

/**
 * Resolves to false both for a refusal and for a broken connection, and doesn't reject, so the
 * loops below can use it as their condition while the server dies under them.
 */
const write = (data: Record<string, string>) =>
  fetch(`${server.url}/api/store`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ data }),
  }).then(
    (reply) => reply.ok,
    () => false,
  );

test(
  'a server killed in the middle of writing keeps every accepted patch, and each as a whole',
  { timeout: 180_000 },
  async () => {
    // The long text makes one patch take time to write, so that a kill can fall into it. Only
    // `left` carries it; `right` has the bare number, and a patch stored by half would leave two
    // different numbers.
    const filler = 'x'.repeat(200_000);
    // `accepted` is the last number the server has confirmed, `sent` the last that may have
    // reached it. With 4 confirmed and 5 cut off, the server may hold 4 or 5, but neither 3 nor a
    // mixture.
    let accepted = -1;
    let sent = -1;
    for (let round = 0; round < 25; round++) {
      // This patch goes out before the timer of the kill is set, so each round can have one
      // accepted, however early the kill comes.
      if (await write({ left: `${sent + 1} ${filler}`, right: `${sent + 1}` })) accepted = ++sent;
      const killed = new Promise((wait) => setTimeout(wait, Math.random() * 60)).then(server.kill);
      while (await write({ left: `${sent + 1} ${filler}`, right: `${sent + 1}` })) accepted = ++sent;
      // The loop ended with a patch that got no good answer. It may be stored all the same, so it
      // counts as sent, but not as accepted.
      sent += 1;
      await killed;
      await server.start();
      const { left, right } = await server.stored();
      expect(left?.split(' ')[0]).toBe(right);
      // With nothing stored this is -1, the same number as before the first patch.
      const kept = Number(right ?? -1);
      expect([accepted, sent]).toContain(kept);
      // Both go on from what was really kept; otherwise the next round would compare with numbers
      // that the server never had.
      accepted = sent = kept;
    }
    // Counting begins at -1, so one accepted patch in each of 25 rounds leads to at least 24. A
    // server that hardly took anything would fail here.
    expect(accepted).toBeGreaterThan(23);
  },
);

test('a database is usable after two servers created it at once and were killed', { timeout: 180_000 }, async () => {
  const folder = await mkdtemp(join(tmpdir(), 'ostrel-first-'));
  // After `-e`, the first further argument is `process.argv[1]`, here the data folder. The
  // interval keeps the process alive with its database open until it is killed.
  const opening = `import { openDatabase } from ${JSON.stringify(join(import.meta.dirname, '../server/database.ts'))}; openDatabase(process.argv[1]); setInterval(() => {}, 1000);`;
  for (let round = 0; round < 20; round++) {
    const dataDir = join(folder, String(round));
    const starts = [0, 1].map(() =>
      spawn(process.execPath, ['--input-type=module', '-e', opening, dataDir], { stdio: 'ignore' }),
    );
    // Only the name of the folder was made up so far, so its appearance shows that one of the two
    // has begun. `setImmediate` lets other events run between two looks.
    while (!existsSync(dataDir)) await new Promise(setImmediate);
    await new Promise((wait) => setTimeout(wait, Math.random() * 10));
    // The listener is added in the same turn as the kill, so the exit can't slip by before it.
    await Promise.all(starts.map((start) => (start.kill('SIGKILL'), once(start, 'exit'))));
    // This is the check itself: if opening throws, the test fails.
    openDatabase(dataDir).close();
  }
  await rm(folder, { recursive: true });
});

test('a server that is ended while it starts closes its data first', async () => {
  const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-early-'));
  // SQLite removes this file when the database is closed.
  const open = join(dataDir, 'ostrel.sqlite-wal');
  const [port, httpsPort] = [String(await freePort()), String(await freePort())];
  const env = { ...process.env, OSTREL_DATA_DIR: dataDir, OSTREL_PORT: port, OSTREL_HTTPS_PORT: httpsPort };
  const starting = spawn(process.execPath, SERVER, { cwd: ROOT, env, stdio: 'ignore' });
  while (!existsSync(open)) await new Promise(setImmediate);
  // Without an argument this sends SIGTERM, which a process can handle, unlike the SIGKILL used
  // above.
  starting.kill();
  await once(starting, 'exit');
  expect(existsSync(open)).toBe(false);
  await rm(dataDir, { recursive: true });
});

test(
  'a server killed while it imports a backup has everything old or everything new',
  { timeout: 600_000 },
  async () => {
    const post = (path: string, type: string, body: string | Uint8Array<ArrayBuffer>) =>
      fetch(server.url + path, { method: 'POST', headers: { 'content-type': type }, body });
    const files = Array.from({ length: 30 }, (_, at) => [`mods/p${at}/index.js`, `skills/s${at}/SKILL.md`]).flat();

    /** A backup that says `word` in all that it brings. */
    async function backupOf(word: string) {
      // Ten million characters make the import long enough to be interrupted.
      await server.write({ ostrel_theme: word, ostrel_plugin_filler: word.repeat(10_000_000) });
      const core = { promise: [word] };
      await post('/api/memory/core', 'application/json', JSON.stringify({ core, dropIds: [], client: '' }));
      for (const file of files) {
        await mkdir(join(server.dataDir, file, '..'), { recursive: true });
        await writeFile(join(server.dataDir, file), word);
      }
      return new Uint8Array(await (await fetch(`${server.url}/api/data/export`)).arrayBuffer());
    }
    /** All different words that there are now. */
    async function words() {
      // Both wait until the server has finished what was begun.
      for (const path of ['/api/plugins', '/api/skills']) await fetch(server.url + path);
      const { ostrel_theme: theme, ostrel_plugin_filler: filler } = await server.stored();
      const { core } = await (await fetch(`${server.url}/api/memory/core`)).json();
      const texts = await Promise.all(files.map((file) => readFile(join(server.dataDir, file), 'utf8')));
      // One word remains when everything agrees. With old and new side by side the result is
      // something like `a,b`, which matches neither expected word.
      return [...new Set([theme, filler?.at(-1), core.promise.at(-1), ...texts])].join();
    }

    // The two are made one after the other, since each overwrites the live data before it is
    // exported.
    const backups: Record<string, Uint8Array<ArrayBuffer>> = { a: await backupOf('a'), b: await backupOf('b') };
    /** Null when no answer has come. */
    async function restore(word: string) {
      const send = async (answer: string, body: string | Uint8Array<ArrayBuffer>): Promise<ImportReply> =>
        (await post(`${ROUTES.dataImport}?mode=replace${answer}`, 'application/octet-stream', body)).json();
      try {
        // It brings other plug-ins.
        const { approvalToken } = await send('', backups[word]!);
        // The second request carries only the token from the first, and no backup.
        return await send(`&consent=${approvalToken}`, '');
      } catch {
        return null;
      }
    }
    await server.kill();
    await server.start();
    // The time of a whole import, both requests included, is the range from which even rounds draw
    // the moment of their kill.
    const start = performance.now();
    await restore('a');
    const duration = performance.now() - start;
    const isUnderWay = () => readdirSync(server.dataDir).some((name) => name.startsWith('.upload-'));
    for (let round = 0; round < IMPORTS; round++) {
      const before = await words();
      // Not awaited, so that the kill can overtake it. A broken connection becomes null inside
      // `restore`, not an unhandled rejection.
      const answered = restore(before === 'a' ? 'b' : 'a');
      // Every other time when the database is done, and the folders are not.
      if (round % 2) for (const state of [true, false]) while (isUnderWay() !== state) await new Promise(setImmediate);
      // Odd rounds have seen the upload appear and vanish by now and wait at most 50 ms more; even
      // rounds may stop anywhere in the import.
      await new Promise((wait) => setTimeout(wait, Math.random() * (round % 2 ? 50 : duration)));
      await server.kill();
      const isAnswered = (await answered) !== null;
      await server.start();
      const found = await words();
      // Once an answer has come, only the new word will do. Without one, either is right, but no
      // mixture.
      expect(isAnswered ? [before === 'a' ? 'b' : 'a'] : ['a', 'b']).toContain(found);
      const folders = ['.', 'mods', 'skills'].map((folder) => readdir(join(server.dataDir, folder)));
      // No name with a leading dot, such as that of an upload, may outlast the restart.
      expect((await Promise.all(folders)).flat().filter((name) => name.startsWith('.'))).toEqual([]);
    }
  },
);
