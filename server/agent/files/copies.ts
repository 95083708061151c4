/** Keeps texts where she and the user find them again: in her workspace, with a folder for each day. */
import { lstat, open, readdir, readFile, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { localDay } from '../../../common/text.ts';
import { makeFolder } from './make-folder.ts';
import { numbered } from './numbered.ts';
import { type Grounds, openWorkspace } from './reach.ts';
import { inFolder, realPath } from './real-paths.ts';

/** No name that users choose for copies of their own: old days in it are deleted. */
export const COPIES = '自动副本';
const KEPT_MS = 30 * 24 * 60 * 60_000;
/** Longer texts are hardly ever written by hand. */
export const MAX_COPY_BYTES = 32 * 1024 * 1024;

/** Checks where a folder lies: a link could have copies written, or old ones deleted, in any other one. */
const isPlain = (path: string) => async (real: string) => {
  if (alike(real) !== alike(path)) throw new Error(`${path} leads to ${real}`);
};
/** On some disks, a folder keeps the spelling in which it was made. */
const alike = (path: string) => path.normalize().toLowerCase();

/** Makes the folder of all copies, and returns its path. Throws where there can't be one. */
export async function openCopies(grounds: Grounds): Promise<string> {
  await openWorkspace(grounds);
  const all = join(await realPath(grounds.workspace), COPIES);
  await makeFolder(all);
  await inFolder(all, isPlain(all), async () => {});
  return all;
}

/** Keeps what a file held for 30 days, under its own name and that of its folder. Returns the path of the copy. */
export async function keepCopy(path: string, bytes: Buffer, grounds: Grounds): Promise<string> {
  const all = await openCopies(grounds);
  const folder = join(localDay(new Date()), basename(dirname(path)));
  const place = join(all, folder);
  await inFolder(all, isPlain(all), async (held) => {
    await deleteOld(held);
    await makeFolder(join(held, folder));
  });
  // What is to be replaced may be a copy itself.
  const own = dirname(path) === place ? basename(path) : null;
  return join(place, await inFolder(place, isPlain(place), (held) => add(held, basename(path), bytes, own)));
}

/** Adds a file to a folder, unless the same is there under another name than `own`. Returns its name. */
async function add(folder: string, name: string, bytes: Buffer, own: string | null): Promise<string> {
  for (let count = 0; ; count++) {
    const copy = numbered(name, count);
    const path = join(folder, copy);
    const found = await lstat(path).catch(() => null);
    if (!found) {
      await write(path, bytes);
      return copy;
    }
    if (copy !== own && found.isFile() && found.size === bytes.length && bytes.equals(await readFile(path)))
      return copy;
  }
}

/** Writes a file for the user alone: the old one may have been. */
async function write(path: string, bytes: Buffer) {
  const handle = await open(path, 'wx', 0o600);
  try {
    await handle.writeFile(bytes);
    await handle.sync();
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await handle.close();
  }
}

async function deleteOld(folder: string) {
  const oldest = localDay(new Date(Date.now() - KEPT_MS));
  const days = (await readdir(folder)).filter((name) => /^\d{4}-\d\d-\d\d$/.test(name) && name < oldest);
  // What another program holds goes with a later copy.
  for (const day of days) await rm(join(folder, day), { recursive: true }).catch(() => {});
}
