import { chmodSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';

/**
 * Opens the data directory's database.
 *
 * Every commit is on disk before it returns (write-ahead log, synced each time), and the
 * file belongs to one server: a second one on the same directory would neither see the
 * other's changes nor tell its pages of them.
 */
export function openDatabase(dataDir: string): DatabaseSync {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const file = join(dataDir, 'ostrel.sqlite');
  const database = new DatabaseSync(file, { timeout: 2000 });
  try {
    database.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA journal_size_limit = 67108864');
    // Takes the lock now, so that a second server fails here and not at its first write.
    database.exec('BEGIN IMMEDIATE; COMMIT');
    // It holds keys and a diary, also where the directory is open to others.
    chmodSync(file, 0o600);
  } catch (error) {
    database.close();
    throw new Error(explain(file, error), { cause: error });
  }
  return database;
}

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

/** SQLite's result codes that a user can do something about. */
export const SQLITE = { BUSY: 5, FULL: 13, NOT_A_DATABASE: 26, CORRUPT: 11 } as const;

/** The primary result code of a failure from SQLite, 0 for any other. */
export function sqliteCode(error: unknown): number {
  const code = (error as { errcode?: unknown } | null)?.errcode;
  return typeof code === 'number' ? code & 0xff : 0;
}

function explain(file: string, error: unknown): string {
  switch (sqliteCode(error)) {
    case SQLITE.BUSY:
      return `数据正被另一个服务使用：${file}\n请先关掉已经在运行的那个，或用 OSTREL_DATA_DIR 指定另一个目录。`;
    case SQLITE.NOT_A_DATABASE:
    case SQLITE.CORRUPT:
      return `数据文件已损坏，没有动它：${file}\n请用备份替换它，或把它移到别处后重新启动。`;
    default:
      return `数据文件打不开：${file}\n${error instanceof Error ? error.message : String(error)}`;
  }
}
