import { existsSync, statfsSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { SECRETS_KEY } from '../common/protocol/store-keys.ts';
import { type LastingDatabase, realFileIn, replaceDatabase } from './database.ts';
import { overwriteSync } from './disks.ts';
import type { Log } from './log/log.ts';
import { rmSync } from './patience.ts';
import { dropDamaged } from './rescue/rescue.ts';
import { inThread } from './sql-thread.ts';

/** How often to look whether it is quiet, which it is when nothing was written since the last time. */
const CHECK_MS = 5000;

/** A copy that takes longer than a second is followed by a rest of so many times its duration, since it wears the disk. */
const REST = 20;
/** The longest rest: a computer that was asleep meanwhile has taken hours for its copy. */
const LONGEST_REST_MS = 60 * 60_000;

/** How long a failure is left alone. */
const FAILED_MS = 10 * 60_000;

/** The part of the file that may be free without any deletion. SQLite uses it for what comes next. */
const MOST_FREE = 0.25;

interface Parts {
  dataDir: string;
  database: LastingDatabase;
  log: Log;
  /** Whether a backup is being made, for which the database has to stay open. */
  isExported(): boolean;
}

/**
 * Removes what the user has deleted from the database's file, and gives its room back: SQLite keeps both. In quiet moments
 * a thread copies all else, and the copy takes the file's place. Returns the function that ends this.
 */
export function keepCompact({ dataDir, database, log, isExported }: Parts) {
  const file = realFileIn(dataDir);
  const copy = `${file}.compact`;
  /** This file says that nothing deleted is left. One of an older version lacks it. */
  const mark = join(dataDir, 'ostrel.compact');
  const writes = database.prepare('SELECT total_changes() AS count');
  const pages = database.prepare(`
    SELECT page_count AS count, freelist_count AS free, page_size AS size
    FROM pragma_page_count, pragma_freelist_count, pragma_page_size`);
  const room = () => pages.get() as { count: number; free: number; size: number };
  let isDue = !existsSync(mark);
  /** The titles of deleted talks and the like, which the log may quote. */
  const titles = new Set<string>();
  let hasDeleted = false;
  let known = 0;
  let restUntil = 0;
  let isRunning = false;
  let isOver = false;

  /** Notes what is deleted from now on, whoever does it. A key that the user replaces or takes back counts, too. */
  function watchDeletions() {
    database.function('note_deletion', (title) => {
      if (title !== null) titles.add(String(title));
      // The mark goes before the deletion is written, so that a killed server leaves no wrong one.
      if (!isDue) rmSync(mark, { force: true });
      isDue = hasDeleted = true;
      return null;
    });
    database.exec(`
      CREATE TEMP TRIGGER IF NOT EXISTS part_deleted AFTER UPDATE OF value ON main.store_parts
      WHEN new.value IS NULL OR old.above = '${SECRETS_KEY}'
      BEGIN SELECT note_deletion(iif(old.name IN ('title', 'content') AND json_valid(old.value), old.value ->> '$', NULL)); END;
      CREATE TEMP TRIGGER IF NOT EXISTS memory_deleted AFTER DELETE ON main.memory_entries
      BEGIN SELECT note_deletion(NULL); END`);
  }

  /** Whether something was written since the last call. */
  function isWritten(): boolean {
    const before = known;
    known = Number(writes.get()!.count);
    return known !== before;
  }

  /** Whether it is quiet, and a copy would be smaller or say less. */
  function isWanted(): boolean {
    if (isWritten()) return false;
    const { count, free, size } = room();
    if (!(isDue || free > MOST_FREE * count) || isExported()) return false;
    const { bavail, bsize } = statfsSync(dirname(file));
    return (count - free) * size < bavail * bsize;
  }

  /** Copies the file. Returns whether that has all: what is written meanwhile also confuses the thread. */
  async function isCopied(): Promise<boolean> {
    try {
      await writeCopy(file, copy);
    } catch (error) {
      if (!isOver && !isWritten()) throw error;
      return false;
    }
    return !isOver && !isWritten();
  }

  async function compact() {
    try {
      // Now the file has everything, and stays as it is until something is written.
      database.exec('PRAGMA main.wal_checkpoint(TRUNCATE)');
      if (!(await isCopied()) || isExported()) return;
      replaceDatabase(dataDir, database, copy);
    } finally {
      rmSync(copy, { force: true });
      // The connection may be a new one, also when the copy couldn't take the file's place.
      watchDeletions();
    }
    isWritten();
    overwriteSync(mark, '');
    if (hasDeleted) dropDamaged(dataDir);
    if (titles.size > 0) log.forget(titles);
    titles.clear();
    isDue = hasDeleted = false;
  }

  async function check() {
    if (isRunning || performance.now() < restUntil) return;
    isRunning = true;
    const start = performance.now();
    try {
      if (isWanted()) await compact();
      const duration = performance.now() - start;
      if (duration > 1000) restUntil = performance.now() + Math.min(REST * duration, LONGEST_REST_MS);
    } catch (error) {
      if (isOver) return;
      // Without its database, the server is of no use.
      if (!database.isOpen) throw error;
      restUntil = performance.now() + FAILED_MS;
      log.warn('Store', `数据文件没有整理成，过一会儿再试：${(error as Error).message}`);
    } finally {
      isRunning = false;
    }
  }

  rmSync(copy, { force: true });
  watchDeletions();
  const timer = setInterval(() => void check(), CHECK_MS).unref();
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

/** Copies all but what was deleted, in a thread, and reads the copy once. */
function copyLiving({ file, copy }: { file: string; copy: string }, { DatabaseSync }: typeof import('node:sqlite')) {
  // The server keeps the file locked, so SQLite has to believe that it never changes.
  const database = new DatabaseSync(`${file}?immutable=1`, { readOnly: true });
  database.prepare('VACUUM INTO ?').run(copy);
  database.close();
  const copied = new DatabaseSync(copy, { readOnly: true });
  const { quick_check } = copied.prepare('PRAGMA quick_check(1)').get()!;
  copied.close();
  if (quick_check !== 'ok') throw new Error(String(quick_check));
}
