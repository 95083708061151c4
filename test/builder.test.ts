/*
 * Checks that packages locked under scripts/wasm can stand in for the native ones. One test
 * compares locked versions, reading both lock files without loading the packages. The other builds
 * the page in a child process where native modules fail to load, then compares its asset names
 * with those in dist/assets, which must already be built.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { ROOT } from '../scripts/project.mjs';

/** Fails like Node on Windows where Smart App Control refuses an unsigned module. */
const REFUSAL = `process.dlopen = (module, file) => {
  const error = new Error(file + ': An Application Control policy has blocked this file.');
  throw Object.assign(error, { code: 'ERR_DLOPEN_FAILED' });
};`;

/**
 * Looks only at the top-level copy in node_modules; a package missing there throws and fails the
 * test.
 */
const versionIn = async (folder: string, name: string) =>
  JSON.parse(await readFile(join(ROOT, folder, 'package-lock.json'), 'utf8')).packages[`node_modules/${name}`].version;

test.each([
  ['rolldown', '@rolldown/binding-wasm32-wasi'],
  ['lightningcss', 'lightningcss'],
])('what replaces the native modules of %s has its version', async (native, substitute) => {
  expect(await versionIn('scripts/wasm', substitute)).toBe(await versionIn('.', native));
});

// `npm test` installs it.
test.skipIf(!existsSync(join(ROOT, 'scripts/wasm/node_modules')))(
  'where the system refuses native modules, the same page is built without them',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'ostrel-wasm-'));
    const preloads = [`data:text/javascript,${encodeURIComponent(REFUSAL)}`, './scripts/wasm/preload.mjs'];
    const vite = ['node_modules/vite/bin/vite.js', 'build', '--bypass-lock', '--logLevel', 'error', '--outDir', folder];
    // Vitest sets NODE_ENV to test, which the child would otherwise inherit.
    const env = { ...process.env, NODE_ENV: 'production' };
    // Preloads run in order, so dlopen already throws when preload.mjs loads, and both precede
    // Vite. A failing exit code rejects.
    await promisify(execFile)(process.execPath, [...preloads.map((url) => `--import=${url}`), ...vite], {
      cwd: ROOT,
      env,
    });
    // Their names bear their fingerprints.
    expect(await readdir(join(folder, 'assets'))).toEqual(await readdir(join(ROOT, 'dist/assets')));
    await rm(folder, { recursive: true });
  },
);
