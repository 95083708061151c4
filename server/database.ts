import { chmodSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { putInPlace, rescueDamaged, setAside } from './rescue/rescue.ts';
import { SQLITE, sqliteCode } from './sqlite-errors.ts';
import { STEPS } from './tables.ts';

/** How long a server waits for one that is just ending. */
const PATIENCE_MS = 2000;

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
  return explained(dataDir, () =>
    alone(dataDir, () => {
      rescueDamaged(file);
      if (!existsSync(file)) create(file);
      return open(file);
    }),
  );
}

/**
 * While one server judges, makes or moves the file, no other does: it would take what is half done
 * for damage. Whoever is killed leaves no lock behind.
 */
function alone<T>(dataDir: string, work: () => T): T {
  const file = join(dataDir, 'ostrel.lock');
  // Nothing is kept in it, and whatever got there would keep the server from starting.
  writeFileSync(file, '', { mode: 0o600 });
  // Longer than another one waits in here for the database.
  const lock = new DatabaseSync(file, { timeout: 2 * PATIENCE_MS });
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return work();
  } finally {
    lock.close();
  }
}

/** A start can be cut off at any moment, so the file gets its name when it is whole. */
function create(file: string) {
  const draft = `${file}.new`;
  try {
    // It holds keys and a diary, also where the directory is open to others.
    writeFileSync(draft, '', { mode: 0o600 });
    const database = new DatabaseSync(draft);
    try {
      database.exec('PRAGMA journal_mode = WAL');
    } finally {
      database.close();
    }
    putInPlace(draft, file);
  } finally {
    rmSync(draft, { force: true });
  }
}

function open(file: string): DatabaseSync {
  const database = new DatabaseSync(file, { timeout: PATIENCE_MS });
  try {
    // Older versions left it open to others. The files beside it follow its mode.
    chmodSync(file, 0o600);
    database.exec(
      'PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA journal_size_limit = 67108864',
    );
    // Takes the lock now, so that a second server fails here and not at its first write.
    database.exec('BEGIN IMMEDIATE; COMMIT');
    // Made by the look for damage; whoever has the lock needs none.
    rmSync(`${file}-shm`, { force: true });
    return migrate(database);
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Brings the tables to their newest version, each step in a transaction with its number. */
export function migrate(database: DatabaseSync): DatabaseSync {
  const version = Number(database.prepare('PRAGMA user_version').get()!.user_version);
  if (version > STEPS.length) {
    throw new Error('它来自更新的版本，这个版本读不了。文件没有改动，请更新程序后再启动。');
  }
  for (const [index, step] of STEPS.entries()) {
    if (index < version) continue;
    transaction(database, () => {
      step(database);
      database.exec(`PRAGMA user_version = ${index + 1}`);
    });
  }
  return database;
}

/** Turns a failure into a sentence for the user. */
function explained<T>(dataDir: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    throw new Error(explain(fileIn(dataDir), error), { cause: error });
  }
}

/** Takes a database that turned out to be damaged out of use; opening it again rescues what can be read. */
export function closeDamaged(dataDir: string, database: DatabaseSync) {
  alone(dataDir, () => {
    database.close();
    setAside(fileIn(dataDir));
  });
}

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
