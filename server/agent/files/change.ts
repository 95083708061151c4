import { randomUUID } from 'node:crypto';
import { access, constants, lstat, open, readdir, rm, rmdir, stat, unlink } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { isNeverText } from '../../../common/file-formats.ts';
import { Refused } from '../../http.ts';
import { rename } from '../../patience.ts';
import { bytesFor } from './conventions.ts';
import { keepCopy, MAX_COPY_BYTES, openCopies } from './copies.ts';
import { notMadeOfText, notText } from './formats.ts';
import { checkComplete, stateOf } from './losses.ts';
import { makeFolder } from './make-folder.ts';
import { progress } from './progress.ts';
import { checkChangeable, checkDeletable, type Grounds } from './reach.ts';
import { checkIsFile, readStart } from './read.ts';
import { asSpelled, inFolder, realEntry, realPath } from './real-paths.ts';

/** A file or folder that is to be changed, as it was found before the user is asked. */
export interface Target {
  /** The real path. */
  path: string;
  kind: 'new' | 'file' | 'folder';
  /** Of a file to write: tells whether it is still the same. */
  state?: string;
  /** Whether a copy of its old text is kept. */
  isKept?: boolean;
}

/**
 * Finds the file to write, which has to be a text. A link is followed. Copies would take secrets out of the places that
 * tell what they are.
 */
export async function findForWriting(
  given: string,
  grounds: Grounds,
  hasSecrets: (path: string) => boolean,
): Promise<Target> {
  const path = await realPath(await asSpelled(given));
  await checkChangeable(path, grounds);
  const found = await stat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
  });
  if (found) checkIsFile(found);
  const old = found && (await readStart(path, grounds));
  if (old && !old.decoded) throw notText(path);
  // Some such files are new and empty, or hold a text under a wrong name: nothing else is lost with them.
  if (isNeverText(path)) throw await notMadeOfText(path, grounds.workspace);
  if (!old) return { path, kind: 'new' };
  const mayKeep = old.file.size <= MAX_COPY_BYTES && !hasSecrets(given) && !hasSecrets(path);
  const isKept = mayKeep && (await openCopies(grounds).catch(() => null)) !== null;
  return { path, kind: 'file', state: old.state, isKept };
}

interface Written {
  state: string;
  /** Where the old text lies now, and how many characters it has. */
  copy: string | null;
  oldLength: number;
}

/**
 * Writes a file. An old one is replaced as a whole, so that it stays on a full disk or after a crash. A new one replaces
 * nothing that has appeared there meanwhile. Without the copy that was promised, nothing is written.
 */
export async function writeText({ path, kind, isKept }: Target, text: string, grounds: Grounds): Promise<Written> {
  await makeFolder(dirname(path));
  return inFolder(
    dirname(path),
    (folder) => checkChangeable(folder, grounds),
    async (folder) => {
      const file = join(folder, basename(path));
      const draft = join(folder, `.ostrel-${randomUUID()}.tmp`);
      const made = [draft];
      try {
        let state: string;
        let copy: string | null = null;
        let oldLength = 0;
        if (kind === 'new') {
          state = await writeNew(draft, await bytesFor(file, text));
          // Renaming alone would replace whatever is there.
          await (await open(file, 'wx')).close();
          made.push(file);
        } else {
          await access(file, constants.W_OK);
          const old = await readStart(file, grounds, MAX_COPY_BYTES);
          if (!old.decoded) throw notText(path);
          checkComplete(path, text, old.decoded);
          oldLength = old.decoded.text.replaceAll('\r', '').length;
          if (isKept) copy = await keepCopy(path, old.bytes, grounds);
          state = await writeNew(draft, await bytesFor(file, text, old.decoded), old.file);
        }
        await rename(draft, file);
        return { state, copy, oldLength };
      } catch (error) {
        for (const each of made) await rm(each, { force: true });
        throw error;
      }
    },
  );
}

/** Writes a file with the permissions and the owner of the one that it will replace. Returns its state. */
async function writeNew(path: string, bytes: Buffer, old?: { mode: bigint; uid: bigint; gid: bigint }) {
  const mode = old && Number(old.mode) & 0o777;
  const handle = await open(path, 'wx', mode);
  try {
    await handle.writeFile(bytes);
    if (old) {
      // Only an administrator may give a file to someone else.
      await handle.chown(Number(old.uid), Number(old.gid)).catch(() => {});
      await handle.chmod(mode!);
    }
    await handle.sync();
    return stateOf(bytes);
  } finally {
    await handle.close();
  }
}

/**
 * Finds what is to be deleted. A link is itself meant, not what it leads to. The folders of `documents` can't be deleted
 * as a whole.
 */
export async function findForDeletion(
  given: string,
  grounds: Grounds,
  documents: readonly string[] = [],
): Promise<Target> {
  const path = await realEntry(await asSpelled(given));
  const found = await lstat(path);
  await checkDeletable(path, grounds, documents);
  return { path, kind: found.isDirectory() ? 'folder' : 'file' };
}

/** Deletes a file or folder. */
export async function remove({ path, kind }: Target, grounds: Grounds) {
  await inFolder(
    dirname(path),
    (folder) => checkChangeable(folder, grounds),
    async (folder) => {
      const entry = join(folder, basename(path));
      try {
        await (kind === 'folder' ? removeFolder(Buffer.from(entry)) : rm(entry, { maxRetries: 3 }));
      } catch (error) {
        if (kind === 'file') throw error;
        const { code } = error as NodeJS.ErrnoException;
        const message = `${path} 没有全部删掉（${code}），里面可能已经少了一部分。可以列出来看看还剩什么。`;
        throw new Refused(409, 'HALF_DELETED', message);
      }
    },
  );
}

/** The number of files that are deleted side by side. */
const BATCH = 100;

/** Deletes a folder. Names stay bytes, since old archives leave some that are no UTF-8. */
async function removeFolder(folder: Buffer) {
  const entries = await readdir(folder, { withFileTypes: true, encoding: 'buffer' });
  const pathOf = ({ name }: { name: Buffer }) => Buffer.concat([folder, Buffer.from(sep), name]);
  const files = entries.filter((entry) => !entry.isDirectory()).map(pathOf);
  for (let at = 0; at < files.length; at += BATCH) {
    await Promise.all(files.slice(at, at + BATCH).map(removeFile));
    progress.steps++;
  }
  for (const entry of entries) if (entry.isDirectory()) await removeFolder(pathOf(entry));
  await rmdir(folder);
  progress.steps++;
}

/**
 * Deletes a file. Windows refuses it at first if it is read-only or in use, and shows some folders of a cloud's drive
 * as files.
 */
const removeFile = (path: Buffer) => unlink(path).catch(() => rm(path, { recursive: true, maxRetries: 3 }));
