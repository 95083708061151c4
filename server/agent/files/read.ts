import type { BigIntStats } from 'node:fs';
import { constants, type FileHandle, lstat, open, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { AgentListReply, AgentReadReply } from '../../../common/protocol/agent.ts';
import { Refused } from '../../http.ts';
import { keepCopy } from './copies.ts';
import { readDocument } from './documents/index.ts';
import { BROKEN, type Decoded, decodeText } from './encoding.ts';
import { aboutDocument, unreadable } from './formats.ts';
import { makeFolder } from './make-folder.ts';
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

/** Reads the text of a file, also of a document. `hasSecrets` tells whether the user may have to agree to that first. */
export async function readText(
  path: string,
  grounds: Grounds,
  hasSecrets: (path: string) => boolean,
): Promise<AgentReadReply & { seen: Seen; isSecret: boolean }> {
  const real = await realPath(await asSpelled(path));
  const isSecret = hasSecrets(path) || hasSecrets(real);
  const { decoded, document, isCut, file, state } = await inFolder(
    dirname(real),
    (folder) => checkReadable(folder, grounds),
    (folder) =>
      inFile(join(folder, basename(real)), grounds, async (handle, found) => {
        const start = await startOf(handle, found, MAX_BYTES);
        return { ...start, document: start.decoded ? null : await readDocument(handle) };
      }),
  );
  const text = decoded?.text ?? document;
  if (text === null) throw await unreadable(real);
  const isWhole = text.length <= MAX_CHARACTERS && (document !== null || !isCut);
  // The text mustn't end with half of a character that takes two.
  const shown = isWhole ? text : text.slice(0, MAX_CHARACTERS).replace(/[\uD800-\uDBFF]$/, '');
  const rest = () =>
    document === null
      ? `整个文件有 ${Math.ceil(Number(file.size) / 1024)} KB。后面的可以用命令分段看。不要拿这一部分去覆盖原文件。`
      : // The user may not have agreed yet to let her read a secret.
        restOfDocument(real, text, isSecret ? null : grounds);
  const notes = [
    !isWhole && `（没有读完：这里只有开头的 ${shown.length} 个字符，${await rest()}）`,
    document !== null && aboutDocument(real),
    decoded?.broken && `（有 ${decoded.broken} 处损坏，显示成了 ${BROKEN}。不要把 ${BROKEN} 写回文件。）`,
  ]
    .filter(Boolean)
    .join('');
  return {
    ok: true,
    path: real,
    content: shown,
    ...(notes && { advice: notes }),
    // Not all disks note the change itself.
    unchangedForMs: Date.now() - Math.max(Number(file.ctimeMs), Number(file.mtimeMs)),
    seen: { state, isWhole },
    isSecret,
  };
}

/** Where she finds the rest of a document: no command reads that. Without `grounds`, no copy of the text is kept. */
async function restOfDocument(path: string, text: string, grounds: Grounds | null): Promise<string> {
  const copy = grounds && (await keepCopy(`${path}-全文.txt`, Buffer.from(text), grounds).catch(() => null));
  return copy ? `读出来的 ${text.length} 个字符都在 ${copy}，可以用命令分段看。` : '后面的读不了。';
}

interface Start {
  bytes: Buffer;
  /** Null when the file isn't a text. */
  decoded: Decoded | null;
  /** Whether the file has more. */
  isCut: boolean;
  file: BigIntStats;
  /** Tells whether the file is still the same. */
  state: string;
}

/** Reads the beginning of a file: a large one isn't read whole. */
export const readStart = (path: string, grounds: Grounds, maxBytes = MAX_BYTES): Promise<Start> =>
  inFile(path, grounds, (handle, file) => startOf(handle, file, maxBytes));

async function startOf(handle: FileHandle, file: BigIntStats, maxBytes: number): Promise<Start> {
  const bytes = await buffer(handle.createReadStream({ end: maxBytes, autoClose: false }));
  const isCut = bytes.length > maxBytes;
  return { bytes, decoded: decodeText(bytes, isCut), isCut, file, state: stateOf(bytes, Number(file.size)) };
}

/** Opens a file, checks it, and only then reads it. */
async function inFile<T>(
  path: string,
  grounds: Grounds,
  read: (handle: FileHandle, file: BigIntStats) => Promise<T>,
): Promise<T> {
  // Opening a pipe would wait for its other end, and opening a device may already set it going.
  checkIsFile(await lstat(path));
  const handle = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const file = await handle.stat({ bigint: true });
    checkIsFile(file);
    await checkNotLinked(file, grounds);
    return await read(handle, file);
  } finally {
    await handle.close();
  }
}

export function checkIsFile(found: { isFile(): boolean }) {
  if (!found.isFile())
    throw new Refused(409, 'NOT_A_FILE', '这不是普通文件，不能读写。如果是文件夹，可以列出它的内容。');
}
