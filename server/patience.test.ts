/*
 * Simulates a system that refuses to rename, by replacing functions on the shared `fs` object. One
 * test lets the refusals end, the other doesn't. The spies are removed after each test, so that a
 * lasting refusal can't reach the next.
 */
import fs, { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { writePrivately } from './access/private-file.ts';
import { openFolders } from './plugins/swap.ts';

const folder = mkdtempSync(join(tmpdir(), 'ostrel-rename-'));
afterAll(() => rmSync(folder, { recursive: true }));
afterEach(() => vi.restoreAllMocks());

/**
 * `isRefused` goes by `code`, not by the message.
 */
const held = Object.assign(new Error('EPERM: operation not permitted'), { code: 'EPERM' });

test('a virus scanner that holds a new file for a moment keeps nothing from being saved', () => {
  const rename = vi.spyOn(fs, 'renameSync');
  // Only three calls throw; after them the spy calls the real `renameSync`.
  for (let tries = 0; tries < 3; tries++)
    rename.mockImplementationOnce(() => {
      throw held;
    });
  const file = join(folder, 'config.json');
  writePrivately(file, 'new');
  expect(readFileSync(file, 'utf8')).toBe('new');
});

test('a folder that another program goes on using stays as it is, and the user hears why', async () => {
  const { remove } = openFolders(join(folder, 'mods'), { lastImport: '', onFailedRecovery() {} });
  fs.mkdirSync(join(folder, 'mods/pet'), { recursive: true });
  writeFileSync(join(folder, 'mods/pet/a.js'), '');
  // Refuses every try, so patience runs out: `rename` pauses for 700 ms in all before it passes
  // the error on.
  vi.spyOn(fs.promises, 'rename').mockRejectedValue(held);
  await expect(remove('pet')).rejects.toThrow('关掉那个程序');
  expect(fs.readdirSync(join(folder, 'mods/pet'))).toEqual(['a.js']);
});
