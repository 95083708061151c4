import { mkdir, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Refused } from '../../http.ts';

/**
 * Makes a folder, and those above it, unless it is there. Node's own way never ends where the system takes no folders,
 * as in `/proc`.
 */
export async function makeFolder(path: string) {
  if (await isFolder(path)) return;
  if (dirname(path) !== path) await makeFolder(dirname(path));
  try {
    await mkdir(path);
  } catch (error) {
    // Somebody else may have made it meanwhile.
    if (await isFolder(path)) return;
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    throw new Refused(409, 'NO_NEW_FOLDERS', `${dirname(path)} 里不能新建文件夹。请换一个位置。`);
  }
}

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
