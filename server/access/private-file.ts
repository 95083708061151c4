import { writeFileSync } from 'node:fs';
import { renameSync, rmSync } from '../patience.ts';

/** Writes a file that only its owner can read. After a crash, it holds either the old content or the new one. */
export function writePrivately(file: string, content: string | Uint8Array) {
  const draft = `${file}.new`;
  try {
    writeFileSync(draft, content, { mode: 0o600, flush: true });
    renameSync(draft, file);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}
