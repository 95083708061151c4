/*
 * The tests run a real log against a fresh temporary directory, with `console.log` replaced so
 * that its lines collect in `shown`. File and console start at INFO while memory keeps DEBUG too,
 * so what a test logs with `debug` shows up only through `tail`, which asks the HTTP routes as the
 * viewer does. The stored values are shared by the tests, and keys put there stay for those that
 * follow.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LogTailReply } from '../../common/protocol/log.ts';
import { openDatabase } from '../database.ts';
import { Values } from '../store/values.ts';
import { openLogFile } from './file.ts';
import { type Log, openLog } from './log.ts';
import { logRoutes } from './routes.ts';
import { storedKeys } from './stored-keys.ts';

/** The user's keys, as the page stores them. */
const values = new Values(openDatabase(mkdtempSync(join(tmpdir(), 'log-values-'))));

let directory: string;
let shown: string[];
let log: Log;

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'log-'));
  shown = [];
  vi.spyOn(console, 'log').mockImplementation((line) => void shown.push(line));
  log = openLog({ directory, level: 'INFO', keys: storedKeys(values) });
});
// The log is closed before its directory is removed, since Windows may refuse to delete a
// directory with an open file in it.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  log.close();
  rmSync(directory, { recursive: true });
});

async function tail(query = ''): Promise<LogTailReply> {
  return (await logRoutes(log).request(`/api/logs/tail?${query}`)).json();
}
const messages = async (query = '') => (await tail(query)).entries.map((entry) => entry.message);

test('file and console show the same lines, and no text can forge or hide one', () => {
  log.debug('Core', 'only in memory');
  log.warn('Store', 'first\r\n[2030-01-01 00:00:00.000] [Core] [INFO] forged\u001b[2J\u0007', 'a\nb');
  const lines = readFileSync(join(directory, 'server.log'), 'utf8');
  // Without the `m` flag, `^` and `$` span the whole file, so this also proves that the debug
  // entry isn't there. The forged line survives as text, but its four spaces keep it from starting
  // like an entry.
  expect(lines).toMatch(
    /^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] \[Store\] \[WARN\] \[a b\]: first\n {4}\[2030-01-01 00:00:00\.000\] \[Core\] \[INFO\] forged\n$/,
  );
  expect(shown.map((line) => `${line}\n`)).toEqual([lines]);
});

// Two writes of 2.7 million bytes pass the limit of 5 MiB, so the third one rotates first. The
// second round finds `c` in the file and counts its size on opening: `d` joins it, and `e` rotates
// `cd` away. At `k`, `ij`, `gh` and `ef` are left, and `ab` and `cd` have been overwritten.
test('full files are rotated and the oldest is deleted; a directory that fails costs only lines', () => {
  for (const lines of ['abc', 'defghijk']) {
    const file = openLogFile(join(directory, 'full'));
    for (const line of lines) file.write(line.repeat(2_700_000));
    file.close();
  }
  const kept = readdirSync(join(directory, 'full')).map((name) => [
    name,
    [...new Set(readFileSync(join(directory, 'full', name), 'utf8'))].join(''),
  ]);
  expect(Object.fromEntries(kept)).toEqual({
    'server.log': 'k',
    'server.1.log': 'ij',
    'server.2.log': 'gh',
    'server.3.log': 'ef',
  });

  // A file stands where the directory should be, so opening fails. The test passes if `write`
  // doesn't throw.
  writeFileSync(join(directory, 'taken'), '');
  openLogFile(join(directory, 'taken')).write('lost');
});

test('the cursor gives every entry once, also within one millisecond and after the clock was set back', async () => {
  vi.useFakeTimers({ now: 5000 });
  log.info('Core', 'a');
  log.info('Core', 'b');
  const [newest] = (await tail()).entries;
  log.info('Core', 'c');
  vi.setSystemTime(4000);
  log.info('Core', 'd');
  // The console has the clock's 4 seconds, while memory gives `d` the 5000 of the entry before it.
  expect(shown.at(-1)).toMatch(/:04\.000\]/);
  expect(newest!.message).toBe('b');
  expect(await messages(`since=${newest!.ts}&sinceSeq=${newest!.seq}`)).toEqual(['d', 'c']);
  // Without `sinceSeq`, entries of that same millisecond count as seen, and all four have 5000.
  expect(await messages(`since=${newest!.ts}`)).toEqual([]);
});

