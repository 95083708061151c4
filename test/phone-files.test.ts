/*
 * Runs one list of file calls against two implementations of the phone's file plug-in, one in a
 * real temporary folder and one in memory, and demands equal outcomes. The calls share state: each
 * finds what the earlier ones have left, so their order is part of the test. A second test checks
 * that the implementation on disk refuses paths and links that lead out of its folder.
 */
import { mkdtemp, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { phoneFiles as filesOnDisk } from '../phone/plugins/files.ts';
import { phoneFiles as filesInMemory } from './phone-files.ts';

let folder: string;
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'ostrel-phone-'))));
afterAll(() => rm(folder, { recursive: true, force: true }));

const at = (path: string) => ({ path, directory: 'DATA' });
const text = (path: string, data: string) => ({ ...at(path), data, encoding: 'utf8' as const });

/**
 * The first write is refused because `a/b` isn't there yet; the same write with `recursive` makes
 * it. Later entries build on this: the rename to `x/y` meets an existing folder, the one to `x/z`
 * succeeds.
 */
const CALLS = [
  ['writeFile', text('a/b/言.txt', '言')],
  ['writeFile', { ...text('a/b/言.txt', '言'), recursive: true }],
  ['appendFile', { ...at('a/b/言.txt'), data: btoa('!') }],
  ['readFile', { ...at('a/b/言.txt'), encoding: 'utf8' }],
  ['readFile', at('a/b/言.txt')],
  ['readFile', at('a/b')],
  ['writeFile', text('a', 'a folder')],
  ['readdir', at('a')],
  ['appendFile', text('a/new.txt', 'n')],
  ['readdir', at('gone')],
  ['stat', at('a')],
  ['stat', at('a/new.txt')],
  ['stat', at('gone')],
  ['mkdir', at('x/y')],
  ['mkdir', { ...at('x/y'), recursive: true }],
  ['mkdir', { ...at('x/y'), recursive: true }],
  ['rename', { from: 'a/b', to: 'x/y', directory: 'DATA' }],
  ['rename', { from: 'a/b', to: 'x/z', directory: 'DATA' }],
  ['rename', { from: 'a/new.txt', to: 'x/z/言.txt', directory: 'DATA' }],
  ['readdir', at('x/z')],
  ['deleteFile', at('x')],
  ['deleteFile', at('a/new.txt')],
  ['rmdir', at('x')],
  ['rmdir', { ...at('x'), recursive: true }],
  ['rmdir', at('a')],
  ['rmdir', { ...at('a'), recursive: true }],
  ['readdir', at('')],
] as const;

test('both stand-ins of the phone’s files do and refuse the same', async () => {
  const run = async (plugin: object) => {
    const outcomes: unknown[] = [];
    for (const [method, record] of CALLS) {
      const work = (plugin as Record<string, (given: object) => Promise<unknown>>)[method]!;
      // Any error counts as `refused`, so the two must agree on whether a call fails, not on the
      // words of the error.
      const outcome = await work(record).then(
        (value) => value ?? 'done',
        () => 'refused',
      );
      outcomes.push([method, record, outcome]);
    }
    return outcomes;
  };
  expect(await run(filesOnDisk(folder).plugin)).toEqual(await run(filesInMemory().plugin));
});

test('no path and no link leads out of the phone', async () => {
  const { plugin } = filesOnDisk(join(folder, 'phone'));
  await plugin.writeFile(text('in.txt', ''));
  await symlink(folder, join(folder, 'phone/DATA/link'));
  for (const path of ['../out.txt', 'a/../../out.txt', 'link/out.txt'])
    await expect(plugin.writeFile({ ...text(path, ''), recursive: true }), path).rejects.toThrow();
  // This directory would lead back to `DATA`, where `in.txt` exists, and must be refused
  // nonetheless.
  await expect(plugin.readFile({ path: 'in.txt', directory: 'DATA/../DATA' })).rejects.toThrow();
});
