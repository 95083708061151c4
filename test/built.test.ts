/*
 * Runs isBuilt and remember on a small project in a temporary folder, made anew for each test. The
 * setup records a build and checks that the answer turns from false to true. Each test then
 * changes something and asks again, so its result comes from that change alone.
 */
import { writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isBuilt, remember } from '../scripts/built.mjs';

const SOURCES = ['page', 'lock.json'];
/**
 * Older than any build made here, so comparing dates alone would miss the change.
 */
const LONG_AGO = new Date('2020-01-01');
let root = '';

const write = (file: string, text: string) => writeFile(join(root, file), text);
const isStillBuilt = () => isBuilt(root, 'out', SOURCES);
const buildNow = (build: () => void = () => {}) => remember(root, 'out', SOURCES, build);

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'ostrel-built-'));
  for (const folder of ['page/parts', 'out/assets']) await mkdir(join(root, folder), { recursive: true });
  for (const file of ['page/main.ts', 'page/parts/one.ts', 'lock.json', 'out/assets/main.js']) await write(file, 'one');
  expect(isStillBuilt()).toBe(false);
  buildNow();
  expect(isStillBuilt()).toBe(true);
});
afterEach(() => rm(root, { recursive: true }));

/** Unpacking a zip keeps the dates of its files. */
async function unpack(file: string, text: string) {
  // Writing sets the date to now, so the old date has to come second.
  await write(file, text);
  await utimes(join(root, file), LONG_AGO, LONG_AGO);
}

// The last column is the expected answer. Replacing 'one' by 'two' keeps the length at three, so
// with an old date only the content tells them apart.
test.each<[string, () => Promise<unknown>, boolean]>([
  ['an update older than the build', () => unpack('page/parts/one.ts', 'two'), false],
  ['a removed source', () => rm(join(root, 'page/parts/one.ts')), false],
  ['a new source', () => unpack('page/parts/two.ts', ''), false],
  ['another lock file', () => write('lock.json', 'two'), false],
  ['a lost file of the build', () => rm(join(root, 'out/assets/main.js')), false],
  ['an emptied file of the build', () => write('out/assets/main.js', ''), false],
  ['the same files unpacked again', () => unpack('page/parts/one.ts', 'one'), true],
  [
    "the system's and editors' own files",
    () => Promise.all(['.DS_Store', 'Thumbs.db', '.main.ts.swp', 'main.ts~'].map((name) => write(`page/${name}`, 'x'))),
    true,
  ],
])('%s', async (_, change, built) => {
  // Runs only now because root is set in beforeEach, after the table is evaluated.
  await change();
  expect(isStillBuilt()).toBe(built);
});

test('what is edited during a build is built again', async () => {
  // The write is synchronous so that the edit is finished before remember returns.
  buildNow(() => writeFileSync(join(root, 'page/main.ts'), 'two'));
  expect(isStillBuilt()).toBe(false);
});

test('the stamp of an earlier version counts as none', async () => {
  // Sources and output stay as the setup left them; only this file differs.
  await write('out/.built', '');
  expect(isStillBuilt()).toBe(false);
});
