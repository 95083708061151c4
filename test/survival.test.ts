import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { openDatabase } from '../server/database.ts';
import { serverProcess } from './server-process.ts';

const server = await serverProcess();
afterAll(() => server.end());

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
    const filler = 'x'.repeat(200_000);
    let accepted = -1;
    let sent = -1;
    for (let round = 0; round < 25; round++) {
      if (await write({ left: `${sent + 1} ${filler}`, right: `${sent + 1}` })) accepted = ++sent;
      const killed = new Promise((wait) => setTimeout(wait, Math.random() * 60)).then(server.kill);
      while (await write({ left: `${sent + 1} ${filler}`, right: `${sent + 1}` })) accepted = ++sent;
      sent += 1;
      await killed;
      await server.start();
      const { left, right } = await server.stored();
      expect(left?.split(' ')[0]).toBe(right);
      const kept = Number(right ?? -1);
      expect([accepted, sent]).toContain(kept);
      accepted = sent = kept;
    }
    expect(accepted).toBeGreaterThan(23);
  },
);

test('a database is usable after two servers created it at once and were killed', { timeout: 180_000 }, async () => {
  const folder = await mkdtemp(join(tmpdir(), 'ostrel-first-'));
  const opening = `import { openDatabase } from ${JSON.stringify(join(import.meta.dirname, '../server/database.ts'))}; openDatabase(process.argv[1]); setInterval(() => {}, 1000);`;
  for (let round = 0; round < 20; round++) {
    const dataDir = join(folder, String(round));
    const starts = [0, 1].map(() =>
      spawn(process.execPath, ['--input-type=module', '-e', opening, dataDir], { stdio: 'ignore' }),
    );
    while (!existsSync(dataDir)) await new Promise(setImmediate);
    await new Promise((wait) => setTimeout(wait, Math.random() * 10));
    await Promise.all(starts.map((start) => (start.kill('SIGKILL'), once(start, 'exit'))));
    openDatabase(dataDir).close();
  }
  await rm(folder, { recursive: true });
});
