/**
 * Reads a backup that somebody has uploaded, and believes nothing of it. Browsers unpack what they download, and users
 * pack it again: each program adds files of its own and spells names as it likes, so a file is known by its content.
 */
import { createWriteStream } from 'node:fs';
import { type FileHandle, mkdir, open, readFile, stat, statfs, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import * as v from 'valibot';
import { type Entry, fromRandomAccessReaderPromise, validateFileName, type ZipFile } from 'yauzl';
import { parseJson } from '../../common/json.ts';
import { folderFor, isPluginId } from '../../common/plugins/ids.ts';
import { Refused } from '../http.ts';
import { ZipReader } from '../zip-reader.ts';
import { linkOrCopy, severalAtOnce } from './export.ts';
import { BackupContents, CONTENTS, DATABASE, FORMAT, MODS, SECRETS, Secrets, SKILLS, startChecksum } from './format.ts';

const MAX_JSON_BYTES = 256 * 1024 * 1024;

const notABackup = () =>
  new Refused(
    400,
    'NOT_A_BACKUP',
    '这不是备份文件。请选「导出备份」存下来的那个 zip；如果它已经被解压成文件夹，就把整个文件夹压缩成 zip，再选它',
  );
export const damaged = () =>
  new Refused(400, 'DAMAGED_BACKUP', '备份文件已损坏或不完整，什么都没有改。请换一份，或者重新导出');

const oddZip = () =>
  new Refused(400, 'ODD_ZIP', '这个 zip 设了密码，或者压缩方式太少见，读不了。请解压后重新压缩成普通的 zip，再选它');

export const newerBackup = () =>
  new Refused(400, 'NEWER_BACKUP', '这份备份来自更新的版本，这个版本读不了。请先更新程序，再导入');

export interface Unpacked {
  /** The database's file; null for an older backup. */
  database: string | null;
  /** All values of an older backup. */
  values: Record<string, string>;
  /** The keys that come beside the database. */
  secrets: Secrets;
  /** The files of plug-ins and skills that are missing, or can't have their names here: each system allows others. */
  leftOut: string[];
  /** The SHA-256 of each unpacked file, by where it lies: reading them all again would take minutes. */
  checksums: ReadonlyMap<string, string>;
}

/** Where the files of a backup go, by the first segment of their paths. */
export type Places = Readonly<Record<typeof MODS | typeof SKILLS, string>>;

/**
 * Unpacks a backup and checks all of it, or without `places` only what isn't in plug-ins and skills. Rejects with a message
 * for the user, or with whatever damage has caused.
 */
export async function unpackBackup(
  file: string,
  work: string,
  places?: Places,
  stopped?: AbortSignal,
): Promise<Unpacked> {
  const handle = await open(file);
  try {
    const start = await startOf(handle);
    if (start === '{') return await readOlderBackup(file);
    const { size } = await handle.stat();
    // Null stands for a file that isn't a zip file, or has lost its end.
    const zip = await fromRandomAccessReaderPromise(new ZipReader(handle, stopped), size, {
      autoClose: false,
      decodeStrings: false,
    }).catch(() => null);
    if (!zip) throw start === 'P' ? damaged() : notABackup();
    return await unpack(zip, work, places);
  } finally {
    await handle.close();
  }
}

async function startOf(file: FileHandle): Promise<string> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(64), 0, 64, 0);
  return buffer.subarray(0, bytesRead).toString('latin1').trimStart().slice(0, 1);
}

async function readOlderBackup(file: string): Promise<Unpacked> {
  if ((await stat(file)).size > MAX_JSON_BYTES) throw notABackup();
  const values = v.safeParse(v.record(v.string(), v.string()), shallowJson(await readFile(file, 'utf8'))?.data);
  if (!values.success) throw notABackup();
  return { database: null, values: values.output, secrets: {}, leftOut: [], checksums: new Map() };
}

async function unpack(zip: ZipFile, work: string, places?: Places): Promise<Unpacked> {
  const all: Entry[] = [];
  for await (const entry of zip.eachEntry()) all.push(entry);
  const entries = all.filter((entry) => entry.canDecodeFileData());
  const lacking = (refusal: () => Refused) => (entries.length < all.length ? oddZip() : refusal());
  const list = findList(entries);
  if (!list) throw lacking(notABackup);
  const { files: listed } = await readContents(zip, list);
  const paths = Object.keys(listed);
  if (!(DATABASE in listed) || !paths.every(isExpected) || isAnyInFile(paths)) throw damaged();
  const files = places
    ? listed
    : Object.fromEntries([DATABASE, SECRETS].flatMap((path) => (path in listed ? [[path, listed[path]!]] : [])));
  await checkRoom(work, files);

  const beside = entries.filter((entry) => isBeside(list, entry));
  const { unnameable, missing, checksums } = await unpackListed(zip, beside, files, work, places);
  if (!missing.every(isDispensable)) throw lacking(damaged);
  const secrets =
    SECRETS in files ? v.safeParse(Secrets, shallowJson(await readFile(join(work, SECRETS), 'utf8'))) : null;
  if (secrets?.success === false) throw damaged();
  return {
    database: join(work, DATABASE),
    values: {},
    secrets: secrets?.output ?? {},
    leftOut: [...unnameable, ...missing],
    checksums,
  };
}

