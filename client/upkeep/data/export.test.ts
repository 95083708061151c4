/*
 * Runs the data section of the settings against a stubbed server and checks what the user reads:
 * the hint about the export and the box with the statistics. The stubs for fetch and object URLs
 * are in place before the section is started, which happens once, as the module loads. From then
 * on the tests share that section: each sets the server's reply, clicks or opens something, and
 * waits for the text.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { control } from '../../../test/controls.ts';
import { settingsSections } from '../../settings/frame/sections.ts';
import { startDataSection } from './section.ts';

const ask = vi.fn<(path: string, request?: RequestInit) => Promise<Response>>();
vi.stubGlobal('fetch', ask);
vi.stubGlobal('URL', Object.assign(URL, { createObjectURL: () => 'blob:x', revokeObjectURL() {} }));
startDataSection();

const saved = vi.fn();
// No download starts here: a click on a link just records the file name it would have been saved
// under.
vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
  saved(this.download);
});
// This forgets recorded calls but keeps the implementations, so clicks on links stay harmless in
// the next test.
afterEach(() => vi.clearAllMocks());

const hint = () => control('dataActionHint').textContent;
const answer = (reply: Response | Error) =>
  ask.mockImplementation(async (path) => {
    // The export first sends what is waiting, so requests to other paths need an answer of their
    // own. A response's body can be read once, and the prepared reply must be left for the export.
    if (path !== '/api/data/export') return Response.json({});
    if (reply instanceof Error) throw reply;
    return reply;
  });

test.for<[string, headers: Record<string, string>, name: unknown]>([
  ['the server’s own', { 'X-Backup-Filename': 'a.zip', 'Content-Disposition': 'filename=b.zip' }, 'a.zip'],
  ['the usual one', { 'Content-Disposition': 'attachment; filename="a b.zip"; x=1' }, 'a b.zip'],
  ['one by the time', {}, expect.stringMatching(/^didevurude-backup-\d{4}(-\d\d){5}\.zip$/)],
])('a backup is saved under a name: %s', async ([, headers, name]) => {
  // 1536 bytes are 1.5 KB, which the hint rounds to 2 KB.
  answer(new Response('x'.repeat(1536), { headers }));
  control('dataExportBtn').click();
  expect(hint()).toBe('导出中…');
  await vi.waitFor(() => expect(hint()).toMatch(/^已导出：.*（2 KB）$/));
  expect(saved).toHaveBeenCalledExactlyOnceWith(name);
});

test.for<[Response | Error, says: string]>([
  [new TypeError('Failed to fetch'), '导出失败：没有回应（服务没在运行？）'],
  [Response.json({ ok: false, message: '插件读不出来' }, { status: 500 }), '导出失败：插件读不出来'],
  [new Response('<html>', { status: 502 }), '导出失败：HTTP 502'],
  [new Response(''), '导出失败：服务端返回了空内容。若装了迅雷/FDM，请先关掉它的浏览器扩展再试。'],
])('a failed export says why, and saves nothing: %#', async ([reply, says]) => {
  answer(reply);
  control('dataExportBtn').click();
  await vi.waitFor(() => expect(hint()).toBe(says));
  expect(saved).not.toHaveBeenCalled();
});

test.for<[Response, says: string]>([
  [
    Response.json({ ok: true, dir: '<b>', counts: { characters: 3 } }),
    '数据位置：<b>人设卡 3 张 · 对话 0 个 · 记忆 0 条 · 插件 0 个 · 技能 0 个',
  ],
  [new Response('', { status: 401 }), '需要重新登录后才能读取数据统计。'],
  [new Response('', { status: 500 }), '读取数据统计失败（HTTP 500），请稍后重试。'],
  [Response.json({ ok: false }), '读取数据统计失败：服务端未返回统计'],
])('the settings say how much there is: %#', async ([reply, says]) => {
  ask.mockResolvedValue(reply);
  settingsSections.opened.call();
  await vi.waitFor(() => expect(control('dataStatusBox').textContent).toBe(says));
});
