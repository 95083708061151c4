import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openDatabase } from '../database.ts';

const ROWS = 2000;
const PAGE = 4096;
let dataDir: string;
let file: string;

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  dataDir = mkdtempSync(join(tmpdir(), 'ostrel-rescue-'));
  file = join(dataDir, 'ostrel.sqlite');
  const database = openDatabase(dataDir);
  database.exec(`
    CREATE TABLE talk (number INTEGER PRIMARY KEY AUTOINCREMENT, text TEXT);
    WITH RECURSIVE n (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < ${ROWS})
    INSERT INTO talk (text) SELECT format('%0800d', i) FROM n;
    DELETE FROM talk WHERE number = ${ROWS};
  `);
  database.close();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(dataDir, { recursive: true });
});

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
  expect(kept!.rows).toBeLessThan(ROWS - 1);
  expect(kept!.whole).toBe(kept!.rows);
  expect(lastInsertRowid).toBeGreaterThan(ROWS);
  const [folder] = readdirSync(dataDir).filter((name) => name.startsWith('damaged-'));
  expect(readFileSync(join(dataDir, folder!, 'ostrel.sqlite')).equals(damaged)).toBe(true);
});

test('an emptied file is never treated as a new one, until the user has moved it away', () => {
  mkdirSync(join(dataDir, 'logs'));
  writeFileSync(file, '');
  for (let start = 0; start < 2; start++) expect(() => openDatabase(dataDir)).toThrow('什么也读不出来');
  renameSync(join(dataDir, 'damaged'), join(dataDir, 'old'));
  openDatabase(dataDir).close();
});

test.each(['ostrel.sqlite', 'damaged/ostrel.sqlite'])(
  'an empty %s that an older version left at its first start is no damage',
  (left) => {
    rmSync(file);
    mkdirSync(join(dataDir, 'damaged'));
    writeFileSync(join(dataDir, left), '');
    openDatabase(dataDir).close();
    expect(console.log).not.toHaveBeenCalled();
  },
);
