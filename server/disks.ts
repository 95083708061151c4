/** Does what `node:fs` fails at on some disks. */
import fs from 'node:fs';
import { promisify } from 'node:util';

/** Follows links one by one, in JavaScript. `fs.promises` asks the system. */
const followLinks = promisify(fs.realpath);

/** Where a path leads through all links. Windows doesn't know that on RAM disks, and says `EISDIR` or `UNKNOWN`. */
export const realpath = (path: string): Promise<string> =>
  fs.promises.realpath(path).catch((error: NodeJS.ErrnoException) => {
    if (!['EISDIR', 'UNKNOWN'].includes(error.code ?? '')) throw error;
    return followLinks(path);
  });

/** Writes a file, perhaps over an old one. Windows refuses `writeFile` where Explorer has hidden that. */
export function overwriteSync(file: string, content: string, mode = 0o600) {
  const descriptor = fs.openSync(file, fs.constants.O_WRONLY | fs.constants.O_CREAT, mode);
  try {
    fs.ftruncateSync(descriptor);
    fs.writeFileSync(descriptor, content);
  } finally {
    fs.closeSync(descriptor);
  }
}

/** Keeps other users from a file, where the disk knows of users: exFAT and Windows' disks under Linux don't. */
export function makePrivate(file: string) {
  try {
    fs.chmodSync(file, 0o600);
  } catch {
    // Whoever can open the disk can read all that is on it.
  }
}
