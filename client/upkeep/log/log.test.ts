/*
 * Runs the log tab with its real controls and viewer against a small server in memory. `write`
 * adds to `log`, the stubbed `fetch` notes each query in `asked` and answers from `log` or through
 * `instead`, and the tests read the box and the status line. The tab is started once, so its
 * viewer and listeners live on from test to test. `beforeEach` resets only the server and the
 * controls, which is why tests that read lines first load afresh with `refresh(true)`.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { LogEntry, LogLevel, LogTailReply } from '../../../common/protocol/log.ts';
import { settingsSections } from '../../settings/frame/sections.ts';
import { byId } from '../../ui/elements.ts';
import { draw } from '../../ui/template.ts';
import { startLogTab } from './index.ts';
import { LogViewer } from './viewer.ts';
const box = byId('logPageBox');
const meta = byId('logPageMeta');

/** All that the server remembers, oldest first. */
let log: LogEntry[];
let asked: URLSearchParams[];
/** An answer in place of the log. */
let instead: (() => Promise<Response>) | null;

// The path is ignored, so both routes of `askLog` get the same kind of answer. The query is noted
// before anything is awaited, so `asked` also counts requests that are still open.
vi.stubGlobal('fetch', async (address: string) => {
  const query = new URL(address, 'http://localhost').searchParams;
  asked.push(query);
  return instead ? instead() : Response.json(replyTo(query));
});

function replyTo(query: URLSearchParams): LogTailReply {
  // Numbers start at 0, so without `sinceSeq` the -1 lets the first entry through.
  const after = Number(query.get('sinceSeq') ?? -1);
  // Level, tag and search are left alone here: whatever is missing from the box was filtered by
  // the client.
  const entries = log.filter(({ seq }) => seq > after).slice(-Number(query.get('limit') ?? 500));
  return { ok: true, entries: entries.reverse(), tags: ['Chat', 'Core'], total: log.length, dropped: 0 };
}

function write(message: string, { level = 'INFO' as LogLevel, tag = 'Core', loc = '' } = {}) {
  // All entries share one millisecond, so only `seq` tells old from new.
  log.push({ ts: new Date(2025, 2, 14, 9, 30, 5, 42).getTime(), seq: log.length, level, tag, loc, message });
}
const writeMany = (count: number) => Array.from({ length: count }, (_, at) => write(`line ${at}`));

const lines = () => [...box.querySelectorAll('.log-line')].map(({ textContent }) => textContent);
const messages = () => lines().map((line) => line.replace(/^.*?\] \[.*?\] \[.*?\] /, ''));

/**
 * Sets the pills without a click, so nothing is loaded until the test asks for it.
 */
const press = (...levels: LogLevel[]) => {
  for (const pill of byId('logLevelPills').querySelectorAll('button'))
    pill.ariaPressed = String(levels.includes(pill.dataset.level as LogLevel));
};

startLogTab();

beforeEach(async () => {
  [log, asked, instead] = [[], [], null];
  press('INFO', 'WARN', 'ERROR', 'CRITICAL');
  byId<HTMLInputElement>('logHideChat').checked = false;
  byId<HTMLInputElement>('logSearchInput').value = '';
  byId<HTMLSelectElement>('logTagSelect').value = '';
});

test('a line shows what the server sends as text, and polls add only what is new', async () => {
  write('<b>第一行</b>\n第二行', { level: 'WARN', tag: '<i>', loc: 'store:120' });
  await LogViewer.refresh(true);
  expect(lines()).toEqual(['[09:30:05.042] [<i>] [WARN] [store:120]: <b>第一行</b>\n第二行']);
  write('同一毫秒');
  await LogViewer.refresh(false);
  // This poll brings nothing, and the status below still tells of the one line from the poll
  // before.
  await LogViewer.refresh(false);
  expect(messages().slice(1)).toEqual(['同一毫秒']);
  expect(meta.textContent).toBe(
    '内存缓冲 2 条 · 当前显示 2 条 · 新增 1 条 · 旧的在上，新的在下 · 完整历史在日志文件里',
  );
});

// Four levels from INFO up are all that lie above it (4 = 5 - 1), so the server can be asked for
// INFO. DEBUG with ERROR leaves a gap (2 is not 5 - 0), so no level is sent and the client picks
// the lines.
test.for<[LogLevel[], string | null, string[]]>([
  [['INFO', 'WARN', 'ERROR', 'CRITICAL'], 'INFO', ['提问：你好', '自言自语', 'WARN', 'ERROR']],
  [['DEBUG', 'INFO', 'WARN', 'ERROR', 'CRITICAL'], 'DEBUG', ['DEBUG', '提问：你好', '自言自语', 'WARN', 'ERROR']],
  [['DEBUG', 'ERROR'], null, ['DEBUG', 'ERROR']],
])('levels %j ask for %s', async ([levels, asksFor, shown]) => {
  write('DEBUG', { level: 'DEBUG' });
  write('提问：你好', { tag: 'Chat' });
  // Has the tag Chat but doesn't begin as a quotation, so it stays when the chat is hidden.
  write('自言自语', { tag: 'Chat' });
  write('WARN', { level: 'WARN' });
  write('ERROR', { level: 'ERROR' });
  press(...levels);
  await LogViewer.refresh(true);
  expect(asked[0]!.get('level')).toBe(asksFor);
  expect(messages()).toEqual(shown);
  byId<HTMLInputElement>('logHideChat').checked = true;
  await LogViewer.refresh(true);
  expect(messages()).toEqual(shown.filter((text) => !text.startsWith('提问')));
});

