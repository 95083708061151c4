/**
 * Renames and deletes what another program may hold for a moment: on Windows, virus scanners look into new files. The
 * functions are called as in `node:fs`, whose own retries leave out `rename` and `rmSync`.
 */
import fs from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

const PAUSES_MS = [25, 50, 75, 100, 125, 150, 175];

/** Whether the system has refused a change: another program holds the file, or it isn't allowed at all. */
export const isRefused = (error: unknown) =>
  ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');

export async function rename(from: string, to: string) {
  for (const pause of PAUSES_MS) {
    try {
      return await fs.promises.rename(from, to);
    } catch (error) {
      if (!isRefused(error)) throw error;
      await wait(pause);
    }
  }
  await fs.promises.rename(from, to);
}

export const renameSync = (from: string, to: string) => persist(() => fs.renameSync(from, to));
export const rmSync = (path: string, options?: fs.RmOptions) => persist(() => fs.rmSync(path, options));

/** Tries again, and holds up the whole server meanwhile: at most 0.7 s. */
function persist(change: () => void) {
  for (const pause of PAUSES_MS) {
    try {
      return change();
    } catch (error) {
      if (!isRefused(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
  change();
}
