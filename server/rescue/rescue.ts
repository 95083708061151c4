import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Hono } from 'hono';
import { type Rescue, RESCUE_ROUTE, type RescueReply } from '../../common/rescue.ts';
import { isDamage } from '../sqlite-errors.ts';
import { copyReadable, NOTHING } from './copy.ts';

/** Where a damaged database waits to be rescued, in a folder of its own. */
const asideOf = (file: string) => join(dirname(file), 'damaged', basename(file));

/** Where that folder stays afterwards. */
const keptAt = (folder: string) => `${folder}-${new Date().toLocaleString('sv').replace(/\D+/g, '-')}`;

/** What SQLite keeps beside a database while it is in use, or after a crash. */
const BESIDE = ['-journal', '-wal', '-shm'];

const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

/**
 * To be called before `file` is opened. A damaged database is kept as it is, and what can still be
 * read moves into a new one. When that is nothing, the start fails until the person has decided.
 */
export function rescueDamaged(file: string) {
  const aside = asideOf(file);
  for (const empty of [file, aside]) if (wasNeverFilled(empty, dirname(file))) rmSync(empty);
  if (existsSync(file) && isDamaged(file)) setAside(file);
  if (!existsSync(aside)) return;
  const kept = keptAt(dirname(aside));
  if (!existsSync(file)) rescue(file, aside, kept);
  renameSync(dirname(aside), kept);
}

/**
 * Older versions left an empty file when their first start was cut off, and then took it for damaged.
 * Where there was something in it, there is a log as well.
 */
const wasNeverFilled = (file: string, dataDir: string) =>
  existsSync(file) && sizeOf(file) + sizeOf(`${file}-wal`) === 0 && !existsSync(join(dataDir, 'logs'));

/** Reads the whole file, a fifth of a second for 200 MB: damage that is found later has been written to and backed up meanwhile. */
function isDamaged(file: string): boolean {
  // SQLite would take it for a new one.
  if (sizeOf(file) === 0) return true;
  // Open for writing, it would be changed when it is closed.
  const database = new DatabaseSync(file, { readOnly: true });
  try {
    return database.prepare('PRAGMA quick_check(1)').get()?.quick_check !== 'ok';
  } catch (error) {
    return isDamage(error);
  } finally {
    database.close();
  }
}

/** Takes a damaged database out of use. The next start rescues it. */
export function setAside(file: string) {
  const aside = asideOf(file);
  if (existsSync(aside)) renameSync(dirname(aside), keptAt(dirname(aside)));
  move(file, aside);
}

function move(file: string, aside: string) {
  mkdirSync(dirname(aside), { recursive: true });
  for (const part of ['', '-wal', '-shm']) if (existsSync(file + part)) renameSync(file + part, aside + part);
}

/** Gives a database its name, once it is whole. What an earlier one has left there would be taken for its own. */
export function putInPlace(whole: string, file: string) {
  for (const part of BESIDE) rmSync(file + part, { force: true });
  renameSync(whole, file);
}

function rescue(file: string, aside: string, kept: string) {
  // What a move that was cut off has left behind.
  move(file, aside);
  console.log('\n  数据文件已损坏，正在把还能读出的内容移到新文件……');
  const rescued = `${file}.rescued`;
  // What an earlier one that was cut off has left behind may be damaged as well.
  for (const part of ['', ...BESIDE]) rmSync(rescued + part, { force: true });
  writeFileSync(rescued, '', { mode: 0o600 });
  const { rows, complete } = sizeOf(aside) === 0 ? NOTHING : copyReadable(aside, rescued);
  if (rows === 0 && !complete) {
    rmSync(rescued);
    throw new Error(
      `它已损坏，里面什么也读不出来了，原样留在：${aside}\n请把备份放回原处；想从头开始，就把损坏的文件移走。然后重新启动。`,
    );
  }
  if (rows > 0) writeNote(dirname(file), { folder: kept, rows, complete });
  putInPlace(rescued, file);
  console.log(
    `  救回了 ${rows} 条记录，${complete ? '没有缺失' : '其余的已经读不出来'}。损坏的文件原样留在：\n  ${kept}\n`,
  );
}

const noteIn = (dataDir: string) => join(dataDir, 'rescue.json');

const writeNote = (dataDir: string, rescue: Rescue) => writeFileSync(noteIn(dataDir), JSON.stringify(rescue));

function readNote(dataDir: string): Rescue | null {
  try {
    return JSON.parse(readFileSync(noteIn(dataDir), 'utf8'));
  } catch {
    return null;
  }
}

/** Keeps what happened to the data until the person has read it. */
export function rescueRoutes(dataDir: string) {
  const routes = new Hono();
  routes.get(RESCUE_ROUTE, (c) => c.json({ ok: true, rescue: readNote(dataDir) } satisfies RescueReply));
  routes.delete(RESCUE_ROUTE, (c) => {
    rmSync(noteIn(dataDir), { force: true });
    return c.json({ ok: true });
  });
  return routes;
}
