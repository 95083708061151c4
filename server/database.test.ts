/*
 * Checks that `openDatabase` brings files with older tables to the newest version without losing
 * values, and leaves a file with a higher number alone. The old files are made with plain SQL in a
 * fresh folder, then opened the way the server does and read through `Values`. The number in
 * `user_version` decides which steps run.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openDatabase } from './database.ts';
import { Values } from './store/values.ts';
import { STEPS } from './tables.ts';

let dataDir: string;
let file: string;
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ostrel-tables-'));
  file = join(dataDir, 'ostrel.sqlite');
});
afterEach(() => rmSync(dataDir, { recursive: true }));

const TALKS = 'ostrel_open_conversations';
const talks = JSON.stringify([{ id: 'a', title: '雾港', messages: [{ id: 'm', text: '茶' }] }]);

/** The tables as the versions before the first number made them. */
const PARTS = `
  CREATE TABLE store_parts (above TEXT NOT NULL, name TEXT NOT NULL, value TEXT, save TEXT NOT NULL, rev INTEGER NOT NULL, UNIQUE (above, name));
  CREATE INDEX store_places ON store_parts (above, CAST(value AS REAL));
  CREATE INDEX store_news ON store_parts (rev);
  INSERT INTO store_parts VALUES
    ('', '${TALKS}', '[]', '', 1), ('', 'theme', 'dark', 'p-1', 2), ('', 'gone', NULL, '', 3),
    ('${TALKS}', 'a', '0 {}', '', 1), ('${TALKS}/a', 'id', '"a"', '', 1), ('${TALKS}/a', 'title', '"雾港"', '', 1),
    ('${TALKS}/a', 'messages', '[]', '', 1), ('${TALKS}/a/messages', 'm', '0 {"id":"m","text":"茶"}', '', 1);`;
const WHOLE_VALUES = `
  CREATE TABLE store_values (key TEXT NOT NULL UNIQUE, value TEXT, save TEXT);
  CREATE TABLE store_writes (rev INTEGER PRIMARY KEY AUTOINCREMENT, save TEXT UNIQUE);
  INSERT INTO store_values VALUES ('${TALKS}', '${talks}', 'p-1'), ('theme', 'dark', NULL), ('gone', NULL, 'p-2');`;

test.each([
  ['values in parts', PARTS, 3],
  ['whole values', WHOLE_VALUES, 1],
  ['whole values, half of them moved when the server was killed', PARTS + WHOLE_VALUES, 3],
])('a file from before the tables had a version arrives at the newest one: %s', (_, sql, rev) => {
  // A plain connection runs no steps, so the file keeps version 0 until `openDatabase` sees it.
  const old = new DatabaseSync(file);
  old.exec(`PRAGMA journal_mode = WAL; ${sql}`);
  old.close();
  // The second round opens a file that is already at the newest version, where no step may run
  // again or change the result.
  for (let start = 0; start < 2; start++) {
    const database = openDatabase(dataDir);
    const values = new Values(database);
    // `gone` is missing from the texts because its value is NULL. In the cases with parts, the
    // revision is the highest `rev` among the rows, 3.
    expect([values.texts(), values.revision()]).toEqual([{ [TALKS]: talks, theme: 'dark' }, rev]);
    expect(database.prepare('PRAGMA user_version').get()).toEqual({ user_version: STEPS.length });
    database.close();
  }
});

test('a file of a newer version is refused and stays as it is', () => {
  const database = openDatabase(dataDir);
  database.exec(`PRAGMA user_version = ${STEPS.length + 1}`);
  database.close();
  // Read only after closing, when SQLite has moved the write-ahead log into the file, so both
  // readings compare the complete database.
  const before = readFileSync(file);
  expect(() => openDatabase(dataDir)).toThrow('来自更新的版本');
  expect(readFileSync(file).equals(before)).toBe(true);
});
