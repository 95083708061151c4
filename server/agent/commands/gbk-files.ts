import { stat } from 'node:fs/promises';
import { GBK } from '../files/encoding.ts';
import type { Grounds } from '../files/reach.ts';
import { readStart } from '../files/read.ts';
import { realPath } from '../files/real-paths.ts';
import { pathsIn, wordsOf } from './named-paths.ts';

const CHINESE = /\p{Script=Han}/u;
/** Programs that look for words in files. To others, such as `mv`, a Chinese word is a name. */
const SEARCHES = /\b([efz]?grep|rg|ag|sed|awk|perl|python3?)\b/;
/** Programs and names that show that the command knows of the encoding. */
const IS_AWARE = /iconv|gbk|gb2312|gb18030|-P\b.*\\x/i;

const MOST_FILES = 10;

/**
 * The files in GBK in which `sh` looks for the command's Chinese words in vain, since those are in UTF-8: `grep` then finds
 * nothing, and `sed` changes nothing, both without an error.
 */
export async function filesInGbk(command: string, grounds: Grounds): Promise<string[]> {
  if (!SEARCHES.test(command) || !CHINESE.test(command) || IS_AWARE.test(command)) return [];
  const paths = pathsIn(command, grounds);
  const areFiles = await Promise.all(paths.map(isFile));
  if (!wordsOf(command).some((word, at) => !areFiles[at] && CHINESE.test(word))) return [];
  const files = [...new Set(paths.filter((_, at) => areFiles[at]))].slice(0, MOST_FILES);
  const starts = await Promise.all(files.map((file) => startOf(file, grounds)));
  return files.filter((_, at) => starts[at]?.decoded?.format === GBK);
}

const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );

const startOf = async (path: string, grounds: Grounds) =>
  realPath(path)
    .then((real) => readStart(real, grounds))
    .catch(() => null);
