/** Reads a backup that somebody has uploaded, and believes nothing of it. */
import { createWriteStream } from 'node:fs';
import { mkdir, open, readFile, stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import * as v from 'valibot';
import { type Entry, openPromise, type ZipFile } from 'yauzl';
import { parseJson } from '../../common/json.ts';
import { folderFor, isPluginId } from '../../common/plugins/ids.ts';
import { Refused } from '../http.ts';
import { BackupContents, CONTENTS, DATABASE, FORMAT, MODS, SECRETS, Secrets, SKILLS, startChecksum } from './format.ts';

const MAX_JSON_BYTES = 256 * 1024 * 1024;

const notABackup = () => new Refused(400, 'NOT_A_BACKUP', '这不是备份文件。请选「导出备份」存下来的那个 zip');
export const damaged = () =>
  new Refused(400, 'DAMAGED_BACKUP', '备份文件已损坏或不完整，什么都没有改。请换一份，或者重新导出');

export const newerBackup = () =>
  new Refused(400, 'NEWER_BACKUP', '这份备份来自更新的版本，这个版本读不了。请先更新程序，再导入');

export interface Unpacked {
  /** The database's file; null for an older backup. */
  database: string | null;
  /** All values of an older backup. */
  values: Record<string, string>;
  /** The keys that come beside the database. */
  secrets: Secrets;
  /** The files of plug-ins and skills that can't have their names here: each system allows others. */
  unnameable: string[];
}

/** Where the files of a backup go, by the first segment of their paths. */
export type Places = Readonly<Record<typeof MODS | typeof SKILLS, string>>;

/** Unpacks the whole backup and checks all of it. Rejects with a message for the user, or with whatever damage has caused. */
export async function unpackBackup(file: string, work: string, places: Places): Promise<Unpacked> {
  if ((await startOf(file)) === '{') return readOlderBackup(file);
  // Null stands for a file that isn't a zip file, or has lost its end.
  const zip = await openPromise(file, { autoClose: false }).catch(() => null);
  if (!zip) throw (await startOf(file)) === 'P' ? damaged() : notABackup();
  return unpack(zip, work, places).finally(() => zip.close());
}

async function startOf(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(64), 0, 64, 0);
    return buffer.subarray(0, bytesRead).toString('latin1').trimStart().slice(0, 1);
  } finally {
    await handle.close();
  }
}

async function readOlderBackup(file: string): Promise<Unpacked> {
  if ((await stat(file)).size > MAX_JSON_BYTES) throw notABackup();
  const values = v.safeParse(v.record(v.string(), v.string()), parseJson(await readFile(file, 'utf8'))?.data);
  if (!values.success) throw notABackup();
  return { database: null, values: values.output, secrets: {}, unnameable: [] };
}

async function unpack(zip: ZipFile, work: string, places: Places): Promise<Unpacked> {
  const entries = new Map<string, Entry>();
  for await (const entry of zip.eachEntry()) entries.set(entry.fileName, entry);
  const { files } = await readContents(zip, entries);
  const paths = Object.keys(files);
  const isSound = (path: string) => entries.get(path)?.uncompressedSize === files[path]!.size && isExpected(path);
  if (paths.length !== entries.size - 1 || !paths.every(isSound) || isAnyInFile(paths)) throw damaged();
  await checkRoom(work, files);

  const unnameable: string[] = [];
  for (const path of paths) {
    const [place, name, ...rest] = path.split('/');
    const folder = place === MODS ? folderFor(name!) : name;
    const target = folder ? join(places[place as keyof Places], folder, ...rest) : join(work, path);
    try {
      await mkdir(dirname(target), { recursive: true });
      const found = await write(await zip.openReadStreamPromise(entries.get(path)!), target);
      if (found.size !== files[path]!.size || found.sha256 !== files[path]!.sha256) throw damaged();
    } catch (error) {
      if (!folder || !isNameRefused(error)) throw error;
      unnameable.push(path);
    }
  }
  const secrets =
    SECRETS in files ? v.safeParse(Secrets, parseJson(await readFile(join(work, SECRETS), 'utf8'))) : null;
  if (!(DATABASE in files) || secrets?.success === false) throw damaged();
  return { database: join(work, DATABASE), values: {}, secrets: secrets?.output ?? {}, unnameable };
}

/**
 * Whether a file can't have its name here. Windows says of some names that there is no such file. Where case doesn't
 * matter, another file or folder may have the name already.
 */
const isNameRefused = (error: unknown) =>
  ['ENAMETOOLONG', 'EINVAL', 'ENOENT', 'EEXIST', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');

async function readContents(zip: ZipFile, entries: ReadonlyMap<string, Entry>): Promise<BackupContents> {
  const entry = entries.get(CONTENTS);
  if (!entry) throw notABackup();
  if (entry.uncompressedSize > MAX_JSON_BYTES) throw damaged();
  const pieces: Buffer[] = await (await zip.openReadStreamPromise(entry)).toArray();
  const contents = v.safeParse(BackupContents, parseJson(Buffer.concat(pieces).toString('utf8')));
  if (!contents.success) throw damaged();
  if (contents.output.format > FORMAT) throw newerBackup();
  return contents.output;
}

/** Whether a backup may have this file. The zip's reader has already refused names that lead out of their folder. */
function isExpected(path: string): boolean {
  if (path === DATABASE || path === SECRETS) return true;
  const [place, name = '', ...rest] = path.split('/');
  // With such segments, a file could take the place of a folder.
  if (rest.length === 0 || [name, ...rest].some((segment) => segment === '' || segment === '.')) return false;
  return place === MODS ? isPluginId(name) : place === SKILLS && !/^\.|\p{Cc}/u.test(name);
}

/** Whether a file is at the same time the folder of another one. */
function isAnyInFile(paths: readonly string[]): boolean {
  // In this order, a folder's name comes right before what is in it.
  const inOrder = paths.map((path) => path.replaceAll('/', '\0')).toSorted();
  return inOrder.some((path, at) => inOrder[at + 1]?.startsWith(`${path}\0`));
}

/**
 * Checks that the disk has room. The database is written three times: beside the old one, into its log, and from there
 * into it.
 */
async function checkRoom(work: string, files: BackupContents['files']) {
  const { bavail, bsize } = await statfs(work);
  const needed = Object.values(files).reduce((sum, { size }) => sum + size, 2 * (files[DATABASE]?.size ?? 0));
  if (needed > bavail * bsize) throw Object.assign(new Error('no room'), { code: 'ENOSPC' });
}

async function write(data: Readable, file: string) {
  const sum = startChecksum(data);
  await pipeline(data, createWriteStream(file, { mode: 0o600, flags: 'wx' }));
  return sum();
}
