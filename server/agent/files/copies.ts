/** Keeps texts where she and the user find them again: in her workspace, with a folder for each day. */
import { lstat, open, readdir, readFile, rm } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';
import { localDay } from '../../../common/text.ts';
import { makeFolder } from './make-folder.ts';
import { type Grounds, openWorkspace } from './reach.ts';
import { inFolder, realPath } from './real-paths.ts';

/** No name that users choose for copies of their own: old days in it are deleted. */
export const COPIES = '自动副本';
const KEPT_MS = 30 * 24 * 60 * 60_000;
/** Longer texts are hardly ever written by hand. */
export const MAX_COPY_BYTES = 32 * 1024 * 1024;

/**
 * Keeps what a file held for 30 days, under its own name and that of its folder. Returns the path of the copy, or null if
 * none can be made.
 */
export async function keepCopy(path: string, bytes: Buffer, grounds: Grounds): Promise<string | null> {
  if (bytes.length > MAX_COPY_BYTES) return null;
  try {
    await openWorkspace(grounds);
    const all = join(await realPath(grounds.workspace), COPIES);
    const folder = join(localDay(new Date()), basename(dirname(path)));
    const place = join(all, folder);
    // A link could have copies written, or old ones deleted, in any other folder.
    const isPlain = (path: string) => async (real: string) => {
      if (real !== path) throw new Error(`${path} leads to ${real}`);
    };
    await makeFolder(all);
    await inFolder(all, isPlain(all), async (held) => {
      await deleteOld(held);
      await makeFolder(join(held, folder));
    });
    // What is to be replaced may be a copy itself.
    const own = dirname(path) === place ? basename(path) : null;
    const name = await inFolder(place, isPlain(place), (held) => add(held, basename(path), bytes, own));
    return join(place, name);
  } catch {
    return null;
  }
}

/** Adds a file to a folder, unless the same is there under another name than `own`. Returns its name. */
async function add(folder: string, name: string, bytes: Buffer, own: string | null): Promise<string> {
  const { name: start, ext } = parse(name);
  for (let number = 1; ; number++) {
    const copy = number === 1 ? name : `${start} (${number})${ext}`;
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