test('filters by level, module and text, newest first', async () => {
  log.debug('Chat', 'Apple 1');
  log.warn('Chat', 'apple 2');
  log.error('Store', 'apple 3');
  log.write('CRITICAL', 'Chat', 'pear 4');
  expect(await messages('level=WARN')).toEqual(['pear 4', 'apple 3', 'apple 2']);
  expect(await messages('tags=Chat&search=APPLE')).toEqual(['apple 2', 'Apple 1']);
  expect(await messages('limit=1')).toEqual(['pear 4']);
  // The tags come from all entries in memory, so the viewer can offer `Store` though the one entry
  // returned is from `Chat`.
  expect((await tail('limit=1')).tags).toEqual(['Chat', 'Store']);
});

test('keeps the newest 3000, of which an export can have all', async () => {
  for (let i = 0; i < 3005; i++) log.debug('Core', String(i));
  expect(await tail()).toMatchObject({
    ok: true,
    total: 3000,
    dropped: 5,
    entries: { length: 500, 0: { message: '3004' } },
  });
  expect(await messages('limit=3000')).toHaveLength(3000);
});

async function postLines(texts: string[]) {
  const body = JSON.stringify({ items: texts.map((text) => ({ level: 'warn', text, page: '/#chat' })) });
  const post = { method: 'POST', headers: { 'content-type': 'application/json' } };
  // The body travels as `incoming` in the environment, as a Node stream; the request itself has
  // none.
  const reply = await logRoutes(log).request('/api/client-log', post, { incoming: Readable.from([Buffer.from(body)]) });
  expect(await reply.json()).toEqual({ ok: true });
}

test('page lines carry the module that they name', async () => {
  await postLines(['[Store] 写入失败', '[Mod:桌宠] 已加载', '[Mod] 启动', '[1,2]', '未捕获异常: x']);
  const { entries } = await tail();
  expect(entries.reverse().map(({ tag, message }) => [tag, message])).toEqual([
    ['Store', '写入失败'],
    ['桌宠', '已加载'],
    ['Mod', '启动'],
    ['Page', '[1,2]'],
    ['Page', '未捕获异常: x'],
  ]);
  // `reverse` has turned the array itself round, so the first entry is now the first line posted.
  expect(entries[0]).toMatchObject({ level: 'WARN', loc: '/#chat' });
});

test('stored keys are hidden from file, console and viewer, whoever writes them, and from the moment they are stored', async () => {
  // All begin with `Qx7`, so one search finds any of them, even one cut short.
  const keys = ['Qx7main+key/0123456789', 'Qx7provider0123456789', 'Qx7of-a-tool-server', 'Qx7-entered-later'];
  const [main, provider, tool, later] = keys as [string, string, string, string];
  const mcpServers = [{ id: 'a', command: 'x', env: { DB_PASSWORD: tool }, enabled: true }];
  values.write({
    data: {
      didevurude_open_api_secrets: JSON.stringify({
        apiKey: main,
        chatProviderKeys: JSON.stringify({ p1: provider }),
        // Can't be made a text.
        of_others: { toString: null },
      }),
      ostrel_open_settings: JSON.stringify({ mcpServers }),
    },
  });
  // The `+` and `/` in this key become `%2B` and `%2F` in the address, so its encoded form must be
  // recognised as well.
  log.error('Relay', `401: Invalid token ${main}, see https://host/${encodeURIComponent(main)}`, `/#${provider}`);
  // The key runs from character 1990 to 2011, across the cut at 2000. Cutting first would leave
  // ten characters of it that no pattern matches.
  log.info(tool, `${'x'.repeat(1990)}${provider}`);
  // The lines above have already made the log build its pattern, so this key is hidden only if
  // storing it makes the pattern be read anew.
  values.write({ data: { 'didevurude_open_api_secrets/visionApiKey': JSON.stringify(later) }, parts: true });
  await postLines([`[Mod:桌宠] 登录 ${later}`, `[${tool}] ${tool}`]);

  const written = [readFileSync(join(directory, 'server.log'), 'utf8'), ...shown, JSON.stringify(await tail())];
  for (const text of written) expect(text).not.toContain('Qx7');
  expect(await messages()).toEqual([
    '[已隐藏]',
    '登录 [已隐藏]',
    `${'x'.repeat(1990)}[已隐藏]`,
    '401: Invalid token [已隐藏], see https://host/[已隐藏]',
  ]);
});
