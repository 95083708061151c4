/**
 * What all scripts go by. They begin on the machine's own Node, so the syntax of those that `start.mjs` imports is one that
 * old versions read, too: they can then say what to install.
 */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
export const WINDOWS = process.platform === 'win32';

/** What the user can do where their Node or its npm is too old. */
export const GET_NODE =
  '请到 https://nodejs.org 下载标着 LTS 的版本，装好后关掉这个窗口，重新打开终端，再运行一次 npm start';

export function fail(message) {
  console.error(`\n${message}\n`);
  process.exit(1);
}