/** Unpacks the listed files, whatever their names in the zip are. Resolves also to the paths of those that aren't in place. */
async function unpackListed(zip: ZipFile, entries: readonly Entry[], files: Files, work: string, places?: Places) {
  const unnameable: string[] = [];
  const checksums = new Map<string, string>();
  const wanted = Map.groupBy(Object.keys(files), (path) => contentOf(files[path]!));
  const sizes = new Set(Object.values(files).map(({ size }) => size));
  // A few bytes in a zip can stand for petabytes, so what isn't listed may take as much again, and no more.
  let left = 2 * sizeOf(files);
  await severalAtOnce(entries.entries(), async ([index, entry]) => {
    if (!sizes.has(entry.uncompressedSize)) return;
    left -= entry.uncompressedSize;
    if (left < 0) throw damaged();
    const unpacked = join(work, String(index));
    const content = await write(await zip.openReadStreamPromise(entry), unpacked);
    const path = wanted.get(contentOf(content))?.pop();
    const placed = path && (await place(unpacked, path, work, places));
    if (placed) checksums.set(placed, content.sha256);
    else if (path) unnameable.push(path);
    // The whole folder goes at the end.
    await unlink(unpacked).catch(() => {});
  });
  return { unnameable, missing: [...wanted.values()].flat(), checksums };
}

/** The list of a backup's files. A plug-in in it may have a file of that name, too, but deeper. */
function findList(entries: readonly Entry[]): Entry | undefined {
  const lists = entries.filter(({ fileNameRaw }) => fileNameRaw.toString('latin1').split(/[\\/]/).at(-1) === CONTENTS);
  // Of several backups in one zip, the newest has the last name.
  return lists.toSorted(
    ({ fileNameRaw: one }, { fileNameRaw: other }) => one.length - other.length || other.compare(one),
  )[0];
}

/** Whether an entry is a file in the same folder as the list, at any depth. */
function isBeside(list: Entry, entry: Entry): boolean {
  const [own, other] = [list, entry].map(({ fileNameRaw }) => fileNameRaw.toString('latin1'));
  return other!.startsWith(own!.slice(0, -CONTENTS.length)) && !other!.endsWith('/');
}

type Files = BackupContents['files'];

const contentOf = ({ size, sha256 }: Files[string]) => `${size} ${sha256}`;
const sizeOf = (files: Files) => Object.values(files).reduce((sum, { size }) => sum + size, 0);

/**
 * Whether a backup is whole without this file. File managers write anew how they show a folder, and leave out hidden
 * files.
 */
const isDispensable = (path: string) => /\/(\.|(thumbs\.db|desktop\.ini)$)/i.test(path);

/** Puts an unpacked file where it belongs. Resolves to its new path; null when it can't have its name here. */
async function place(unpacked: string, path: string, work: string, places?: Places): Promise<string | null> {
  const [kind, name, ...rest] = path.split('/');
  const folder = kind === MODS ? folderFor(name!) : name;
  const target = folder ? join(places![kind as keyof Places], folder, ...rest) : join(work, path);
  try {
    await mkdir(dirname(target), { recursive: true });
    await linkOrCopy(unpacked, target);
    return target;
  } catch (error) {
    if (!folder || !isNameRefused(error)) throw error;
    return null;
  }
}

/**
 * Whether a file can't have its name here. Windows says of some names that there is no such file. Where case doesn't
 * matter, another file or folder may have the name already.
 */
const isNameRefused = (error: unknown) =>
  ['ENAMETOOLONG', 'EINVAL', 'ENOENT', 'EEXIST', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');

async function readContents(zip: ZipFile, entry: Entry): Promise<BackupContents> {
  if (entry.uncompressedSize > MAX_JSON_BYTES) throw damaged();
  const pieces: Buffer[] = await (await zip.openReadStreamPromise(entry)).toArray();
  const contents = v.safeParse(BackupContents, shallowJson(Buffer.concat(pieces).toString('utf8')));
  if (!contents.success) throw damaged();
  if (contents.output.format > FORMAT) throw newerBackup();
  return contents.output;
}

/**
 * Reads JSON that holds no deeply nested records. For brackets without end, of which a small zip can hold any number, Node
 * takes minutes and all memory. SQLite refuses them.
 */
function shallowJson(text: string) {
  const sqlite = new DatabaseSync(':memory:');
  try {
    return sqlite.prepare('SELECT json_valid(?) AS isValid').get(text)!.isValid ? parseJson(text) : null;
  } finally {
    sqlite.close();
  }
}

/** Whether a backup may have this file. */
function isExpected(path: string): boolean {
  if (path === DATABASE || path === SECRETS) return true;
  // It mustn't lead out of its folder.
  if (validateFileName(path) !== null) return false;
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
const checkRoom = (work: string, files: Files) => requireRoom(work, sizeOf(files) + 2 * files[DATABASE]!.size);

/** Rejects as the system does once a disk is full. */
export async function requireRoom(folder: string, bytes: number) {
  const { bavail, bsize } = await statfs(folder);
  if (bytes > bavail * bsize) throw Object.assign(new Error('no room'), { code: 'ENOSPC' });
}

async function write(data: Readable, file: string) {
  const sum = startChecksum(data);
  await pipeline(data, createWriteStream(file, { mode: 0o600, flags: 'wx' }));
  return sum();
}
