import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { buffer } from 'node:stream/consumers';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDatabase } from '../database.ts';
import type { BackedUp } from './backed-up.ts';
import { exportBackup } from './export.ts';

test('a backup that begins in the middle of a save waits for its end', async () => {
  const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-export-'));
  const database = openDatabase(dataDir);
  onTestFinished(async () => {
    database.close();
    await rm(dataDir, { recursive: true });
  });
  const mods = { list: async () => ({ plugins: [] }), whileSettled: (work: () => unknown) => work() };
  const from = { dataDir, database, mods, skills: { local: async () => [] } } as unknown as BackedUp;
  database.exec('BEGIN IMMEDIATE');
  setTimeout(() => database.exec('COMMIT'), 50);
  const { content } = await exportBackup(from, {});
  expect((await buffer(content)).includes('ostrel.sqlite')).toBe(true);
});
