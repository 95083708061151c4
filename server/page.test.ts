/*
 * Checks what the page's routes answer, and which build is named, while the page is missing,
 * present or replaced. The tests share one folder and must run in this order: the first two begin
 * without an `index.html`, and the last leaves one there.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { buildOf, pageRoutes } from './page.ts';

const folder = mkdtempSync(join(tmpdir(), 'ostrel-page-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Sets the file's time by hand, in seconds, because `buildOf` reads the page again only when that
 * time differs. Two quick writes might otherwise look like one.
 */
function publish(build: string, time: number) {
  const file = join(folder, 'index.html');
  writeFileSync(file, `<meta charset="utf-8">\n<meta name="build" content="${build}">`);
  utimesSync(file, time, time);
}

test('who asks while the page is missing gets it as soon as it is there', async () => {
  const missing = await pageRoutes(folder).request('/');
  expect([missing.status, missing.headers.get('refresh')]).toEqual([503, '3']);
  expect(await missing.text()).toContain('npm start');
});

test('the build is that of the page that a browser would get now, also while it is being replaced', () => {
  const build = buildOf(folder);
  expect(build()).toBe('');
  publish('one', 1000);
  expect([build(), build()]).toEqual(['one', 'one']);
  publish('two', 2000);
  expect(build()).toBe('two');
  rmSync(join(folder, 'index.html'));
  expect(build()).toBe('');
  publish('three', 3000);
  expect(build()).toBe('three');
});

test('browsers keep only files whose names change with them, and her face', async () => {
  for (const name of ['assets', 'icons']) mkdirSync(join(folder, name));
  writeFileSync(join(folder, 'icons/icon-192.png'), '');
  writeFileSync(join(folder, 'assets/index-1.js'), '');
  writeFileSync(join(folder, 'sw.js'), '');
  publish('one', 1000);
  const kept = async (path: string) => (await pageRoutes(folder).request(path)).headers.get('cache-control');
  expect(await Promise.all(['/', '/index.html', '/sw.js'].map(kept))).toEqual(Array(3).fill('no-cache'));
  expect(await kept('/assets/index-1.js')).toContain('immutable');
  expect(await kept('/icons/icon-192.png')).toMatch(/max-age=[1-9]/);
  // A missing file gets no header. Otherwise a browser could keep the failure for a year, as it
  // does the files in `/assets/`.
  expect(await kept('/assets/gone.js')).toBeNull();
});
