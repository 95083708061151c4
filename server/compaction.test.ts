/*
 * Checks that deleted words leave the disk, not only the tables. Tests write through `Values` or
 * the memory core, delete, wait for the file ostrel.compact, and then search the raw bytes of all
 * files in the data directory. That file disappears with a deletion and returns once the cleaning
 * is done, so `isCompact` is what the tests poll. `start` and `end` open and close everything over
 * the same `dataDir`, which lets a test restart or change files in between. After a restart a test
 * needs a new `Values`, since the old one holds the closed database.
 */
import fs, {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { quoteTalk } from '../common/log-quotations.ts';
import { memoryCoreEntryId } from '../common/memory.ts';
import { keepCompact } from './compaction.ts';
import { type LastingDatabase, openDatabase } from './database.ts';
import { type Log, openLog } from './log/log.ts';
import { openCore } from './memory/core.ts';
import { Values } from './store/values.ts';

const TALKS = 'ostrel_open_conversations';
const SECRET = '只有我们知道';

let dataDir: string;
let database: LastingDatabase;
let isExported = false;
let stop: () => void;
let log: Log;

function start() {
  database = openDatabase(dataDir);
  log = openLog({ directory: join(dataDir, 'logs'), level: 'INFO', keys: () => null });
  stop = keepCompact({ dataDir, database, log, isExported: () => isExported });
}
function end() {
  stop();
  database.close();
  log.close();
}
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // It looks for a quiet moment a hundred times as often, and no copy seems to take long enough for a rest.
  const { setInterval } = globalThis;
  // The mock calls the real function taken out above; through globalThis it would call itself. It
  // must be in place before `start`, where `keepCompact` begins its work.
  vi.spyOn(globalThis, 'setInterval').mockImplementation((look, ms) => setInterval(look, ms! / 100));
  vi.spyOn(performance, 'now').mockReturnValue(0);
  dataDir = mkdtempSync(join(tmpdir(), 'ostrel-compact-'));
  isExported = false;
  start();
});
afterEach(() => {
  end();
  rmSync(dataDir, { recursive: true });
  // Whatever goes wrong, the log says so.
  const lines = vi.mocked(console.log).mock.calls.flat();
  vi.restoreAllMocks();
  expect(lines.filter((line) => line.includes('没有整理成'))).toEqual([]);
});

/** The files in the data directory that have a text, in whatever state. */
const filesWith = (text: string) =>
  readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file).includes(text))
    .map((file) => file.slice(dataDir.length + 1).replaceAll('\\', '/'))
    .toSorted();

/**
 * Message lengths vary: the text is repeated once at index 0, 40 times at index 39, and once again
 * at 40. With 2000 messages that makes 41,000 repeats, enough to spread over many database pages.
 */
const talk = (id: string, text: string, count = 2000) => ({
  id,
  title: `『${text}』的对话`,
  messages: Array.from({ length: count }, (_, at) => ({
    id: `${id}${at}`,
    text: `${text}${at}`.repeat(1 + (at % 40)),
  })),
});
/**
 * Writes the whole list of talks, so a talk that is left out is thereby deleted.
 */
const save = (values: Values, ...talks: object[]) => values.write({ data: { [TALKS]: JSON.stringify(talks) } });
const sizeOfFile = () => statSync(join(dataDir, 'ostrel.sqlite')).size;

const isCompact = () => existsSync(join(dataDir, 'ostrel.compact'));

test('the words of a deleted talk and of a deleted memory leave all files, the room comes back, and the rest stays', async () => {
  const values = new Values(database);
  const memory = openCore(database);
  const kept = talk('kept', '留下');
  save(values, kept, talk('gone', SECRET));
  memory.write({ core: { ...memory.read(), promise: ['留下', SECRET] }, dropIds: [] });
  await expect.poll(isCompact).toBe(true);
  const size = sizeOfFile();
  for (const { title } of [talk('gone', SECRET), kept])
    for (const quoted of [quoteTalk(title), `「${title}」`]) log.info('Page', `开始总结对话${quoted}...`);
  expect(filesWith(SECRET)).toEqual(['logs/server.log', 'ostrel.sqlite']);

  save(values, kept);
  // Checked without waiting: the mark must go with the write itself, not with the next look for a
  // quiet moment.
  expect(isCompact()).toBe(false);
  await expect.poll(isCompact).toBe(true);
  // Deleting rows alone leaves an SQLite file as large as before by default, so a smaller one
  // shows that the room was really given back.
  expect(sizeOfFile()).toBeLessThan(size * 0.7);
  expect(filesWith(SECRET)).toEqual(['ostrel.sqlite']);
  memory.write({ core: { ...memory.read(), promise: ['留下'] }, dropIds: [memoryCoreEntryId('promise', SECRET)] });
  await expect.poll(isCompact).toBe(true);
  expect(filesWith(SECRET)).toEqual([]);

  expect(filesWith('「『留下』的对话」')).toEqual(['logs/server.log']);

  // All that goes by the connection goes on, and nothing is lost.
  expect(values.texts()).toEqual({ [TALKS]: JSON.stringify([kept]) });
  values.write({ data: { ostrel_theme: 'dark' } });
  end();
  start();
  expect(new Values(database).texts()).toEqual({ [TALKS]: JSON.stringify([kept]), ostrel_theme: 'dark' });
  expect(openCore(database).read().promise).toEqual(['留下']);
});

