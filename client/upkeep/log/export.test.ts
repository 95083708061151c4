/*
 * Checks `exportLogs` from the filters on the page to the finished file and the words the user
 * gets. The server, the clock and the phone's plugins are replaced; `said` collects the messages
 * in order. With both plugins null the export takes the browser's way, which the first test
 * follows through a download. The later ones set the plugins and see which places are tried, in
 * which order, and what is said when one refuses.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyStore } from '../../../test/memory-store.ts';
import type { LogEntry } from '../../../common/protocol/log.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { OstrelExportPlugin, OstrelFilesPlugin } from '../../platform/phone/shell.ts';
import { parts } from '../../platform/store/index.ts';
import { byId } from '../../ui/elements.ts';
import { fillSelect } from '../../ui/fill-select.ts';
import { exportLogs } from './export.ts';

/**
 * Hoisted because `vi.mock` is moved above the imports and its factory refers to this object.
 */
const phone = vi.hoisted(() => ({
  picker: null as Pick<OstrelExportPlugin, 'saveText'> | null,
  files: null as Partial<OstrelFilesPlugin> | null,
}));
vi.mock('../../platform/edition.ts', async (original) => ({
  ...(await original<object>()),
  // Reads the field with each call, so a test can set its plugins after the modules have loaded.
  getNativeExportPlugin: () => phone.picker,
  nativeFs: () => phone.files,
}));

/**
 * Months count from 0, so 2 is March. The time is local, which keeps the expected file name right
 * in any time zone.
 */
const at = new Date(2025, 2, 14, 9, 30, 5, 42).getTime();
/**
 * Newest first, and with the same time, so the time alone can't tell which line belongs first in
 * the file.
 */
const entries: LogEntry[] = [
  { ts: at, seq: 2, level: 'ERROR', tag: 'Chat', loc: '', message: '坏了\n  第二行' },
  { ts: at, seq: 1, level: 'WARN', tag: 'Store', loc: 'store:120', message: '<满了>' },
];
let answer: () => Promise<Response>;
/**
 * Looks up `answer` with each call, so a test can assign another one later.
 */
const ask = vi.fn<(address: string, request?: RequestInit) => Promise<Response>>(() => answer());
vi.stubGlobal('fetch', ask);

let said: string[];
const save = () => exportLogs((text) => void said.push(text));

beforeEach(() => {
  // Fakes the date alone; true timers keep running, so nothing that waits for one gets stuck.
  vi.useFakeTimers({ now: at, toFake: ['Date'] });
  said = [];
  answer = async () => Response.json({ ok: true, entries });
  // Every level but DEBUG is pressed, which the request turns into the lowest level wanted, INFO.
  for (const pill of byId('logLevelPills').children)
    pill.ariaPressed = String((pill as HTMLElement).dataset.level !== 'DEBUG');
});
afterEach(() => {
  phone.picker = phone.files = null;
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // `unstubAllGlobals` has also removed the stub for `fetch`, which was set just once for the
  // file.
  vi.stubGlobal('fetch', ask);
});

test('the file says what it holds, oldest first, and the download has its name', async () => {
  const blobs: Blob[] = [];
  // `push` returns the new length, so each blob gets an address of its own: blob:1, blob:2.
  vi.spyOn(URL, 'createObjectURL').mockImplementation((blob) => `blob:${blobs.push(blob as Blob)}`);
  const names: string[] = [];
  // A `function`, not an arrow, because `this` has to be the link that was clicked.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    names.push(this.download);
  });
  fillSelect(byId<HTMLSelectElement>('logTagSelect'), [{ value: 'Chat', label: 'Chat' }], 'Chat');
  byId<HTMLInputElement>('logSearchInput').value = ' 了 ';
  byId<HTMLInputElement>('logHideChat').checked = true;
  const words = { id: 'm', text: '第二行！', imageDescription: '猫' };
  const message = { ...words, role: 'user', timestamp: '', imageDataUrl: 'data:image/png;base64,tv0' };
  emptyStore({ ostrel_open_conversations: [{ id: 'c', messages: [message] }] });
  // Two unconfirmed changes, a message and a title; the request is expected to carry the words of
  // the message alone, without its role, time or image data.
  const unconfirmed = { 'ostrel_open_conversations/c/messages/m': '', 'ostrel_open_conversations/c/title': '' };
  vi.spyOn(parts.outbox, 'unconfirmed').mockReturnValue(unconfirmed);
  await save();
  // The page is shared with the tests below, so the filters are put back.
  fillSelect(byId<HTMLSelectElement>('logTagSelect'), [{ value: '', label: '' }], '');
  byId<HTMLInputElement>('logSearchInput').value = '';
  byId<HTMLInputElement>('logHideChat').checked = false;

  const query = new URLSearchParams({ level: 'INFO', tags: 'Chat', search: '了', limit: '3000' });
  // The server leaves out what was said. It can't know yet what this page hasn't saved.
  const body = JSON.stringify({ unsaved: [words] });
  expect(ask).toHaveBeenLastCalledWith(`${ROUTES.talkLog}?${query}`, expect.objectContaining({ body }));
  expect(names).toEqual(['didevurude-log-20250314-093005.txt']);
  expect(said).toEqual(['已导出 didevurude-log-20250314-093005.txt（2 条）']);
  // The stub doesn't filter, so the line of Store appears despite the chosen tag. ERROR is cut to
  // four letters, an empty `loc` takes its brackets and colon with it, and the last '' stands for
  // the final line break.
  expect((await blobs[0]!.text()).split('\n')).toEqual([
    'DidevuRude 运行日志导出',
    '导出时间：2025-03-14 09:30:05.042',
    expect.stringMatching(/^版本：v\d+\.\d+\.\d+$/),
    `环境：${navigator.userAgent}`,
    '条数：2（过滤：级别≥INFO，模块=Chat，关键词=了，已排除对话）',
    '――――――――――――――――――――――――――',
    '[2025-03-14 09:30:05.042] [Store] [WARN] [store:120]: <满了>',
    '[2025-03-14 09:30:05.042] [Chat] [ERRO] 坏了',
    '  第二行',
    '',
  ]);
});