test('without any level nobody is asked, and a reply that comes then is dropped', async () => {
  write('late');
  const loading = LogViewer.refresh(true);
  press();
  await LogViewer.refresh(true);
  // Only after the first reply has arrived can the test tell that it didn't replace the note.
  await loading;
  expect(asked).toHaveLength(1);
  expect(box.textContent).toMatch(/^（所有级别都被关掉了/);
});

test('after more new lines than one poll brings, none is missing', async () => {
  write('first');
  await LogViewer.refresh(true);
  const [shown] = box.querySelectorAll('.log-line');
  writeMany(400);
  await LogViewer.refresh(false);
  expect(messages()).toEqual(['first', ...Array.from({ length: 400 }, (_, at) => `line ${at}`)]);
  // The user may be selecting or copying this line.
  expect(shown!.isConnected).toBe(true);
  byId('logClearBtn').click();
  writeMany(301);
  await LogViewer.refresh(false);
  // 301 and not 702: lines from before the clearing don't come back.
  expect(messages()).toHaveLength(301);
});

test('an outage is told once, and afterwards everything is there again', async () => {
  write('before');
  await LogViewer.refresh(true);
  // No connection, a body that isn't JSON, and JSON without entries must all count as the same
  // outage.
  for (const failure of [
    () => Promise.reject(new TypeError('Failed to fetch')),
    async () => new Response('<html>'),
    async () => Response.json({ ok: true }),
  ]) {
    instead = failure;
    await LogViewer.refresh(false);
    expect([box.textContent, meta.textContent]).toEqual([
      '（日志服务当前不可用 —— 服务启动后这里会自动恢复显示）',
      '日志服务不可用',
    ]);
  }
  // Stands for a message from elsewhere, such as a failed export. Further failed polls must not
  // write over it.
  draw(meta, '导出失败');
  await LogViewer.refresh(false);
  expect(meta.textContent).toBe('导出失败');
  instead = null;
  write('meanwhile');
  await LogViewer.refresh(false);
  expect(messages()).toEqual(['before', 'meanwhile']);
});

test('the late failure of an old request changes nothing, and no poll runs beside a request', async () => {
  write('shown');
  // Keeps the first request open until the test rejects it by hand.
  const { promise, reject } = Promise.withResolvers<Response>();
  instead = () => promise;
  const old = LogViewer.refresh(true);
  await LogViewer.refresh(false);
  expect(asked).toHaveLength(1);
  instead = null;
  // Unlike a poll, a full load doesn't wait for the open request but takes its place.
  await LogViewer.refresh(true);
  reject(new TypeError('Failed to fetch'));
  await old;
  expect(messages()).toEqual(['shown']);
});

test('a cleared box keeps its note above new lines', async () => {
  write('hidden', { level: 'DEBUG' });
  await LogViewer.refresh(true);
  expect(box.textContent).toBe('（没有匹配的日志）');
  byId('logClearBtn').click();
  write('next');
  await LogViewer.refresh(false);
  expect(box.textContent).toMatch(/^（已清屏.*next$/);
});

test('the box keeps the newest 3000 lines', async () => {
  await LogViewer.refresh(true);
  // 12 rounds of 299 make 3588 lines, enough to pass the limit. The lower bound below leaves room
  // for dropping more than the bare surplus at once.
  for (let round = 0; round < 12; round += 1) {
    writeMany(299);
    await LogViewer.refresh(false);
  }
  expect(lines().length).toBeLessThanOrEqual(3000);
  expect(lines().length).toBeGreaterThan(2500);
  expect(messages().at(-1)).toBe('line 298');
});

test('the server is asked only while the tab is in sight', async () => {
  // Only intervals are faked, so that promises and other timers go on as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const [overlay, tab] = [byId('settingsOverlay'), byId('tab-log')];
  const asksWithin = (ms: number) => {
    asked = [];
    vi.advanceTimersByTime(ms);
    return asked.length;
  };
  tab.classList.add('active-panel');
  settingsSections.tabChosen.call();
  // The tab is chosen, but the overlay still hides it.
  expect(asked).toHaveLength(0);
  overlay.classList.remove('hidden');
  settingsSections.opened.call();
  expect(asked).toHaveLength(1);
  // No poll runs while the first request is open, so this tries again until a span of two seconds
  // brings exactly one.
  await vi.waitFor(() => expect(asksWithin(2000)).toBe(1));
  settingsSections.closing.call();
  await vi.waitFor(() => expect(box.textContent).not.toBe(''));
  expect(asksWithin(10_000)).toBe(0);
  overlay.classList.add('hidden');
  tab.classList.remove('active-panel');
  vi.useRealTimers();
});

test('Escape empties the search before it closes the settings', async () => {
  const search = byId<HTMLInputElement>('logSearchInput');
  const pressEscape = () => search.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  const heard = vi.fn();
  // Listens on the document, which the first Escape must not reach. `once` takes the listener away
  // after the second.
  document.addEventListener('keydown', heard, { once: true });
  search.value = '连接';
  pressEscape();
  expect([search.value, heard.mock.calls.length]).toEqual(['', 0]);
  // One request in all, and without `search`, since `askLog` leaves out empty values.
  await vi.waitFor(() => expect(asked.map((query) => query.get('search'))).toEqual([null]));
  pressEscape();
  expect(heard).toHaveBeenCalledOnce();
});
