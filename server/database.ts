import { close, closeSync, existsSync, mkdirSync, openSync, realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { explainDataDir, isFromSystem } from './data-dir.ts';
import { makePrivate, overwriteSync } from './disks.ts';
import { rmSync } from './patience.ts';
import { putInPlace, rescueDamaged, setAside } from './rescue/rescue.ts';
import { SQLITE, sqliteCode } from './sqlite-errors.ts';
import { STEPS, TOO_NEW } from './tables.ts';

/** How long a server waits for a previous one that is still shutting down. */
const BUSY_TIMEOUT_MS = 2000;

/**
 * Opens the data directory's database, after rescuing a damaged one and updating its tables.
 *
 * Every commit is on disk before it returns (write-ahead log, synced each time). The file is locked
 * for as long as the server runs: the pages of a second server wouldn't hear of changes in the first.
 * Throws with a message for the user.
 */
export function openDatabase(dataDir: string): LastingDatabase {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const file = fileIn(dataDir);
  return explained(dataDir, () =>
    withLock(dataDir, () => {
      rescueDamaged(file);
      if (!existsSync(file)) create(file);
      return open(file);
    }),
  );
}

/**
 * Lets one server at a time check, create or move the database file; another would take a half-made
 * file for a damaged one. The lock is SQLite's own, so the system releases it when a server is killed.
 */
function withLock<T>(dataDir: string, work: () => T): T {
  const file = join(dataDir, 'ostrel.lock');
  // The file is emptied each time: any content would keep SQLite from opening it.
  overwriteSync(file, '');
  // The timeout is longer than another server can wait for the database while it holds this lock.
  const lock = new DatabaseSync(file, { timeout: 2 * BUSY_TIMEOUT_MS });
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return work();
  } finally {
    lock.close();
  }
}

/** Creates the database. The server can be killed at any moment, so the file gets its name only once it is complete. */
function create(file: string) {
  const draft = `${file}.new`;
  try {
    // The file will hold API keys and private conversations, and the directory may be readable by other users.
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

/** A connection whose statements go on after it was closed and opened again. */
export class LastingDatabase extends DatabaseSync {
  #openings = 0;

  override open() {
    super.open();
    this.#openings++;
  }

  override prepare(sql: string): StatementSync {
    let statement = super.prepare(sql);
    let [openings, givesArrays] = [this.#openings, false];
    const current = () => {
      if (openings !== this.#openings) {
        statement = super.prepare(sql);
        statement.setReturnArrays(givesArrays);
        openings = this.#openings;
      }
      return statement;
    };
    return {
      all: (...values: SQLInputValue[]) => current().all(...values),
      get: (...values: SQLInputValue[]) => current().get(...values),
      run: (...values: SQLInputValue[]) => current().run(...values),
      iterate: (...values: SQLInputValue[]) => current().iterate(...values),
      setReturnArrays: (enabled: boolean) => current().setReturnArrays((givesArrays = enabled)),
    } as StatementSync;
  }
}

function open(file: string): LastingDatabase {
  const database = new LastingDatabase(file, { timeout: BUSY_TIMEOUT_MS });
  try {
    prepareFile(file, database);
    return migrate(database);
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Locks the file and chooses how SQLite writes to it. */
function prepareFile(file: string, database: DatabaseSync) {
  // Files of older versions were readable by other users. SQLite gives `-wal` and `-shm` the same mode.
  makePrivate(file);
  // What is deleted is overwritten where that costs nothing. `keepCompact` removes the rest.
  database.exec(`
    PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;
    PRAGMA journal_size_limit = 67108864; PRAGMA secure_delete = FAST`);
  // `BEGIN IMMEDIATE` takes the lock now, so that a second server fails at its start and not at its first write.
  database.exec('BEGIN IMMEDIATE; COMMIT');
  // The check for damage has left this file. In exclusive mode SQLite doesn't use it.
  rmSync(`${file}-shm`, { force: true });
}

/** Puts a copy of the database in its place. All that goes by the connection stays as it is. */
export function replaceDatabase(dataDir: string, database: LastingDatabase, copy: string) {
  const file = realFileIn(dataDir);
  // The phone edition overwrites more than others.
  const isThorough = database.prepare('PRAGMA secure_delete').get()!.secure_delete === 1;
  withLock(dataDir, () => {
    database.close();
    try {
      replaceFile(copy, file);
    } finally {
      database.open();
      prepareFile(file, database);
      if (isThorough) database.exec('PRAGMA secure_delete = ON');
    }
  });
}

/**
 * Puts a copy in a file's place. The system deletes a file when nobody has it open any more, which takes a second for
 * 1 GB, so a thread closes the old one last. Windows replaces no open file.
 */
function replaceFile(copy: string, file: string) {
  const old = process.platform === 'win32' ? null : openSync(file, 'r');
  try {
    putInPlace(copy, file);
  } catch (error) {
    // Closing it later would end SQLite's lock.
    if (old !== null) closeSync(old);
    throw error;
  }
  if (old !== null) close(old, () => {});
}

/** Brings the tables to a version, the newest unless told otherwise, each step in a transaction with its number. */
export function migrate<T extends DatabaseSync>(database: T, wanted = STEPS.length): T {
  const version = Number(database.prepare('PRAGMA user_version').get()!.user_version);
  if (version > STEPS.length) throw new Error(TOO_NEW);
  for (const [index, step] of STEPS.slice(0, wanted).entries()) {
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
    throw new Error(explain(dataDir, error as Error), { cause: error });
  }
}

/** Closes a database that turned out to be damaged and sets it aside. `openDatabase` then rescues what can be read. */
export function closeDamaged(dataDir: string, database: DatabaseSync) {
  withLock(dataDir, () => {
    database.close();
    setAside(fileIn(dataDir));
  });
}

const fileIn = (dataDir: string) => join(dataDir, 'ostrel.sqlite');

/** Where the database's file really lies: a user may have moved it to another disk and left a link. */
export const realFileIn = (dataDir: string) => realpathSync(fileIn(dataDir));

/** Runs `work` in a transaction, which is rolled back when it throws. Inside another one, it is a part of that. */
export function transaction<T>(database: DatabaseSync, work: () => T): T {
  if (database.isTransaction) return work();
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

function explain(dataDir: string, error: Error): string {
  const file = fileIn(dataDir);
  if (sqliteCode(error) === SQLITE.BUSY)
    return `数据正被另一个服务使用：${file}\n请先关掉正在运行它的那个终端窗口；找不到，就重启电脑。还是这样，多半是网络盘锁不住数据：要把它放在这台电脑自己的磁盘上。`;
  return isFromSystem(error) ? explainDataDir(dataDir, error) : `数据文件打不开：${file}\n${error.message}`;
}