const NAME = 'didevurude-log-20250314-093005.txt';
/**
 * The browser's own save dialog rejects with an error of this name when the user closes it.
 */
const cancelled = Object.assign(new Error(), { name: 'AbortError' });

// The order of the attempts is the phone's dialog, the folder for downloads, the app's cache and
// then the browser's way. Cancelling ends the export at once, while a dialog that answers with a
// text has it shown before the next attempt.
test.for<[string, string[], string[], { picked?: object; refused?: string[]; browser?: Error }]>([
  ['saved where the user chose', [], ['已保存到所选位置（2 条）'], { picked: { ok: true } }],
  ['cancelled', [], ['已取消导出'], { picked: { reason: 'cancelled' } }],
  [
    'without a picker, in the folder for downloads',
    [`EXTERNAL_STORAGE/Download/${NAME}`],
    ['没有选择器', `已保存到「下载」文件夹：${NAME}（2 条）`],
    { picked: { text: '没有选择器' } },
  ],
  [
    'where that folder is closed, in the cache',
    [`EXTERNAL_STORAGE/Download/${NAME}`, `CACHE/log-exports/${NAME}`],
    [`已导出到应用缓存：log-exports/${NAME}（公共下载不可写：不许写）`],
    { refused: ['EXTERNAL_STORAGE'] },
  ],
  [
    'where both are closed, the next way gets its turn',
    [`EXTERNAL_STORAGE/Download/${NAME}`, `CACHE/log-exports/${NAME}`],
    ['已取消导出'],
    { refused: ['EXTERNAL_STORAGE', 'CACHE'], browser: cancelled },
  ],
])('on the phone: %s', async ([, written, told, { picked, refused = [], browser }]) => {
  const places: string[] = [];
  phone.picker = picked ? { saveText: async () => picked } : null;
  phone.files = {
    async writeFile({ directory, path }) {
      // Noted before the refusal, so that failed attempts show up in `places` too.
      places.push(`${directory}/${path}`);
      if (refused.includes(directory)) throw new Error('不许写');
    },
  };
  if (browser) vi.stubGlobal('showSaveFilePicker', () => Promise.reject(browser));
  await save();
  expect(places).toEqual(written);
  expect(said).toEqual(told);
});

// 1,048,576 characters of three bytes each make 3 MiB in UTF-8. The dialog's error isn't shown to
// the user, as the folder for downloads takes the file after all.
test('a log that is too long for the phone’s dialog is saved in pieces', async () => {
  const pieces: string[] = [];
  const add = async ({ data }: { data: string }) => void pieces.push(data);
  phone.picker = { saveText: () => Promise.reject(new Error('太长')) };
  phone.files = { writeFile: add, appendFile: add };
  answer = async () => Response.json({ ok: true, entries: [{ ...entries[0]!, message: '长'.repeat(1_048_576) }] });
  await save();
  expect(said).toEqual([`已保存到「下载」文件夹：${NAME}（1 条）`]);
  expect(pieces.length).toBeGreaterThan(1);
});

// An empty result, a reply that isn't JSON and a lost connection each lead to a single message of
// their own.
test.for<[string, () => Promise<Response>]>([
  ['当前过滤下没有日志可导出', async () => Response.json({ ok: true, entries: [] })],
  ['导出失败：日志服务不可用', async () => new Response('<html>', { status: 502 })],
  ['导出失败：没有回应（服务没在运行？）', () => Promise.reject(new TypeError('Failed to fetch'))],
])('no file: %s', async ([text, given]) => {
  answer = given;
  await save();
  expect(said).toEqual([text]);
});
