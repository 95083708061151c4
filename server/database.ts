import { chmodSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { rescueDamaged, setAside } from './rescue/rescue.ts';
import { SQLITE, sqliteCode } from './sqlite-errors.ts';

/**
 * Opens the data directory's database.
 *
 * Every commit is on disk before it returns (write-ahead log, synced each time), and the
 * file belongs to one server: a second one on the same directory would neither see the
 * other's changes nor tell its pages of them.
 */
export function openDatabase(dataDir: string): DatabaseSync {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const file = fileIn(dataDir);
  let database: DatabaseSync | undefined;
  try {
    rescueDamaged(file);
    database = new DatabaseSync(file, { timeout: 2000 });
    // It holds keys and a diary, also where the directory is open to others. The files beside it follow its mode.
    chmodSync(file, 0o600);
    database.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA journal_size_limit = 67108864');
    // Takes the lock now, so that a second server fails here and not at its first write.
    database.exec('BEGIN IMMEDIATE; COMMIT');
    // Made by the look for damage; whoever has the lock needs none.
    rmSync(`${file}-shm`, { force: true });
    return database;
  } catch (error) {
    database?.close();
    // A new file that found no room for its first page would pass for a damaged one the next time.
    if (sqliteCode(error) === SQLITE.FULL && statSync(file, { throwIfNoEntry: false })?.size === 0) rmSync(file);
    throw new Error(explain(file, error), { cause: error });
  }
}

/** For what else a start does with the data: its failure, too, becomes a sentence for the user. */
export function explained<T>(dataDir: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    throw new Error(explain(fileIn(dataDir), error), { cause: error });
  }
}

/** Takes a closed database that turned out to be damaged out of use; opening it again rescues what can be read. */
export const setDatabaseAside = (dataDir: string) => setAside(fileIn(dataDir));

const fileIn = (dataDir: string) => join(dataDir, 'ostrel.sqlite');

/** Runs `work` as one transaction: all of it is kept, or nothing. */
export function transaction<T>(database: DatabaseSync, work: () => T): T {
  database.exec('BEGIN IMMEDIATE');
  try {
    const result = work();
    database.exec('COMMIT');
    return result;
  } catch (error) {
    if (database.isTransaction) database.exec('ROLLBACK');
    throw error;
  }
}

function explain(file: string, error: unknown): string {
  switch (sqliteCode(error)) {
    case SQLITE.BUSY:
      return `数据正被另一个服务使用：${file}\n请先关掉已经在运行的那个，或用 OSTREL_DATA_DIR 指定另一个目录。`;
    case SQLITE.FULL:
      return `磁盘空间不足，数据文件打不开：${file}\n请腾出一些空间，然后重新启动。`;
    default:
      return `数据文件打不开：${file}\n${error instanceof Error ? error.message : String(error)}`;
  }
}
