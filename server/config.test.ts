/*
 * Checks how `readConfig` makes an absolute path of the data directory's variable: a folder that
 * exists is taken to the letter, while any other value first loses outer blanks and quotes and has
 * a leading `~` replaced.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readConfig } from './config.ts';

test.each([
  ['/my data', '/my data'],
  // Windows' command prompt passes on the blank and the quotes of `set OSTREL_DATA_DIR="/my data" && npm start`.
  ['"/my data" ', '/my data'],
  ['~/data', join(homedir(), 'data')],
  ['~data', '~data'],
])('the data directory %j is %s', (value, folder) => {
  expect(readConfig({ OSTREL_DATA_DIR: value }).dataDir).toBe(resolve(folder));
});

test('data that an earlier version has stored under such a name is found', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ostrel-config-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const dataDir = join(folder, 'data ');
  // Without the folder on disk, `readConfig` would trim the blank at the end.
  mkdirSync(dataDir);
  expect(readConfig({ OSTREL_DATA_DIR: dataDir }).dataDir).toBe(dataDir);
});
