import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { zip } from '../../store/zip.ts';
import { unpackBackup } from './unpack.ts';

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'ostrel-unpack-'))));
afterEach(() => rm(folder, { recursive: true }));

type Files = Record<string, string | Uint8Array>;

const FILES = {
  // Longer than what is read at once.
  'ostrel.sqlite': '对话'.repeat(100_000),
  'secrets.json': '{"apiKey":"k"}',
  'mods/demo/index.js': '1',
  'mods/demo/copy.js': '1',
  'mods/demo/empty.css': '',
  'mods/demo/backup.json': '{}',
  'skills/泡茶/表.csv': 'a,b',
  'skills/泡茶/SKILL.md': '先烧水。',
};

function listOf(files: Files) {
  const listed = Object.entries(files).map(([path, data]) => {
    return [path, { size: Buffer.byteLength(data), sha256: createHash('sha256').update(data).digest('hex') }];
  });
  return JSON.stringify({ format: 1, version: '1', files: Object.fromEntries(listed) });
}
const BACKUP: Files = { ...FILES, 'backup.json': listOf(FILES) };

/** Unpacks a file as a backup, and resolves to all that it has brought. */
async function unpack(backup: Uint8Array, stopped?: AbortSignal): Promise<Files> {
  const run = await mkdtemp(join(folder, 'run-'));
  const places = { mods: join(run, 'work/mods'), skills: join(run, 'work/skills') };
  await mkdir(join(run, 'work'));
  await writeFile(join(run, 'backup'), backup);
  await unpackBackup(join(run, 'backup'), join(run, 'work'), places, stopped);
  const entries = await readdir(run, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile() && entry.name !== 'backup');
  const read = files.map(async ({ parentPath, name }) => {
    const file = join(parentPath, name);
    return [file.slice(run.length + 'work/'.length + 1), await readFile(file, 'utf8')];
  });
  return Object.fromEntries(await Promise.all(read));
}

const renamed = (change: (path: string) => string, files = BACKUP) =>
  Object.fromEntries(Object.entries(files).map(([path, data]) => [change(path), data]));

/** The Chinese names above, in the code page that Chinese editions of Windows have. */
const GBK: Record<string, string> = { 泡茶: '\xc5\xdd\xb2\xe8', 表: '\xb1\xed' };
const inGbk = (name: string) =>
  Buffer.from(
    name.replace(/[^ -~]+/g, (text) => GBK[text]!),
    'latin1',
  );

/** A zip file in the way of programs that don't compress, write as they read, or count in 64 bits. */
function packed({ compress = true, forceZip64Format = false, isStreamed = false }) {
  const file = new ZipFile();
  for (const [path, data] of Object.entries(BACKUP)) {
    const content = Buffer.from(data);
    if (isStreamed) file.addReadStream(Readable.from([content]), path);
    else file.addBuffer(content, path, { compress, forceZip64Format });
  }
  file.end({ forceZip64Format, comment: '' });
  return buffer(file.outputStream as Readable);
}

/** Earlier backups that have much in common with the newest one. */
const OLDER = Object.fromEntries(
  [1, 2, 3].flatMap((day) =>
    Object.entries(
      renamed((path) => `backup-${day}/${path}`, { ...BACKUP, 'backup.json': listOf({ ...FILES, a: '' }) }),
    ),
  ),
);

const AROUND = 'didevurude-backup-2026-12-29-08-05-09';

test.for<[by: string, pack: () => Uint8Array | Promise<Buffer>]>([
  [
    'the Finder',
    () =>
      zip({
        [`${AROUND}/`]: '',
        [`${AROUND}/.DS_Store`]: 'Bud1',
        ...renamed((path) => `${AROUND}/${path}`),
        ...renamed((path) => `__MACOSX/${AROUND}/${path.replace(/[^/]+$/, '._$&')}`),
      }),
  ],
  ['an old Windows', () => zip({ ...renamed((path) => path.replaceAll('/', '\\')), 'Thumbs.db': 'x' }, inGbk)],
  ['a program that knows no Chinese', () => zip(renamed((path) => path.replace(/[^ -~]+/g, '??')))],
  ['a program that begins at the folder', () => zip({ './': '', './mods/': '', ...renamed((path) => `./${path}`) })],
  ['a program that names the whole way', () => zip(renamed((path) => `/C:/../../${path}`))],
  ['a program that doesn’t compress', () => packed({ compress: false })],
  ['a program that writes as it reads', () => packed({ isStreamed: true })],
  ['a program for large files', () => packed({ forceZip64Format: true })],
  ['someone who has more of them', () => zip({ ...OLDER, ...renamed((path) => `backup-4/${path}`) })],
])('a backup comes back whole after %s has packed it again', async ([, pack]) => {
  expect(await unpack(await pack())).toEqual(FILES);
});

test('what file managers change or leave out in a folder isn’t missed, and anything else is', async () => {
  const hidden = { 'skills/泡茶/.DS_Store': 'old', 'mods/demo/.git/config': 'x', 'mods/demo/Thumbs.db': 'old' };
  const list = listOf({ ...FILES, ...hidden });
  expect(await unpack(zip({ ...BACKUP, 'backup.json': list, 'skills/泡茶/.DS_Store': 'new' }))).toEqual(FILES);
  const { 'mods/demo/copy.js': _, ...rest } = BACKUP;
  await expect(unpack(zip(rest))).rejects.toThrow('已损坏或不完整');
});

test('a small file that unpacks to more than twice what it lists is refused before it has done so', async () => {
  const [list, size] = [{ 'ostrel.sqlite': 'a'.repeat(100_000) }, 100_000];
  const bomb = Object.fromEntries(Array.from({ length: 100 }, (_, index) => [`${index}`, 'b'.repeat(size)]));
  await expect(unpack(zip({ 'backup.json': listOf(list), ...bomb, ...list }))).rejects.toThrow('已损坏');
});

test('a backup whose sender has left isn’t unpacked to its end', async () => {
  const files = Object.fromEntries(Array.from({ length: 3000 }, (_, at) => [`skills/a/${at}`, `${at}`]));
  const all = { ...FILES, ...files };
  const left = new AbortController();
  const done = unpack(zip({ ...all, 'backup.json': listOf(all) }), left.signal);
  const unpacked = () => readdir(folder, { recursive: true });
  await expect.poll(unpacked, { interval: 1 }).toContainEqual(expect.stringMatching(/skills.a/));
  left.abort();
  await expect(done).rejects.toThrow();
});

test('a list of brackets without end, which fits into a small file, is refused at once', async () => {
  const backup = zip({ ...BACKUP, 'backup.json': '['.repeat(50_000_000) });
  const started = process.cpuUsage();
  await expect(unpack(backup)).rejects.toThrow('已损坏');
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(3000);
});

test.for<[what: string, file: () => Uint8Array, says: string]>([
  ['the list of an unpacked backup', () => Buffer.from(BACKUP['backup.json']!), '把整个文件夹压缩成 zip'],
  ['the database of one', () => Buffer.from('SQLite format 3\0'), '把整个文件夹压缩成 zip'],
  ['a zip with a password', () => withFlag(zip(BACKUP)), '设了密码'],
])('who chooses %s reads what to do', async ([, file, says]) => {
  await expect(unpack(file())).rejects.toThrow(says);
});

/** Says of all entries in the directory that they are encrypted. */
function withFlag(backup: Uint8Array) {
  const bytes = Buffer.from(backup);
  for (let at = bytes.indexOf('PK\x01\x02'); at >= 0; at = bytes.indexOf('PK\x01\x02', at + 1)) bytes[at + 8]! |= 1;
  return bytes;
}
