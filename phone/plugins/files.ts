/*
 * Does the phone's file operations on this computer's disk, below `root`. Methods that touch the
 * disk first pass their place through `locate`, which checks it and yields the real path; the
 * server's `/_files` route uses the same function. Failures of `node:fs` are not caught in the
 * methods, so their codes such as ENOENT reach the caller.
 */
import {
  appendFile,
  lstat,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  rmdir,
  stat,
  unlink,
  writeFile,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FilePlace, OstrelFilesPlugin } from '../../client/platform/phone/shell.ts';

const DIRECTORIES = ['DATA', 'DOCUMENTS', 'EXTERNAL_STORAGE', 'CACHE'];

/** The phone's files, in a folder of this computer. */
export function phoneFiles(root: string) {
  /** Where a file of the phone lies here. Throws when the path leads out of the phone, also by a link. */
  async function locate({ directory, path }: FilePlace): Promise<string> {
    const names = path.split('/').filter(Boolean);
    // Refuses `.` and `..` as whole names, while `a..b` passes, and a backslash or NUL anywhere in
    // a name.
    if (!DIRECTORIES.includes(directory) || names.some((name) => /^\.\.?$|[\\\0]/.test(name)))
      throw new Error(`Not a place on the phone: ${directory}/${path}`);
    let place = join(root, directory);
    await mkdir(place, { recursive: true });
    for (const name of names) {
      place = join(place, name);
      // Each level is checked, as a link in the middle would lead elsewhere too. A name that
      // doesn't exist yet passes, so new files can be located.
      if ((await kindOf(place))?.isSymbolicLink()) throw new Error(`A link: ${directory}/${path}`);
    }
    return place;
  }

  const plugin: Omit<OstrelFilesPlugin, 'Directory'> = {
    async readdir(folder) {
      const place = await locate(folder);
      const names = await readdir(place);
      return {
        files: await Promise.all(names.map(async (name) => ({ name, ...(await describe(join(place, name))) }))),
      };
    },
    stat: async (place) => describe(await locate(place)),
    readFile: async (file) => ({ data: await readFile(await locate(file), file.encoding ?? 'base64') }),
    async writeFile(file) {
      const place = await locate(file);
      if (file.recursive) await mkdir(dirname(place), { recursive: true });
      await writeFile(place, file.data, file.encoding ?? 'base64');
    },
    appendFile: async (file) => appendFile(await locate(file), file.data, file.encoding ?? 'base64'),
    async mkdir(folder) {
      const place = await locate(folder);
      // Only the parents may exist already: the folder itself still fails with EEXIST.
      if (folder.recursive) await mkdir(dirname(place), { recursive: true });
      await mkdir(place);
    },
    async rmdir(folder) {
      const place = await locate(folder);
      // `rm` would also take a file.
      if (folder.recursive && (await stat(place)).isDirectory()) await rm(place, { recursive: true });
      else await rmdir(place);
    },
    deleteFile: async (file) => unlink(await locate(file)),
    async rename({ directory, from, to }) {
      const target = await locate({ directory, path: to });
      // Node's `rename` would silently replace an existing file.
      if (await kindOf(target)) throw new Error(`The new name exists: ${to}`);
      await rename(await locate({ directory, path: from }), target);
    },
    getUri: async ({ directory, path }) => ({
      uri: `file:///${[directory, ...path.split('/').filter(Boolean)].map(encodeURIComponent).join('/')}`,
    }),
  };
  return { plugin, locate };
}

/**
 * `lstat` looks at a link itself, where `stat` would follow it.
 */
const kindOf = (place: string) => lstat(place).catch(() => null);

async function describe(place: string) {
  const found = await stat(place);
  return found.isDirectory() ? { type: 'directory', size: 0 } : { type: 'file', size: found.size };
}
