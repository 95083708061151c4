import { existsSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { inThread } from './backup/sql-thread.ts';
import { fileIn, type LastingDatabase, replaceDatabase } from './database.ts';
import type { Log } from './log/log.ts';
import { dropDamaged } from './rescue/rescue.ts';

/** How long nothing must have been written before the database is copied. */
const QUIET_MS = 5000;

const CHECK_MS = 1000;

/** A copy that takes longer than a second is followed by a rest of so many times its duration, since it wears the disk. */
const REST = 20;

/** The part of the file that may be free without any deletion. SQLite uses it for what comes next. */
const MOST_FREE = 0.25;

interface Parts {
  dataDir: string;
  database: LastingDatabase;
  log: Log;
  /** Whether the database must stay open, since somebody else copies it. */
  isCopied(): boolean;
  quietMs?: number;
  rest?: number;
}

/**
 * Removes what the user has deleted from the database's file, and gives its room back: SQLite itself keeps both. In quiet
 * moments a thread copies what is left, and the copy takes the file's place. Returns the function that ends this.
 */
export function keepCompact({ dataDir, database, log, isCopied, quietMs = QUIET_MS, rest = REST }: Parts) {
  const copy = `${fileIn(dataDir)}.compact`;
  /** Says that the database has nothing deleted. A file of an older version may have. */
  const mark = join(dataDir, 'ostrel.compact');
  const changes = database.prepare('SELECT total_changes() AS changes');
  const room = database.prepare(
    'SELECT page_count, freelist_count, page_size FROM pragma_page_count, pragma_freelist_count, pragma_page_size',
  );
  let isDue = !existsSync(mark);
  let hasDeleted = false;
  let [known, quietSince, restUntil] = [0, Date.now(), 0];
  let isRunning = false;
  let isOver = false;

  const roomOf = () => room.get() as { page_count: number; freelist_count: number; page_size: number };
  const hasMuchFree = () => roomOf().freelist_count > MOST_FREE * roomOf().page_count;

  function noteDeletion() {
    hasDeleted = true;
    if (isDue) return null;
    // The mark goes before the deletion is written, so that no end of the server leaves a wrong one.
    rmSync(mark, { force: true });
    isDue = true;
    return null;
  }

  /** Notes what is deleted, whoever does it. */
  function watchDeletions() {
    database.function('note_deletion', noteDeletion);
    database.exec(`
      CREATE TEMP TRIGGER part_deleted AFTER UPDATE OF value ON main.store_parts WHEN new.value IS NULL
      BEGIN SELECT note_deletion(); END;
      CREATE TEMP TRIGGER memory_deleted AFTER DELETE ON main.memory_entries
      BEGIN SELECT note_deletion(); END`);
  }

  /** Whether something was written since the last call. */
  function isWritten(): boolean {
    const latest = Number(changes.get()!.changes);
    const isSame = latest === known;
    known = latest;
    return !isSame;
  }

  function check() {
    if (isRunning) return;
    const now = Date.now();
    if (isWritten()) quietSince = now;
    if (now < Math.max(quietSince + quietMs, restUntil) || !(isDue || hasMuchFree())) return;
    isRunning = true;
    void compact()
      .catch((error: Error) => isOver || log.warn('Store', `数据文件没有整理成，稍后再试：${error.message}`))
      .finally(() => {
        rmSync(copy, { force: true });
        const duration = Date.now() - now;
        if (duration > 1000) restUntil = Date.now() + rest * duration;
        isRunning = false;
      });
  }

  async function compact() {
    const { page_count, freelist_count, page_size } = roomOf();
    const { bavail, bsize } = statfsSync(dataDir);
    if ((page_count - freelist_count) * page_size > bavail * bsize) return;
    // From now on the file itself has everything, and stays as it is until something is written.
    database.exec('PRAGMA main.wal_checkpoint(TRUNCATE)');
    await writeCopy(fileIn(dataDir), copy);
    if (isOver || isWritten() || isCopied()) return;
    replaceDatabase(dataDir, database, copy);
    watchDeletions();
    isWritten();
    writeFileSync(mark, '');
    isDue = false;
    if (hasDeleted) dropDamaged(dataDir);
    hasDeleted = false;
  }

  rmSync(copy, { force: true });
  watchDeletions();
  const timer = setInterval(check, Math.min(CHECK_MS, quietMs)).unref();
  return () => {
    isOver = true;
    clearInterval(timer);
  };
}

async function writeCopy(file: string, copy: string) {
  writeFileSync(copy, '', { mode: 0o600 });
  await inThread(copyLiving, { file: pathToFileURL(file).href, copy });
  const handle = await open(copy, 'r+');
  await handle.sync();
  await handle.close();
}

/** Copies all but what was deleted, and reads the copy once. */
function copyLiving({ file, copy }: { file: string; copy: string }, { DatabaseSync }: typeof import('node:sqlite')) {
  // The server has the file locked. Nobody writes to it meanwhile, or the copy is thrown away.
  const database = new DatabaseSync(`${file}?immutable=1`, { readOnly: true });
  database.prepare('VACUUM INTO ?').run(copy);
  database.close();
  const copied = new DatabaseSync(copy, { readOnly: true });
  const { quick_check } = copied.prepare('PRAGMA quick_check(1)').get()!;
  copied.close();
  if (quick_check !== 'ok') throw new Error(String(quick_check));
}
