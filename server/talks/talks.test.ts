/*
 * Calls the talk routes in-process, on a real database and log in a temporary directory. Most
 * tests store conversations, write a line to the log and read back how that line is shown; the
 * others ask for counts and addresses. The conversations are emptied before each test, but the
 * database, memory and log are shared, so lines pile up and `lastLine` asks for the newest alone.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../common/memory.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { openDatabase } from '../database.ts';
import { openLog } from '../log/log.ts';
import { openMemory } from '../memory/routes.ts';
import { Values } from '../store/values.ts';
import { talkRoutes } from './routes.ts';

const directory = mkdtempSync(join(tmpdir(), 'talks-'));
vi.spyOn(console, 'log').mockImplementation(() => {});
const database = openDatabase(directory);
const values = new Values(database);
const memory = openMemory(database);
const log = openLog({ directory: join(directory, 'logs'), level: 'CRITICAL', keys: () => null });
const routes = talkRoutes({ values, memory, log });
afterAll(() => {
  log.close();
  database.close();
  rmSync(directory, { recursive: true });
});

const KEY = 'ostrel_open_conversations';
const talk = (id: string, ...messages: object[]) => ({ id, title: id, messages });
/**
 * Replaces the whole list: a conversation that isn't named again is gone from the counts.
 */
const store = (...conversations: object[]) => values.write({ data: { [KEY]: JSON.stringify(conversations) } });
const ask = async (route: string) => (await routes.request(route)).json();

// `void` drops what the write returns, as Vitest would call a returned function as a clean-up.
beforeEach(() => void store());

/** The newest line of the log, without what was said. */
async function lastLine(...unsaved: object[]): Promise<string> {
  const post = { method: 'POST', headers: { 'content-type': 'application/json' } };
  const incoming = Readable.from([Buffer.from(JSON.stringify({ unsaved }))]);
  // The third argument becomes the environment of the request. The body travels there, as the
  // stream `incoming`, while `post` carries just the method and headers.
  const reply = await routes.request(`${ROUTES.talkLog}?limit=1`, post, { incoming });
  return (await reply.json()).entries[0].message;
}

// The reminder's id lies a minute in the future. Its words must be known all the same, which is
// why `sayingsIn` gives them the time 0.
test.each<[string, object]>([
  ['the user', { role: 'user', text: '怀孕' }],
  ['an older version', { role: 'user', content: '怀孕' }],
  ['the persona’s voice', { role: 'ai', text: '', voiceJp: '怀孕' }],
  ['a picture', { role: 'user', text: '', imageDescription: '怀孕' }],
  ['a reminder', { role: 'ai', text: '怀孕', id: `id_${(Date.now() + 60_000).toString(36)}_1`, remindedAt: 1 }],
])('what the log may quote is known from %s', async (_, message) => {
  // The row is spread last, so the reminder keeps its own id instead of `m`.
  store(talk('a', { id: 'm', ...message }));
  log.error('Provider', '敏感词："怀孕"');
  expect(await lastLine()).toBe('敏感词："〔对话 2 字〕"');
});

// A quoted piece is hidden when it occurs within something longer: `仓鼠` is two characters of a
// remembered sentence, `怕打针` three of the impression. The tool's text and the hidden message are
// no talk and stay readable.
test('her memory counts as said, the results of operations don’t', async () => {
  store(
    talk(
      'a',
      { id: 'm', role: 'tool', text: '连接已经断开' },
      { id: 'n', role: 'ai', hidden: true, text: '没有网络了' },
    ),
  );
  memory.core.write({ core: { ...emptyMemoryCore(), preference: ['用户养了一只仓鼠'] }, dropIds: [] });
  // Written as one record, but looked up by `openSayings` as the part
  // `ostrel_user_profile/impression`.
  values.write({ data: { ostrel_user_profile: '{"impression":"她很怕打针"}' } });
  log.error('Provider', '"连接已经断开" "没有网络了" "仓鼠" or "怕打针"');
  expect(await lastLine()).toBe('"连接已经断开" "没有网络了" "〔对话 2 字〕" or "〔对话 3 字〕"');
});

// By the second request the talks have been read already, so new messages must reach what is kept
// in memory.
test('an open log knows what is said meanwhile, also before it is saved', async () => {
  log.error('Provider', '"搬家" or "失业" or "离婚"');
  expect(await lastLine()).toBe('"搬家" or "失业" or "离婚"');
  store(talk('a', { id: 'm', role: 'user', text: '我要搬家' }));
  expect(await lastLine()).toBe('"〔对话 2 字〕" or "失业" or "离婚"');
  // Messages without ids are stored as one text.
  store(talk('b', { role: 'user', text: '我失业了' }));
  // The list stored last no longer holds `搬家`, yet it stays hidden, since the kept sayings are
  // added to and not replaced.
  expect(await lastLine({ id: 'n', role: 'user', text: '我离婚了' })).toBe(
    '"〔对话 2 字〕" or "〔对话 2 字〕" or "〔对话 2 字〕"',
  );
});

test('messages are counted in all conversations, and those of deep nights found', async () => {
  const noon = { id: 'm', role: 'user', text: '好', timestamp: '下午1:23:43' };
  store(talk('a', noon, { ...noon, id: 'n' }), talk('b'), talk('c', noon));
  expect(await ask(`${ROUTES.talkCounts}?night`)).toEqual({ ok: true, messages: 3, inDeepNight: false });
  const night = { role: 'ai', text: '睡吧', timestamp: '凌晨12:05:00' };
  store(talk('a', noon), talk('b', { ...night, id: 'o' }));
  // Without `night` the answer is false even though a message of a deep night is stored.
  expect(await ask(ROUTES.talkCounts)).toEqual({ ok: true, messages: 2, inDeepNight: false });
  expect(await ask(`${ROUTES.talkCounts}?night`)).toEqual({ ok: true, messages: 2, inDeepNight: true });
  // Two messages without ids are stored as one text, and must be counted and looked through as
  // well.
  store(talk('a', night, night));
  expect(await ask(`${ROUTES.talkCounts}?night`)).toEqual({ ok: true, messages: 2, inDeepNight: true });
});

test('of an address, only what the user has written is known', async () => {
  const links = 'https://www.Lihua.example/2024/a?b=1，还有 lihua.example/x 和 my.lihua.example/y';
  store(
    talk('a', { id: 'm', role: 'user', text: links }, { id: 'n', role: 'ai', text: 'https://lihua.example/hers' }),
    talk('b', { role: 'user', text: 'https://lihua.example/old' }),
  );
  const { addresses } = await ask(`${ROUTES.talkAddresses}?host=lihua.example`);
  expect(addresses).toEqual(['Lihua.example/2024/a?b=1', 'lihua.example/x', 'lihua.example/old']);
});
