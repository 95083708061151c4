/*
 * Damages real database files and checks what openDatabase makes of them at the next start. Before
 * each test, a temporary folder gets a database with one filled table. The tests then change bytes
 * in the closed file, or empty or replace it, and open it again. They compare the rows that come
 * back, the notice in rescue.json and the folder that keeps the damaged file.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { openDatabase, transaction } from '../database.ts';

const ROWS = 2000;
const PAGE = 4096;
let dataDir: string;
let file: string;

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  dataDir = mkdtempSync(join(tmpdir(), 'ostrel-rescue-'));
  file = join(dataDir, 'ostrel.sqlite');
  const database = openDatabase(dataDir);
  // Deleting the last row leaves 1999, while AUTOINCREMENT still remembers 2000 as used. The
  // column is added after the rows, so their records are one value shorter than the table.
  database.exec(`
    CREATE TABLE talk (number INTEGER PRIMARY KEY AUTOINCREMENT, text TEXT);
    WITH RECURSIVE n (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < ${ROWS})
    INSERT INTO talk (text) SELECT format('%0800d', i) FROM n;
    DELETE FROM talk WHERE number = ${ROWS};
    ALTER TABLE talk ADD COLUMN mood TEXT NOT NULL DEFAULT 'calm';
  `);
  database.close();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(dataDir, { recursive: true });
});

// Five rows of 800 characters fit in a page, so a file cut within page 251 still has over 1000 of
// them, and ten overwritten pages cost about 50.
test.each<[string, (whole: Buffer) => Buffer, number]>([
  ['cut off within a row', (whole) => whole.subarray(0, 250.4 * PAGE), ROWS / 2],
  ['overwritten in its middle', (whole) => whole.fill('?', 250 * PAGE, 260 * PAGE), ROWS * 0.9],
])('what can be read of a database that was %s is rescued, and no row number is used twice', (_, damage, least) => {
  const damaged = damage(readFileSync(file));
  writeFileSync(file, damaged);
  const database = openDatabase(dataDir);
  const kept = database
    .prepare("SELECT count(*) AS rows, sum(text = format('%0800d', number)) AS whole FROM talk")
    .get();
  const { lastInsertRowid } = database.prepare("INSERT INTO talk (text) VALUES ('new')").run();
  database.close();
  expect(kept!.rows).toBeGreaterThan(least);
  // There were 1999 rows before, so at least one must be gone; otherwise the damage has hit no row
  // and the test proves nothing.
  expect(kept!.rows).toBeLessThan(ROWS - 1);
  // Each text is its row's number padded to 800 digits, so a row that came back under another
  // number would lower the sum.
  expect(kept!.whole).toBe(kept!.rows);
  expect(lastInsertRowid).toBeGreaterThan(ROWS);
  const [folder] = readdirSync(dataDir).filter((name) => name.startsWith('damaged-'));
  expect(readFileSync(join(dataDir, folder!, 'ostrel.sqlite')).equals(damaged)).toBe(true);
});

describe('damage that hides tables', () => {
  const tablesOf = (database: DatabaseSync) =>
    database
      .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name <> 'sqlite_sequence'")
      .all()
      .map(({ name }) => String(name));
  // The rowid is selected too, so that a row rescued under another number counts as a difference.
  const rowsOf = (database: DatabaseSync) =>
    Object.fromEntries(
      tablesOf(database).map((name) => [name, database.prepare(`SELECT rowid, * FROM ${name}`).all()]),
    );

  /** Writes short and long rows into all tables, and deletes some. */
  function fill(database: DatabaseSync) {
    for (const table of tablesOf(database)) {
      const columns = database.prepare('SELECT name, type FROM pragma_table_info(?)').all(table);
      const put = database.prepare(`INSERT INTO ${table} VALUES (${columns.map(() => '?')})`);
      for (let row = 1; row <= 500; row++) {
        // Each 50th row gets 5000 characters of three bytes, so 15,000 bytes that can't fit in one
        // page of 4096.
        const long = '茶'.repeat(row % 50 ? 50 : 5000);
        const valueOf = (name: unknown) => (name === 'value' || name === 'vector' ? row + long : `${row}`);
        put.run(...columns.map(({ name, type }) => (type === 'TEXT' ? valueOf(name) : row)));
      }
      // The pages that this frees can still hold old rows, which a rescue must not bring back.
      database.exec(`DELETE FROM ${table} WHERE rowid BETWEEN 100 AND 300`);
    }
  }

  /** Leaves the last change in the `-wal`, as a killed server does. Returns all rows. */
  function prepare() {
    let database = openDatabase(dataDir);
    database.exec('DROP TABLE talk');
    transaction(database, () => fill(database));
    database.close();
    const whole = readFileSync(file);
    database = openDatabase(dataDir);
    database.exec("UPDATE store_parts SET save = 'later' WHERE rev = 401");
    // The log has to be read before the database is closed, since SQLite then applies and removes
    // it. It is written back afterwards, next to a main file from before the update.
    const [rows, log] = [rowsOf(database), readFileSync(`${file}-wal`)];
    const { rootpage } = database.prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'store_parts'").get()!;
    database.close();
    writeFileSync(`${file}-wal`, log);
    // SQLite counts pages from 1, so a table whose root is page 5 begins at byte 4 * 4096 =
    // 16,384.
    return { whole, rows, root: (Number(rootpage) - 1) * PAGE };
  }

  type Damage = (whole: Buffer, root: number) => Buffer;
  // Overwrites a single byte, the first one of the text where it first occurs in the file.
  const inSchema =
    (text: string): Damage =>
    (whole) =>
      whole.fill('?', whole.indexOf(text), whole.indexOf(text) + 1);

  // The last value is what the notice says about completeness: true when no row can be missing,
  // false when that is uncertain although all rows came back, undefined when there must be no
  // rescue and so no notice.
  test.each<[string, Damage, told: boolean | undefined]>([
    ['the beginning of the file', (whole) => whole.fill(0, 0, 16), true],
    ['the first page', (whole) => whole.fill('?', 0, PAGE), true],
    ['the name of a table', inSchema('memory_vectors'), true],
    ['the name of a column', inSchema('fingerprint TEXT NOT NULL, id'), true],
    ['the format for writers', (whole) => whole.fill(9, 18, 19), true],
    ['the version, which is too high', (whole) => whole.fill(0xfc, 63, 64), true],
    ['the version, which is too low', (whole) => whole.fill(0, 63, 64), undefined],
    ['the page that leads to the rows of a table', (whole, root) => whole.fill('?', root, root + PAGE), false],
  ])('costs no row: %s', (_, damage, told) => {
    const { whole, rows, root } = prepare();
    writeFileSync(file, damage(whole, root));
    // The second start must find the same rows and notice, and must not set anything aside again.
    for (let start = 0; start < 2; start++) {
      const database = openDatabase(dataDir);
      expect(rowsOf(database)).toEqual(rows);
      database.close();
      const notice = join(dataDir, 'rescue.json');
      expect(existsSync(notice) ? JSON.parse(readFileSync(notice, 'utf8')).complete : undefined).toBe(told);
    }
    expect(readdirSync(dataDir).filter((name) => name.startsWith('damaged'))).toHaveLength(told === undefined ? 0 : 1);
  });
});

test('an emptied file is never treated as a new one, until the user has moved it away', () => {
  // The logs folder is the sign that a server has run here, so the empty file counts as lost data
  // and not as one left by a first start.
  mkdirSync(join(dataDir, 'logs'));
  writeFileSync(file, '');
  for (let start = 0; start < 2; start++) expect(() => openDatabase(dataDir)).toThrow('什么也读不出来');
  renameSync(join(dataDir, 'damaged'), join(dataDir, 'old'));
  openDatabase(dataDir).close();
});

test.each(['ostrel.sqlite', 'damaged/ostrel.sqlite'])(
  'an empty %s that an older version left at its first start is no damage',
  (left) => {
    // The filled database has to go first, or the case with the empty file in the damaged folder
    // would find a good one beside it.
    rmSync(file);
    mkdirSync(join(dataDir, 'damaged'));
    writeFileSync(join(dataDir, left), '');
    openDatabase(dataDir).close();
    // A rescue reports its progress on the console, so silence means that none took place.
    expect(console.log).not.toHaveBeenCalled();
  },
);
