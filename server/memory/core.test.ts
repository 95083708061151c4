/*
 * Runs the real server over HTTP, with a fresh temporary data folder for each test, and checks the
 * memory from outside: merging, revisions, refused input, change messages, damage and search.
 * `write` and `ask` both give a `Reply`, so a test can feed the `rev`, `damage` or `core` of one
 * answer into its next request. The hooks set `dataDir` and `server` anew around each test. The
 * tests share these two variables, so they must run one after another.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore, type MemoryCore, memoryCoreEntryId } from '../../common/memory.ts';
import type { MemoryCoreReply, MemoryCoreWrite } from '../../common/protocol/memory.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { type RunningServer, startServer } from '../app.ts';
import { readConfig } from '../config.ts';

let dataDir: string;
let server: RunningServer;

/**
 * Leaves `dataDir` as it is, so a second call within a test opens the same database again, as
 * after a restart. Port 0 lets the system pick a free port, which is why requests go to
 * `server.url`.
 */
const start = async () => {
  server = await startServer(readConfig({ OSTREL_DATA_DIR: dataDir, OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' }));
};
beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  dataDir = mkdtempSync(join(tmpdir(), 'ostrel-memory-'));
  await start();
});
afterEach(async () => {
  // The server goes first, since its database lies in the folder that is removed next.
  await server.close();
  rmSync(dataDir, { recursive: true });
  vi.restoreAllMocks();
});

type Reply = MemoryCoreReply & { status: number; code?: string };

async function ask(query = '', init?: RequestInit): Promise<Reply> {
  const reply = await fetch(`${server.url}/api/memory/core${query}`, init);
  return { status: reply.status, ...(await reply.json()) };
}
/**
 * `rest` comes last and so replaces the defaults. Without a `rev` in it the server skips the
 * revision check and simply merges.
 */
const write = (core: object, rest: Partial<MemoryCoreWrite> = {}) =>
  ask('', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ core, dropIds: [], client: 'page', ...rest }),
  });

/**
 * `more` comes last, so it can replace the content as well as add a mood or an id. The
 * conversation and the date make up the entry's id: two calls with the same date mean the same
 * entry.
 */
const day = (date: string, more: object = {}) => ({
  date,
  content: `${date}，我们去了码头`,
  essences: ['码头'],
  conversationId: 'c1',
  conversationTitle: '雾港',
  timestamp: '',
  ...more,
});
const memory = (lists: object): MemoryCore => ({ ...emptyMemoryCore(), ...lists });

test('nothing is lost that a page does not know of, and only named entries are deleted', async () => {
  expect(await ask()).toMatchObject({ rev: 0, core: emptyMemoryCore() });
  // `later` stands for a member that the server doesn't know. It is stored whole, as a single row
  // with an empty id, and has to come back untouched.
  const first = await write({
    ...memory({ diary: [day('8月1日', { mood: '晴' }), day('8月3日')], promise: ['一起看海', '早睡'] }),
    later: { version: 2 },
  });
  expect(first.core).toEqual({
    ...memory({
      diary: [day('8月1日', { mood: '晴', id: 'diary:c1|8月1日' }), day('8月3日', { id: 'diary:c1|8月3日' })],
      promise: ['一起看海', '早睡'],
    }),
    later: { version: 2 },
  });

  // A page that started without the server knows only what it has noted itself.
  await write({ plan: [{ date: '待定', content: '学游泳' }], promise: ['带伞', '一起看海'] });
  const changed = day('8月3日', { content: '改过' });
  const later = { version: 3 };
  // No `rev` is sent, so this merges with what is stored. 8月3日 has the id of a stored entry and
  // replaces its text, 8月2日 is added, and 8月1日 goes because its id is named. The promises and the
  // plan aren't mentioned and must stay.
  const { core, rev } = await write({ diary: [day('8月2日'), changed], later }, { dropIds: ['diary:c1|8月1日'] });
  expect(core!.diary.map(({ date, content }) => [date, content.slice(-2)])).toEqual([
    ['8月2日', '码头'],
    ['8月3日', '改过'],
  ]);
  // Sorted, because only the set of promises matters here and not the order that merging gives
  // them. 一起看海 was sent twice and must appear once.
  expect([core!.promise.toSorted(), core!.plan[0]!.id]).toEqual([
    ['一起看海', '带伞', '早睡'],
    expect.stringMatching(/^plan:/),
  ]);
  expect(core).toHaveProperty('later', later);
  expect(await ask()).toMatchObject({ core, rev });
  const log = await fetch(`${server.url}${ROUTES.logTail}?tags=Memory`);
  expect(await log.text()).toContain('删除了 1 条记忆：diary:c1|8月1日');
});

