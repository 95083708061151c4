import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { Hono } from 'hono';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { Rescue, RescueReply } from '../../common/protocol/server.ts';
import { overwriteSync } from '../disks.ts';
import { renameSync, rmSync } from '../patience.ts';
import { isDamaged } from './check.ts';
import { copyReadable, NOTHING } from './copy.ts';

/** Where a damaged database is put until it has been rescued. */
const asideOf = (file: string) => join(dirname(file), 'damaged', basename(file));

/** The folder's name after the rescue. */
const keptAt = (folder: string) => `${folder}-${new Date().toLocaleString('sv').replace(/\D+/g, '-')}`;

/** Files that SQLite keeps next to an open database. They remain after a crash. */
const COMPANIONS = ['-journal', '-wal', '-shm'];

const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

/**
 * Sets a damaged database aside and copies what can still be read into a new one. To be called before `file` is opened.
 * When nothing can be read, it throws at every start until the user restores a backup or moves the damaged file away.
 */
export function rescueDamaged(file: string) {
  const aside = asideOf(file);
  for (const empty of [file, aside]) if (wasNeverFilled(empty, dirname(file))) rmSync(empty);
  if (existsSync(file) && isDamaged(file)) setAside(file);
  if (!existsSync(aside)) return;
  const isRescued = existsSync(file);
  // A rescue that was killed at its end has told the user of a folder already.
  const told = isRescued && readNotice(dirname(file))?.folder;
  const kept = told && !existsSync(told) ? told : keptAt(dirname(aside));
  if (!isRescued) rescue(file, aside, kept);
  renameSync(dirname(aside), kept);
}

/**
 * Whether an empty file never held data. Older versions left one when they were killed during their first start, and
 * later took it for a damaged one. If it ever held data, the server had started, and there is a log.
 */
const wasNeverFilled = (file: string, dataDir: string) =>
  existsSync(file) && sizeOf(file) + sizeOf(`${file}-wal`) === 0 && !existsSync(join(dataDir, 'logs'));

/** Moves a damaged database away. The next start rescues it. */
export function setAside(file: string) {
  const aside = asideOf(file);
  if (existsSync(aside)) renameSync(dirname(aside), keptAt(dirname(aside)));
  move(file, aside);
}

function move(file: string, aside: string) {
  mkdirSync(dirname(aside), { recursive: true });
  for (const part of ['', '-wal', '-shm']) if (existsSync(file + part)) renameSync(file + part, aside + part);
}

/** Renames a complete database to `file`, and removes an earlier one's `-wal`, which SQLite would apply to it. */
export function putInPlace(whole: string, file: string) {
  for (const part of COMPANIONS) rmSync(file + part, { force: true });
  renameSync(whole, file);
}

function rescue(file: string, aside: string, kept: string) {
  // A server that was killed while it moved the files has left some of them.
  move(file, aside);
  console.log('\n  数据文件已损坏，正在把还能读出的内容移到新文件……');
  const rescued = `${file}.rescued`;
  // A rescue that was killed may have left these files.
  for (const part of ['', ...COMPANIONS]) rmSync(rescued + part, { force: true });
  writeFileSync(rescued, '', { mode: 0o600 });
  const { rows, complete } = sizeOf(aside) === 0 ? NOTHING : copyReadable(aside, rescued);
  if (rows === 0 && !complete) {
    rmSync(rescued);
    throw new Error(
      `它已损坏，里面什么也读不出来了，原样留在：${aside}\n请把备份放回原处；想从头开始，就把损坏的文件移走。然后重新启动。`,
    );
  }
  if (rows > 0) writeNotice(dirname(file), { folder: kept, rows, complete });
  putInPlace(rescued, file);
  console.log(
    `  救回了 ${rows} 条记录，${complete ? '没有缺失' : '其余的已经读不出来'}。损坏的文件原样留在：\n  ${kept}\n`,
  );
}

/** How long a damaged file stays: someone else may get more out of it, and a page's damage may hide that rows are missing. */
const KEPT_MS = 30 * 24 * 60 * 60_000;

/** Deletes old damaged files, once the user knows of them: they also have what the user has deleted since. */
export function dropDamaged(dataDir: string) {
  if (readNotice(dataDir)) return;
  for (const name of readdirSync(dataDir)) {
    const folder = join(dataDir, name);
    if (name.startsWith('damaged-') && statSync(folder).mtimeMs < Date.now() - KEPT_MS)
      rmSync(folder, { recursive: true, force: true });
  }
}

const noticeFile = (dataDir: string) => join(dataDir, 'rescue.json');

const writeNotice = (dataDir: string, rescue: Rescue) => overwriteSync(noticeFile(dataDir), JSON.stringify(rescue));

function readNotice(dataDir: string): Rescue | null {
  try {
    return JSON.parse(readFileSync(noticeFile(dataDir), 'utf8'));
  } catch {
    return null;
  }
}

/** Tells the user of a rescue, until they have seen it. */
export function rescueRoutes(dataDir: string) {
  const routes = new Hono();
  routes.get(ROUTES.rescue, (c) => c.json({ ok: true, rescue: readNotice(dataDir) } satisfies RescueReply));
  routes.delete(ROUTES.rescue, (c) => {
    rmSync(noticeFile(dataDir), { force: true });
    return c.json({ ok: true });
  });
  return routes;
}
