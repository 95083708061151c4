import { constants, lstat, open, readdir, readlink, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { realpath } from '../../disks.ts';
import { Refused } from '../../http.ts';

/** Where a path leads through all links, also when nothing is there yet. */
export async function realPath(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const entry = await realEntry(path);
  const target = await readlink(entry).catch(() => null);
  if (target === null) return entry;
  throw new Refused(409, 'DEAD_LINK', `${entry} 是一个链接，它指向的 ${target} 已经不在了。请直接写出要用的位置。`);
}

/**
 * The path as the disk spells it. Macs put a narrow blank into the names of screenshots, for which models write a plain
 * one, and `é` may be one character or two. Only what has no other meaning is found in this way.
 */
export async function asSpelled(path: string): Promise<string> {
  const isThere = await lstat(path).then(
    () => true,
    () => false,
  );
  if (isThere || dirname(path) === path) return path;
  const folder = await asSpelled(dirname(path));
  const names = await readdir(folder).catch(() => []);
  const alike = names.filter((name) => plain(name) === plain(basename(path)));
  return join(folder, alike.length === 1 ? alike[0]! : basename(path));
}

const plain = (name: string) => name.normalize().replaceAll(/\p{Zs}/gu, ' ');

/** Where a path leads through the links above it. A link at the end is itself what is meant. */
export const realEntry = async (path: string): Promise<string> =>
  dirname(path) === path ? path : join(await realPath(dirname(path)), basename(path));

/**
 * Where a folder from the settings leads, or the path itself when that can't be found out: the folder may be out of
 * reach, such as on an unplugged drive, and few steps need it.
 */
export const configuredPath = (path: string): Promise<string> => realPath(path).catch(() => path);

/** The path and those of all folders above it. */
export const upwards = (path: string): string[] =>
  dirname(path) === path ? [path] : [path, ...upwards(dirname(path))];

/**
 * What every path of a file or folder has in common, be it in other case, shortened, or over a share of this computer.
 */
export const identity = ({ dev, ino }: { dev: bigint; ino: bigint }) => `${dev}:${ino}`;

/**
 * The identity of what lies at a path; null when nothing is there. With `lstat` in place of `stat`, a link has an
 * identity of its own.
 */
export async function identityOf(path: string, look = stat): Promise<string | null> {
  const found = await look(path, { bigint: true }).catch(() => null);
  return found && identity(found);
}

/** Whether a real path is that of the folder or leads into it. */
export async function isWithin(path: string, folder: string): Promise<boolean> {
  const real = await realPath(folder);
  if (upwards(path).includes(real)) return true;
  const wanted = await identityOf(real);
  const found = await Promise.all(upwards(path).map((above) => identityOf(above)));
  return wanted !== null && found.includes(wanted);
}

/**
 * Opens a folder, checks where it really lies, and only then works in it. The work gets a path that nobody can lead
 * elsewhere meanwhile by putting a link in the place of a folder. Only Linux has such paths: on other systems, Node can
 * only go by the name.
 */
export async function inFolder<T>(
  folder: string,
  check: (folder: string) => Promise<void>,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const handle = process.platform === 'linux' ? await open(folder, constants.O_DIRECTORY) : undefined;
  const held = handle ? `/proc/self/fd/${handle.fd}` : folder;
  try {
    await check(await realpath(held));
    return await work(held);
  } finally {
    await handle?.close();
  }
}