test('a page that goes by an old revision has to merge first, and one that is current gets no copy', async () => {
  const { rev, damage } = await write(memory({ promise: ['早睡'] }));
  // `toEqual` also fails on a surplus member, so this proves that no `core` was sent. The next
  // line changes only the damage count, which is enough to get the whole copy again.
  expect(await ask(`?rev=${rev}&damage=${damage}`)).toEqual({ status: 200, ok: true, rev, damage });
  expect(await ask(`?rev=${rev}&damage=${damage! + 1}`)).toHaveProperty('core');
  // The same entries make the same rows, so nothing is written and the revision stays.
  expect(await write(memory({ promise: ['早睡'] }), { rev })).toMatchObject({ status: 200, rev });

  // Leaving an entry out wouldn't delete it; its id in `dropIds` does. That makes one new
  // revision, so the `rev` used in the next write is one behind and gets a 409.
  const emptied = await write(memory({}), { rev, dropIds: [memoryCoreEntryId('promise', '早睡')] });
  expect(emptied).toMatchObject({ core: emptyMemoryCore(), rev: rev! + 1 });
  expect(await write(memory({ promise: ['迟到'] }), { rev })).toMatchObject({ status: 409, code: 'MEMORY_CHANGED' });
  expect(await ask()).toMatchObject({ core: emptyMemoryCore(), rev: rev! + 1 });
});

test.each<[string, unknown]>([
  ['a list', []],
  ['a list that is none', { promise: '早睡' }],
  ['a text in the place of a diary entry', { diary: ['早睡'] }],
  ['a plan without a text', { plan: [{ date: '待定' }] }],
  ['a text that is none', { promise: ['带伞', null] }],
])('refuses %s and changes nothing', async (_, core) => {
  const before = await write(memory({ promise: ['早睡'] }));
  // The body's schema turns these down before the store is touched, so neither entries nor
  // revision may differ afterwards.
  expect(await write(core as object)).toMatchObject({ status: 400, ok: false });
  expect(await ask()).toMatchObject({ core: before.core, rev: before.rev });
});

test('tells the other pages of a change, and nobody when there was none', async () => {
  const listen = async (client: string) => {
    const { body } = await fetch(`${server.url}/api/store/stream?client=${client}`);
    return body!.pipeThrough(new TextDecoderStream()).getReader();
  };
  // Both streams must be open before the first write, or its message could be missed.
  const [writer, other] = [await listen('writer'), await listen('other')];
  await write(memory({ promise: ['早睡'] }), { client: 'writer' });
  // Repeats the write above and so changes no row. No message may follow from it.
  await write(memory({ promise: ['早睡'] }), { client: 'writer' });
  await write(memory({ promise: ['带伞'] }), { client: 'other' });
  // Skips whatever the stream sends ahead of its first message, and returns everything from there
  // on.
  const heard = async (reader: typeof writer) => {
    let text = '';
    while (!text.includes('data:')) text += (await reader.read()).value;
    return text.slice(text.indexOf('data:'));
  };
  // The first message the writer hears is the other page's, although its own change came earlier:
  // a page isn't told of its own writes.
  expect(await heard(writer)).toBe('data: {"type":"memory-change","from":"other"}\n\n');
  expect(await heard(other)).toBe('data: {"type":"memory-change","from":"writer"}\n\n');
});

test('damage costs single entries, which an open page gives back', async () => {
  // Each text has 800 characters, nearly all of three bytes in UTF-8, so an entry takes about
  // 2,400 bytes. The 40,960 bytes overwritten below hit the text of some 17 entries, well within
  // the 100 that the check allows.
  const diary = Array.from({ length: 2000 }, (_, at) => day(`第${at}天`, { content: `${at}`.padStart(800, '雨') }));
  const { core, rev, damage } = await write(memory({ diary }));
  // The file may only be overwritten while no server has it open. Its length is a whole number of
  // SQLite pages, so half of it is a valid offset.
  await server.close();
  const file = join(dataDir, 'ostrel.sqlite');
  const whole = readFileSync(file);
  writeFileSync(file, whole.fill('?', whole.length / 2, whole.length / 2 + 40_960));
  await start();

  // The page asks with the numbers from before the damage. The raised damage count makes the
  // server send its copy even if the revision still matched.
  const left = await ask(`?rev=${rev}&damage=${damage}`);
  expect(left.damage).toBe(damage! + 1);
  expect(left.core!.diary.length).toBeGreaterThan(1900);
  expect(left.core!.diary.length).toBeLessThan(2000);
  // The page sends all it has, with the revision just read. Entries that survived stay as they
  // are, and the lost ones are added again.
  const mended = await write(core!, { rev: left.rev! });
  expect(mended.core).toEqual(core);
  expect(mended.rev).toBeGreaterThan(rev!);
});

test('a message of any length can be searched for, and finds what was just written', async () => {
  const find = async (message: string) => {
    const reply = await fetch(`${server.url}/api/memory/search?q=${encodeURIComponent(message)}&limit=5&kind=promise`);
    return [reply.status, (await reply.json()).items?.length];
  };
  // Searching before the write matters: the search must not go on using what it read here.
  expect(await find('贝壳')).toEqual([200, 0]);
  await write(memory({ promise: ['一起捡贝壳'] }));
  expect(await find('贝壳')).toEqual([200, 1]);
  // Each character becomes nine in the URL, so the request line is about 900,000 characters long,
  // which the server has to accept.
  expect(await find('雨'.repeat(100_000))).toEqual([200, 0]);
});
