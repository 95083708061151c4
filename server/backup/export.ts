import { hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { access, constants, copyFile, link, mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { backup, type DatabaseSync } from 'node:sqlite';
import { finished, pipeline, Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { crc32, createDeflateRaw, deflateRaw } from 'node:zlib';
import { backupName } from '../../common/backup.ts';
import { Refused } from '../http.ts';
import { findWithin } from '../plugins/files.ts';
import { runInThread } from '../sql-thread.ts';
import { isFull, isLocked } from '../sqlite-errors.ts';
import { VERSION } from '../version.ts';
import type { BackedUp } from './backed-up.ts';
import {
  type BackupContents,
  CONTENTS,
  DATABASE,
  FORMAT,
  MODS,
  SECRETS,
  type Secrets,
  SKILLS,
  startChecksum,
} from './format.ts';
import { type ZippedFile, zipOf } from './zip.ts';

export interface Backup {
  name: string;
  content: Readable;
}

/** The beginning of the names of folders in the data directory that hold a backup while it is sent. */
export const EXPORTED = '.export-';

/** This level of compression takes half the time of the usual one, for a file that is a few hundredths larger. */
const COMPRESSION = { level: 3 };

/**
 * Makes a backup of this moment, with `secrets` in it, which are never written to the disk. Rejects with a message for
 * the user when something can't be read.
 */
export async function exportBackup(from: BackedUp, secrets: Secrets): Promise<Backup> {
  const work = await mkdtemp(join(from.dataDir, EXPORTED)).catch(refuseWithoutRoom);
  const clear = () => void rm(work, { recursive: true, force: true }).catch(() => {});
  try {
    const content = pack(await takeSnapshot(from, work), secrets);
    finished(content, clear);
    return { name: backupName(), content };
  } catch (error) {
    clear();
    return refuseWithoutRoom(error);
  }
}

function refuseWithoutRoom(error: unknown): never {
  if (!isFull(error)) throw error;
  throw new Refused(507, 'DISK_FULL', '磁盘空间不足：导出时要临时放一份数据的副本。腾出一些空间后再导出');
}

/** Files by their paths in the backup. */
type Snapshot = Map<string, string>;

/** Keeps all files as they are now, whatever is replaced or deleted from now on. */
async function takeSnapshot({ database, mods, skills }: BackedUp, work: string): Promise<Snapshot> {
  const files: Snapshot = new Map([[DATABASE, join(work, DATABASE)]]);

  async function keep(name: string, folder: string) {
    try {
      await severalAtOnce((await filesIn(folder)).values(), async ([path, file]) => {
        const kept = join(work, String(files.size));
        files.set(`${name}/${path}`, kept);
        await access(file, constants.R_OK);
        await linkOrCopy(file, kept);
      });
    } catch (error) {
      if (isFull(error)) throw error;
      const { code, message } = error as NodeJS.ErrnoException;
      throw new Refused(500, 'UNREADABLE', `${name} 里有文件读不出来（${code ?? message}）。处理好它，再导出一次`);
    }
  }

  await copyDatabase(database, join(work, DATABASE));
  const { plugins } = await mods.list();
  await mods.whileSettled(async () => {
    for (const { id, dir } of plugins) await keep(`${MODS}/${id}`, join(mods.folder, dir));
  });
  for (const { id } of await skills.local()) await keep(`${SKILLS}/${id}`, join(skills.folder, id));
  return files;
}

/** Gives a file a second name, which must be free. A link takes no time, where the file system can make one. */
export const linkOrCopy = (file: string, name: string) =>
  link(file, name).catch(() => copyFile(file, name, constants.COPYFILE_EXCL));

/** The number of files on which the server works at the same time. With one, it would mostly wait for the disk. */
const AT_ONCE = 16;

/** Does something with each item. After a failure, it rejects once nothing is under way any more. */
export async function severalAtOnce<T>(items: ArrayIterator<T>, work: (item: T) => Promise<void>) {
  let hasFailed = false;
  async function goOn() {
    for (const item of items) {
      if (hasFailed) return;
      await work(item).catch((error) => {
        hasFailed = true;
        throw error;
      });
    }
  }
  const done = Array.from({ length: AT_ONCE }, goOn);
  await Promise.allSettled(done);
  await Promise.all(done);
}

/** The number of pages of 4 KB that are copied at once. In between, the server answers. */
const PAGES = 250;

const TRIES = 100;

/** Copies the database as it is when the copy is complete. */
async function copyPages(database: DatabaseSync, copy: string) {
  for (let tries = 1; ; tries++) {
    try {
      return await backup(database, copy, { rate: PAGES });
    } catch (error) {
      // A copy can't begin in the moment of a save.
      if (!isLocked(error) || tries === TRIES) throw error;
      await wait(10);
    }
  }
}

async function copyDatabase(database: DatabaseSync, file: string) {
  const copy = `${file}.copy`;
  await copyPages(database, copy);
  // `VACUUM` leaves out what has been deleted, of which the database's own file may still hold the texts.
  await runInThread(copy, 'VACUUM INTO ?', file);
  await rm(copy);
}

/** All files in a folder, by their paths with slashes. Links count as long as they stay in the folder. */
export async function filesIn(folder: string): Promise<[path: string, file: string][]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const found = entries.map(async (entry): Promise<[string, string][]> => {
    const path = relative(folder, join(entry.parentPath, entry.name));
    const linked = entry.isSymbolicLink() ? await findWithin(folder, path) : null;
    if (!entry.isFile() && !linked?.stats.isFile()) return [];
    return [[path.replaceAll('\\', '/'), linked?.path ?? join(folder, path)]];
  });
  return (await Promise.all(found)).flat();
}

/** Files up to this size are read and compressed as a whole, some of them ahead. */
const SMALL_BYTES = 1024 * 1024;

function pack(files: Snapshot, secrets: Secrets): Readable {
  const contents: BackupContents = { format: FORMAT, version: VERSION, files: {} };

  async function packWhole(path: string, content: Buffer): Promise<ZippedFile> {
    const packed = [await compress(content, COMPRESSION)];
    const [size, crc] = [content.length, crc32(content)];
    contents.files[path] = { size, sha256: hash('sha256', content) };
    return { path, packed, sums: () => ({ size, crc }) };
  }

  function packInPieces(path: string, file: string): ZippedFile {
    let crc = 0;
    async function* packed() {
      const reading = createReadStream(file);
      const sum = startChecksum(reading);
      reading.on('data', (piece) => (crc = crc32(piece, crc)));
      yield* pipeline(reading, createDeflateRaw(COMPRESSION), () => {});
      contents.files[path] = sum();
    }
    return { path, packed: packed(), sums: () => ({ size: contents.files[path]!.size, crc }) };
  }

  async function* all() {
    yield* ahead(files, async ([path, file]) =>
      (await stat(file)).size > SMALL_BYTES ? packInPieces(path, file) : packWhole(path, await readFile(file)),
    );
    if (Object.keys(secrets).length > 0) yield packWhole(SECRETS, jsonOf(secrets));
    // The list comes last, since it tells of all other files.
    yield packWhole(CONTENTS, jsonOf(contents));
  }

  return Readable.from(zipOf(all()), { objectMode: false });
}

const compress = promisify(deflateRaw);
const jsonOf = (value: object) => Buffer.from(JSON.stringify(value));

/** Prepares each item, some of them before they are asked for: one at a time, most of the time would go into waiting. */
async function* ahead<T, Result>(items: Iterable<T>, prepare: (item: T) => Promise<Result>) {
  const prepared: Promise<Result>[] = [];
  for (const item of items) {
    const next = prepare(item);
    // An error counts when it is this item's turn.
    next.catch(() => {});
    prepared.push(next);
    if (prepared.length >= AT_ONCE) yield prepared.shift()!;
  }
  yield* prepared;
}
