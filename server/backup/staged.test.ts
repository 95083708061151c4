import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { migrate } from '../database.ts';
import { openCore } from '../memory/core.ts';
import { openVectors } from '../memory/vectors.ts';
import { Values } from '../store/values.ts';
import { STEPS } from '../tables.ts';
import { openStaged } from './staged.ts';

const PAGE = 4096;
let work: string;
let file: string;
beforeEach(() => {
  work = mkdtempSync(join(tmpdir(), 'ostrel-staged-'));
  file = join(work, 'ostrel.sqlite');
});
afterEach(() => rmSync(work, { recursive: true }));

/** Writes a backup's database with the tables of a version. */
function write(version = STEPS.length, ...sql: string[]) {
  const database = migrate(new DatabaseSync(file), version);
  database.exec(`
    INSERT INTO store_parts VALUES ('', 'ostrel_theme', 'dark', '', 1), ('', 'ostrel_open_settings', '{}', '', 1),
      ('ostrel_open_settings', 'fontSize', '14', '', 1), ('gone', 'x', '1', '', 1), ('', 'deleted', NULL, '', 2);`);
  database.enableDefensive(false);
  for (const each of sql) database.exec(each);
  database.close();
}

const open = () => openStaged({ database: file, values: {}, secrets: {} }, work);

test.each(STEPS.map((_, step) => step + 1))(
  'a backup with the tables of version %i is brought to today’s',
  async (version) => {
    write(version);
    const { database } = await open();
    expect(new Values(database).texts()).toEqual({ ostrel_theme: 'dark', ostrel_open_settings: '{"fontSize":14}' });
    expect(openCore(database).read().diary).toEqual([]);
    database.close();
  },
);

test('a backup’s vector of another length than its index says doesn’t keep out all later ones', async () => {
  write(
    STEPS.length,
    "INSERT INTO memory_buckets (fingerprint, dims) VALUES ('m', 3)",
    "INSERT INTO memory_vectors VALUES ('m', 'short', 'h', 'AA=='), ('m', 'right', 'h', 'AAAA')",
  );
  const { database } = await open();
  const own = migrate(new DatabaseSync(':memory:'));
  openVectors(own).restore(database, 'merge');
  expect(own.prepare('SELECT id FROM memory_vectors').all()).toEqual([{ id: 'right' }]);
  database.close();
});

/** Looks for a long text in a longer one, for hours. */
const SLOW = "instr(printf('%.*c', 20000000, 'a'), printf('%.*c', 10000000, 'a') || 'b') = 0";

/** Changes what the schema says of the table of all parts, behind SQLite's back. */
const say = (from: string, to: string) => `
  PRAGMA writable_schema = ON;
  UPDATE sqlite_schema SET sql = replace(sql, '${from}', '${to.replaceAll("'", "''")}') WHERE name = 'store_parts';`;

/** Changes a page of the file, by the number that the first page of the table of all parts has. */
function change(edit: (whole: Buffer, root: number) => Buffer) {
  const database = new DatabaseSync(file);
  const { rootpage } = database.prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'store_parts'").get()!;
  database.close();
  writeFileSync(file, edit(readFileSync(file), Number(rootpage)));
}

/** A page that leads to another one by each of `count` entries, and at its end. */
function leadTo(next: number, count: number): Buffer {
  const page = Buffer.alloc(PAGE);
  const cell = PAGE - 8;
  page[0] = 5;
  page.writeUInt16BE(count, 3);
  page.writeUInt16BE(cell, 5);
  page.writeUInt32BE(next, 8);
  for (let at = 0; at < count; at++) page.writeUInt16BE(cell, 12 + 2 * at);
  page.writeUInt32BE(next, cell);
  page[cell + 4] = 1;
  return page;
}

/** Puts pages in front of those of a table, each of which leads to the next. */
const behind = (pages: number, entries: number) => () =>
  change((whole, root) => {
    const [first, own] = [whole.length / PAGE + 1, whole.subarray((root - 1) * PAGE, root * PAGE)];
    const chain = Array.from({ length: pages }, (_, at) => leadTo(first + at + 1, entries));
    const all = Buffer.concat([whole, ...chain, own]);
    leadTo(first, entries).copy(all, (root - 1) * PAGE);
    all.writeUInt32BE(all.length / PAGE, 28);
    return all;
  });

const FOREIGN = 'the tables are not ours';
const KIND = 'a value is of another kind than its column';

test.each<[what: string, says: string, harm: string | (() => void)]>([
  ['a slow check', FOREIGN, say('value TEXT', `value TEXT CHECK (${SLOW})`)],
  ['a slow column', FOREIGN, say('value TEXT', `value TEXT AS (${SLOW})`)],
  ['a slow index', FOREIGN, `CREATE INDEX slow ON store_parts (${SLOW}) WHERE rev > 9`],
  ['a trigger', FOREIGN, 'CREATE TRIGGER t AFTER INSERT ON store_parts BEGIN DELETE FROM store_parts; END'],
  [
    'a view without end in place of a table',
    FOREIGN,
    `DROP TABLE store_parts;
     CREATE VIEW store_parts AS WITH RECURSIVE n (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n)
     SELECT '' AS above, i AS name, '1' AS value, '' AS save, 1 AS rev FROM n`,
  ],
  [
    'a virtual table',
    FOREIGN,
    'DROP TABLE store_parts; CREATE VIRTUAL TABLE store_parts USING fts5 (above, name, value, save, rev)',
  ],
  [
    'a schema that takes long to read',
    '已损坏',
    `CREATE TABLE t (${Array.from({ length: 300 }, (_, at) => `c${at}`).join()},
     ${Array.from({ length: 3000 }, (_, at) => `UNIQUE (c${at % 300}, c${Math.floor(at / 300)})`).join()})`,
  ],
  ['pages that lead to the same rows a billion times', 'UNIQUE', behind(10, 400)],
  ['a chain of pages on which SQLite’s own check crashes', 'malformed', behind(20_000, 0)],
  ['a fraction', KIND, 'UPDATE store_parts SET rev = 1.5'],
  ['an infinite number', KIND, 'UPDATE store_parts SET rev = 9e999'],
  ['a number that JavaScript can’t hold', 'too large', 'UPDATE store_parts SET rev = 9007199254740993'],
  ['a negative number', KIND, "INSERT INTO memory_entries VALUES ('promise', 'a', -1, '\"a\"')"],
  [
    'a message at an infinite place',
    'a place without end',
    "INSERT INTO store_parts VALUES ('ostrel_open_conversations/a/messages', 'm', '1e999 {\"id\":\"m\"}', '', 1)",
  ],
  [
    'a message of brackets without end',
    'nested without end',
    `INSERT INTO store_parts SELECT 'ostrel_open_conversations/a/messages', 'm', '1 ' || replace(hex(zeroblob(99999)), '0', '['), '', 1`,
  ],
  ['a text for a number', KIND, "INSERT INTO memory_buckets (fingerprint, dims) VALUES ('m', 'many')"],
])('a backup is refused at once, and runs nothing, for %s', async (_, says, harm) => {
  if (typeof harm === 'string') write(STEPS.length, harm);
  else {
    write();
    harm();
  }
  await expect(open()).rejects.toThrow(says);
});
