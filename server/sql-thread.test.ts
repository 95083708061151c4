/*
 * Checks that aborting `inThread` ends its worker and with it the worker's hold on the database
 * file.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { inThread } from './sql-thread.ts';

test('a thread that is stopped has closed its files, which some systems don’t delete before', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'ostrel-thread-'));
  const file = join(folder, 'a.sqlite');
  const own = new DatabaseSync(file);
  own.exec('CREATE TABLE numbers (number)');
  const stopped = new AbortController();
  const done = inThread(writeWithoutEnd, file, stopped.signal);
  const write = () => own.exec('BEGIN IMMEDIATE; COMMIT');
  // Wait until the lock shows that the thread is in its endless loop.
  await vi.waitFor(() => expect(write).toThrow('locked'), 20_000);
  stopped.abort();
  await expect(done).rejects.toThrow('aborted');
  // Throws if the worker's connection still lives, as its transaction never ends.
  write();
  own.close();
  await rm(folder, { recursive: true });
});

/**
 * Runs from its text in the worker, so SQLite comes as an argument, not from the import.
 */
function writeWithoutEnd(file: string, { DatabaseSync: Database }: typeof import('node:sqlite')) {
  const database = new Database(file);
  database.exec('BEGIN IMMEDIATE');
  for (;;) database.exec('INSERT INTO numbers VALUES (1)');
}
