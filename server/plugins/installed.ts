import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { manifestOf, type ModManifest, parseManifest } from '../../common/plugins/manifest.ts';

/** All plug-ins in `mods/`. Two folders can hold the same one. */
export async function readInstalled(mods: string): Promise<ModManifest[]> {
  const names = (await readdir(mods)).filter((name) => !name.startsWith('.')).sort();
  const found = await Promise.all(names.map((dir) => readPlugin(mods, dir)));
  return found.filter((plugin) => plugin !== null);
}

/** The plug-in in a folder of `mods/`. Null when there is no such folder. */
export async function readPlugin(mods: string, dir: string): Promise<ModManifest | null> {
  const folder = join(mods, dir);
  // Authors also put links to their working folders here.
  const found = await stat(folder).catch(() => null);
  if (!found?.isDirectory()) return null;
  const file = join(folder, 'manifest.json');
  const [bytes, written] = await Promise.all([readFile(file).catch(() => null), stat(file).catch(() => found)]);
  return { ...manifestOf(bytes && parseManifest(bytes), dir), installedAt: written.mtimeMs };
}