test('a key that the user has replaced leaves all files', async () => {
  const values = new Values(database);
  const save = (key: string) =>
    values.write({ data: { didevurude_open_api_secrets: JSON.stringify({ ttsKey: key }) } });
  save('sk-old');
  await expect.poll(isCompact).toBe(true);
  save('sk-new');
  expect(isCompact()).toBe(false);
  await expect.poll(isCompact).toBe(true);
  expect([filesWith('sk-old'), filesWith('sk-new')]).toEqual([[], ['ostrel.sqlite']]);
});

test('what is written while the database is copied stays', async () => {
  const values = new Values(database);
  save(values, talk('gone', SECRET, 20_000), talk('kept', '留下'));
  save(values, talk('kept', '留下'));
  let writes = 0;
  // Copying takes longer than the pauses between the first of these, which are large enough to reach the file, and at some
  // time less.
  while (!isCompact()) {
    values.write({ data: { ostrel_theme: String(++writes), ostrel_plugin_a: `${writes}`.repeat(6_000_000) } });
    // The first nine writes are 100 ms apart; the tenth is followed by 1.5 seconds, the eleventh
    // by 1.65, until a pause is long enough for a copy to finish undisturbed.
    await new Promise((next) => setTimeout(next, writes < 10 ? 100 : 150 * writes));
  }
  expect(values.texts().ostrel_theme).toBe(String(writes));
  end();
  start();
  expect(new Values(database).texts().ostrel_theme).toBe(String(writes));
});

test('a database of an older version is cleaned without any deletion, and while a backup is made, it stays open', async () => {
  const values = new Values(database);
  save(values, talk('gone', SECRET));
  end();
  const old = new DatabaseSync(join(dataDir, 'ostrel.sqlite'));
  // With secure_delete off, SQLite leaves the deleted bytes in the file's free pages. A separate
  // connection does this, so nothing in the program takes notice of the deletion.
  old.exec("PRAGMA secure_delete = OFF; DELETE FROM store_parts WHERE above <> ''");
  old.close();
  rmSync(join(dataDir, 'ostrel.compact'), { force: true });
  isExported = true;
  start();
  // That nothing happens can't be polled for, so this waits for a time in which the sped-up looks
  // would long have come.
  await new Promise((next) => setTimeout(next, 1500));
  expect([isCompact(), filesWith(SECRET)]).toEqual([false, ['ostrel.sqlite']]);
  isExported = false;
  await expect.poll(isCompact).toBe(true);
  expect([filesWith(SECRET), sizeOfFile() < 100_000]).toEqual([[], true]);
});

test.skipIf(process.platform === 'win32')(
  'a file that the user has moved to another place, behind a link, stays there',
  async () => {
    save(new Values(database), talk('kept', '留下', 1), talk('gone', SECRET));
    end();
    const [file, moved] = [join(dataDir, 'ostrel.sqlite'), join(dataDir, 'moved.sqlite')];
    renameSync(file, moved);
    symlinkSync(moved, file);
    start();
    save(new Values(database), talk('kept', '留下', 1));
    await expect.poll(isCompact).toBe(true);
    // `filesWith` passes over links, since isFile is false for them, so the kept text shows up
    // once, under the name of the real file.
    expect([readlinkSync(file), filesWith(SECRET), filesWith('留下')]).toEqual([moved, [], ['moved.sqlite']]);
  },
);

test('what is deleted after a copy that could not take the place of the file still leaves the disk', async () => {
  const values = new Values(database);
  save(values, talk('gone', SECRET));
  values.write({ data: { ostrel_plugin_a: 'a'.repeat(6_000_000) } });
  await expect.poll(isCompact).toBe(true);
  const rename = vi.spyOn(fs, 'renameSync').mockImplementation(() => {
    throw new Error('locked by another program');
  });
  values.write({ data: { ostrel_plugin_a: '' } });
  await expect.poll(() => rename.mock.calls.length).toBe(1);
  rename.mockRestore();
  // The replacement has failed on purpose, and afterEach would count what the log says about that
  // as an error.
  vi.mocked(console.log).mockClear();
  expect(isCompact()).toBe(true);
  save(values);
  // The mark was there despite the failed replacement, so this deletion has to remove it again.
  expect(isCompact()).toBe(false);
});

test('a damaged file goes with what the user deletes, a month after the rescue and once the user has heard of it', async () => {
  for (const name of ['damaged-today', 'damaged-long-ago']) {
    mkdirSync(join(dataDir, name));
    writeFileSync(join(dataDir, name, 'ostrel.sqlite'), SECRET);
  }
  // Comes after the file is written, as creating it would renew the folder's time. Time 0 is 1970,
  // far more than a month ago.
  utimesSync(join(dataDir, 'damaged-long-ago'), 0, 0);
  writeFileSync(join(dataDir, 'rescue.json'), '{}');
  const values = new Values(database);
  const deleteTalk = async () => {
    save(values, talk('gone', SECRET, 1));
    save(values);
    await expect.poll(isCompact).toBe(true);
    return filesWith(SECRET);
  };
  // While rescue.json exists, both folders keep their file, whatever their age. Once it is gone,
  // only the folder from today does.
  expect(await deleteTalk()).toHaveLength(2);
  rmSync(join(dataDir, 'rescue.json'));
  expect(await deleteTalk()).toEqual(['damaged-today/ostrel.sqlite']);
});
