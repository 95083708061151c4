import type { BigIntStats } from 'node:fs';
import { constants, lstat, open, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { AgentListReply, AgentReadReply } from '../../../common/protocol/agent.ts';
import { Refused } from '../../http.ts';
import { BROKEN, type Decoded, decodeText } from './encoding.ts';
import { makeFolder } from './make-folder.ts';
import { notText } from './formats.ts';
import { type Seen, stateOf } from './losses.ts';
import { progress } from './progress.ts';
import { checkNotLinked, checkReadable, type Grounds } from './reach.ts';
import { asSpelled, inFolder, realPath } from './real-paths.ts';

const MAX_ENTRIES = 1000;
const MAX_CHARACTERS = 50_000;
/** The bytes that are read: enough for as many characters in any encoding. */
const MAX_BYTES = 4 * MAX_CHARACTERS;

export async function listFolder(path: string, grounds: Grounds): Promise<AgentListReply> {
  if (path === grounds.workspace) await makeFolder(path);
  const real = await realPath(await asSpelled(path));
  return inFolder(
    real,
    (folder) => checkReadable(folder, grounds),
    async (folder) => {
      const found = await readdir(folder, { withFileTypes: true });
      found.sort((a, b) => (a.name < b.name ? -1 : 1));
      const entries: AgentListReply['entries'] = [];
      for (const entry of found.slice(0, MAX_ENTRIES)) {
        const link = entry.isSymbolicLink();
        const target = link ? await stat(join(folder, entry.name)).catch(() => entry) : entry;
        entries.push({ name: entry.name, type: target.isDirectory() ? 'dir' : 'file', ...(link && { link }) });
        progress.steps++;
      }
      const left = found.length - entries.length;
      if (left > 0) entries.push({ name: `（还有 ${left} 项没有列出）`, type: 'file' });
      return { ok: true, path: real, entries };
    },
  );
}

export async function readText(path: string, grounds: Grounds): Promise<AgentReadReply & { seen: Seen }> {
  const real = await realPath(await asSpelled(path));
  const { decoded, isCut, file, state } = await inFolder(
    dirname(real),
    (folder) => checkReadable(folder, grounds),
    (folder) => readStart(join(folder, basename(real)), grounds),
  );
  if (!decoded) throw await notText(real);
  const { text, broken } = decoded;
  const damage = broken > 0 ? `（有 ${broken} 处损坏，显示成了 ${BROKEN}。不要把 ${BROKEN} 写回文件。）` : '';
  if (!isCut && text.length <= MAX_CHARACTERS)
    return { ok: true, path: real, content: damage ? `${text}\n\n${damage}` : text, seen: { state, isWhole: true } };
  // The text mustn't end with half of a character that takes two.
  const shown = text.slice(0, MAX_CHARACTERS).replace(/[\uD800-\uDBFF]$/, '');
  const size = `${Math.ceil(Number(file.size) / 1024)} KB`;
  const note = `（没有读完：这里只有开头的 ${shown.length} 个字符，整个文件有 ${size}。后面的可以用命令分段看。不要拿这一部分去覆盖原文件。）${damage}`;
  return { ok: true, path: real, content: `${shown}\n\n${note}`, seen: { state, isWhole: false } };
}

interface Start {
  /** Null when the file isn't a text. */
  decoded: Decoded | null;
  /** Whether the file has more. */
  isCut: boolean;
  file: BigIntStats;
  /** Tells whether the file is still the same. */
  state: string;
}

/** Reads the beginning of a file: a large one isn't read whole. */
export async function readStart(path: string, grounds: Grounds): Promise<Start> {
  // Opening a pipe would wait for its other end, and opening a device may already set it going.
  checkIsFile(await lstat(path));
  const handle = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const file = await handle.stat({ bigint: true });
    checkIsFile(file);
    await checkNotLinked(file, grounds);
    const bytes = await buffer(handle.createReadStream({ end: MAX_BYTES, autoClose: false }));
    const isCut = bytes.length > MAX_BYTES;
    return { decoded: decodeText(bytes, isCut), isCut, file, state: stateOf(bytes, Number(file.size)) };
  } finally {
    await handle.close();
  }
}

export function checkIsFile(found: { isFile(): boolean }) {
  if (!found.isFile())
    throw new Refused(409, 'NOT_A_FILE', '这不是普通文件，不能读写。如果是文件夹，可以列出它的内容。');
}
