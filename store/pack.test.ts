/*
 * Packs small plug-in folders, written afresh to temporary directories, and compares the resulting
 * stores as a whole. Comparing all files at once also covers the index with its sizes and hashes.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readPackage } from '../common/plugins/package.ts';
import { packStore } from './pack.ts';

const FILES = {
  'lamp/manifest.json': '{ "version": "1.2.0", "after": ["oil"] }',
  'lamp/index.js': '"use strict";',
  'lamp/img.d/flame.txt': '火',
};

function folderWith(files: [path: string, content: string][], written: Date): string {
  const folder = mkdtempSync(join(tmpdir(), 'ostrel-pack-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const [path, content] of files) {
    mkdirSync(join(folder, dirname(path)), { recursive: true });
    writeFileSync(join(folder, path), content);
    // Sets the file times explicitly, so that a test can show they leave no trace in a package.
    utimesSync(join(folder, path), written, written);
  }
  return folder;
}

test('a package has the same bytes on every machine, without the files that systems hide in folders', async () => {
  const files = Object.entries(FILES);
  const store = packStore(folderWith(files, new Date(2020, 1)));
  // The same files are written in reverse order, dated six years later and mixed with hidden ones,
  // at the top and inside the plug-in.
  const littered: typeof files = [...files.toReversed(), ['.DS_Store', 'x'], ['lamp/.DS_Store', 'x']];
  expect(packStore(folderWith(littered, new Date(2026, 1)))).toEqual(store);

  const [entry] = JSON.parse(store.get('index.json') as string).plugins;
  // The manifest's `after` appears in the index as `depends`.
  expect(entry).toMatchObject({ id: 'lamp', version: '1.2.0', depends: ['oil'] });
  const packed = await readPackage(store.get(entry.downloadUrl) as Uint8Array<ArrayBuffer>, 'lamp.zip');
  // Paths in a package start inside the plug-in's folder, so `lamp/` is put back to compare them.
  expect(packed.files.map(({ path }) => `lamp/${path}`).sort()).toEqual(Object.keys(FILES).sort());
});

test('what nobody could install is left out, and the author is told', async () => {
  const files = { ...FILES, 'lamp/icon.svg': '<svg/>', 'lamp/tools/build.sh': '' };
  const warnings: string[] = [];
  const store = packStore(folderWith(Object.entries(files), new Date()), (text) => warnings.push(text));
  // Refused files change neither the package nor its hash.
  expect(store).toEqual(packStore(folderWith(Object.entries(FILES), new Date())));
  expect(warnings).toEqual([expect.stringMatching(/lamp.*：icon\.svg、tools\/build\.sh$/)]);
});
