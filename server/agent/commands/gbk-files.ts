import { open, stat } from 'node:fs/promises';
import { decodeText, GBK } from '../files/encoding.ts';
import { pathsIn, wordsOf } from './named-paths.ts';

const CHINESE = /\p{Script=Han}/u;
/** Programs that look for words in files. To others, such as `mv`, a Chinese word is a name. */
const SEARCHES = /\b([efz]?grep|rg|ag|sed|awk|perl|python3?)\b/;
/** Programs and names that show that the command knows of the encoding. */
const IS_AWARE = /iconv|gbk|gb2312|gb18030|-P\b.*\\x/i;

/** How much of a file tells its encoding. */
const SAMPLE_BYTES = 65_536;
const MOST_FILES = 10;

/**
 * The files in GBK in which `sh` looks for the command's Chinese words in vain, since those are in UTF-8: `grep` then finds
 * nothing, and `sed` changes nothing, both without an error.
 */
export async function filesInGbk(command: string, folder: string, home: string): Promise<string[]> {
  if (!SEARCHES.test(command) || !CHINESE.test(command) || IS_AWARE.test(command)) return [];
  const paths = pathsIn(command, folder, home);
  const areFiles = await Promise.all(paths.map(isFile));
  if (!wordsOf(command).some((word, at) => !areFiles[at] && CHINESE.test(word))) return [];
  const files = [...new Set(paths.filter((_, at) => areFiles[at]))].slice(0, MOST_FILES);
  const areInGbk = await Promise.all(files.map(isInGbk));
  return files.filter((_, at) => areInGbk[at]);
}

const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );

async function isInGbk(path: string): Promise<boolean> {
  const handle = await open(path).catch(() => null);
  if (!handle) return false;
  try {
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(SAMPLE_BYTES) });
    return decodeText(buffer.subarray(0, bytesRead), bytesRead === SAMPLE_BYTES)?.format === GBK;
  } catch {
    return false;
  } finally {
    await handle.close();
  }
}
