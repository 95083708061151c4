/**
 * What all scripts go by. They begin on the machine's own Node, so the syntax of those that `start.mjs` imports is one that
 * old versions read, too: they can then say what to install.
 */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
export const WINDOWS = process.platform === 'win32';

export function fail(message) {
  console.error(`\n${message}\n`);
  process.exit(1);
}
