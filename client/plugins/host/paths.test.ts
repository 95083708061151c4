/*
 * Checks which addresses `resolveModAsset` gives for paths in a manifest and which paths it
 * refuses. In the table, an expected value that begins with "/" is an address, and the rest are
 * reasons that must appear in the log. The second test moves the root of all folders with
 * `findModRoot`, and the module keeps that root, so the table has to run first.
 */
import { expect, test, vi } from 'vitest';
import { findModRoot, resolveModAsset } from './paths.ts';

// "%2e%2E" and ".\t." aren't equal to "..", so the check of the parts lets them through. Only the
// comparison of parsed URLs catches them, since parsing yields `/mods/my%20dice/a.js`, outside the
// folder.
test.each([
  ['', '/mods/my%20dice/sub/'],
  ['./lib/a.js?x=2', '/mods/my%20dice/sub/lib/a.js?x=2'],
  ['lib\\a.js', '/mods/my%20dice/sub/lib/a.js'],
  ['50%25 é.js'.normalize('NFD'), '/mods/my%20dice/sub/50%25 é.js'.normalize('NFC')],
  ['/mods/my%20dice/sub/a.js', '/mods/my%20dice/sub/a.js'],
  ['https://example.com/a.js', '不能指向外部地址'],
  ['//example.com/a.js', '不能指向外部地址'],
  ['C:\\a.js', '不能指向外部地址'],
  ['/mods/other/a.js', '必须是本插件目录内的相对路径'],
  ['../a.js', '路径越界或为空'],
  ['lib/../a.js', '路径越界或为空'],
  ['lib/../../a.js', '路径越界或为空'],
  ['%2e%2E/a.js', '路径越界或为空'],
  ['.\t./a.js', '路径越界或为空'],
  ['/mods/my%20dice/sub/../a.js', '路径越界或为空'],
  ['?x=2', '路径越界或为空'],
])('"%s" in a manifest leads to %s', (path, expected) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const address = resolveModAsset({ id: 'dice', dir: 'my dice/sub' }, path, 'scripts');
  if (expected.startsWith('/')) expect(address).toBe(expected);
  else {
    expect(address).toBeNull();
    expect(log).toHaveBeenCalledWith(`[Mod:dice] scripts ${expected}，已拒绝：${path}`);
  }
});

test('in the phone app, a plug-in’s own whole address leads to its files, and no other does', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  globalThis.__nativeModBase = 'https://app.test/files/mods/';
  await findModRoot();
  const resolve = (path: string) => resolveModAsset({ id: 'dice', dir: 'dice' }, path, 'scripts');
  const own = 'https://app.test/files/mods/dice/';
  expect(resolve('lib/a.js')).toBe(`${own}lib/a.js`);
  expect(resolve(`${own}lib/a.js?x=2`)).toBe(`${own}lib/a.js?x=2`);
  for (const other of [
    'https://app.test/files/mods/dice2/a.js',
    'https://app.test/files/mods/other/a.js',
    'https://app.test.evil/files/mods/dice/a.js',
    '//app.test/files/mods/dice/a.js',
    `${own}../other/a.js`,
    `${own}%2e%2e/other/a.js`,
  ]) {
    // `dice2` fails because the base ends in a slash. The last two do begin with the base and are
    // refused for climbing out of it.
    expect(resolve(other), other).toBeNull();
  }
});
