import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { install, standInForBrowser, uninstall } from '../../../test/plugin-browser.ts';
import { openOverlay } from '../../state/view.ts';
import { byId } from '../../ui/elements.ts';
import { OstrelMods } from '../host/index.ts';
import { setModEnabled } from '../host/switches.ts';
import { refreshModsList } from '../store/installed.ts';
import { startPluginPanel } from './index.ts';
import { uploadPackage } from './packages.ts';

/**
 * The "x" stands for the plug-in's id; `script` fills in the real one.
 */
const WORKS = { 'index.js': 'OstrelMods.register("x", () => ({}))' };
/**
 * Registers properly and throws only when the host starts it, so the error counts as the plug-in's
 * own.
 */
const BREAKS = { 'index.js': 'OstrelMods.register("x", () => { throw new Error("没有画布"); })' };

/**
 * Replaces only the first "x", which is enough as each source has it once.
 */
const script = (id: string, files: Record<string, string>) => ({
  'index.js': files['index.js']!.replace('"x"', `"${id}"`),
});
/**
 * Puts a plug-in's files in place, but tells neither host nor panel. `show` does that; a test that
 * calls `put` alone imitates files that changed behind their backs. The folder is named after the
 * id unless `dir` says otherwise.
 */
const put = (manifest: { id: string; [field: string]: unknown }, files = WORKS, dir = manifest.id) =>
  install(manifest, script(manifest.id, files), dir);

/** What the server answers at `/api/plugins…`. */
const answer = vi.fn<(address: string, request?: RequestInit) => Promise<Response>>();
const hint = () => byId('modsHint').textContent;
/**
 * Runs of white space become one space, so the expected strings don't depend on line breaks in the
 * templates.
 */
const words = (element: Element | null) => element?.textContent?.replace(/\s+/g, ' ').trim();
const card = (id: string) => document.querySelector(`.mod-card[data-mod-id="${id}"]`)!;
const toggle = (id: string) => card(id).querySelector<HTMLInputElement>('.mod-toggle')!;
const press = (id: string) => toggle(id).click();
/**
 * Ids in the order of the page, from the main list only: a plug-in that others need has its card
 * elsewhere and is missing here.
 */
const shown = () =>
  [...document.querySelectorAll<HTMLElement>('#modsList .mod-card')].map(({ dataset }) => dataset.modId);

beforeAll(() => {
  // The host's report in the log has its own tests.
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  standInForBrowser();
  const files = fetch;
  vi.stubGlobal('fetch', (address: string, request?: RequestInit) =>
    address.startsWith('/api/') ? answer(address, request) : files(address),
  );
  startPluginPanel();
  openOverlay('settings');
});

/**
 * What `beforeEach` has to clear away. A test that installs without `show` must add its plug-in
 * itself, unless the same id and folder are already here.
 */
const installed: ReturnType<typeof put>[] = [];
/** Installs these plug-ins, and shows them. */
async function show(...manifests: ReturnType<typeof put>[]) {
  installed.push(...manifests);
  // Stays in force for every API address until a test sets another answer, so requests that a test
  // doesn't care about get this list too.
  answer.mockImplementation(async () => Response.json({ ok: true, plugins: manifests, installResults: [] }));
  await OstrelMods.loadAll();
  await refreshModsList();
}

beforeEach(() => {
  // `splice(0)` empties the list and hands over what was in it. Files go by folder and the host's
  // memory by id, because the two can differ.
  for (const { id, dir } of installed.splice(0)) {
    uninstall(dir);
    OstrelMods.forget(id);
  }
  // One test switches everything off; without this the tests after it would load nothing.
  OstrelMods.setGloballyEnabled(true);
});

test('a card shows what has become of its plug-in', async () => {
  // Used as a description and as a name. It must show up as plain text, and the last check makes
  // sure that no image came of it.
  const hostile = '<img src=x onerror=alert(1)>';
  await show(
    put({ id: 'fine', name: '画师', version: '1.2', defaultEnabled: true, description: `**画画** ${hostile}` }),
    put({ id: 'broken', name: hostile, defaultEnabled: true }, BREAKS),
    put({ id: 'needy', defaultEnabled: true, after: ['absent'] }),
    put({ id: 'off', after: ['absent', 'base'] }),
    put({ id: 'base' }),
  );
  // The first character is the picture of a plug-in without an icon: 画 from 画师.
  expect(words(card('fine'))).toBe(`画 画师 v1.2 已加载 画画 ${hostile}`);
  expect(card('fine').querySelector('strong + *, .mod-text strong')).not.toBeNull();
  expect(words(card('broken'))).toBe(
    `< ${hostile} 加载失败 · 已自动停用 没有画布 已自动停用，软件其余功能不受影响。修好它之后把开关重新打开即可。`,
  );
  // The end of the pattern allows no further 「, so no second plug-in may be named.
  expect(words(card('needy'))).toMatch(/^n needy 前置插件不可用 已拒绝加载：前置插件「absent」未安装[^「]*$/);
  // The card names only what isn't switched on together with the plug-in.
  expect(words(card('off'))).toBe('o off 未启用 前置插件「absent」未安装 —— 需要先安装它');
  // A plug-in that broke is switched off, but one refused for want of another keeps its switch on.
  expect(['fine', 'broken', 'needy', 'off'].map((id) => toggle(id).checked)).toEqual([true, false, true, false]);
  expect(document.querySelector('.mod-card img')).toBeNull();
});

test('a plug-in that breaks while the panel is open shows it at once', async () => {
  await show(put({ id: 'a', defaultEnabled: true }));
  expect(words(card('a'))).toBe('a a 已加载');
  const fail = () => {
    throw new Error('又坏了');
  };
  // `guard` takes each throw, so the loop runs to its end and the last round reaches the limit.
  // The expected text has the number 5 written out and must follow if `faultLimit` changes.
  for (let time = 0; time < OstrelMods.faultLimit; time += 1) OstrelMods.guard('a', '点击', fail, null);
  await vi.waitFor(() => expect(toggle('a').checked).toBe(false));
  expect(words(card('a'))).toMatch(/^a a 加载失败 · 已自动停用 .*又坏了 已自动停用，.* 运行期已出错 5 次。$/);
});

test('switched off on another device, a plug-in says until when it runs here', async () => {
  await show(put({ id: 'a', defaultEnabled: true }));
  // Changes the switch without going through `OstrelMods.setEnabled`, so the plug-in goes on
  // running here, as it would after a press elsewhere.
  setModEnabled('a', false);
  await refreshModsList();
  expect(words(card('a'))).toBe('a a 已停用 · 刷新页面后生效');
});

test('deleted on another device, a plug-in is gone, unless it runs here', async () => {
  await show(put({ id: 'idle' }), put({ id: 'busy', defaultEnabled: true }));
  // The server no longer lists either plug-in. Only the running one keeps its card, as its code is
  // still at work in this page.
  answer.mockImplementation(async () => Response.json({ ok: true, plugins: [] }));
  await refreshModsList();
  expect(shown()).toEqual(['busy']);
});

test('what others need has its own place, by whatever name they call it', async () => {
  // `user` names one plug-in by folder and the other by id. Both count as needed, and the hidden
  // one joins them, which makes three.
  await show(
    put({ id: 'user', after: ['some-folder', 'by-id'] }),
    put({ id: 'in-folder' }, WORKS, 'some-folder'),
    put({ id: 'by-id' }),
    put({ id: 'shy', hidden: true }),
  );
  expect(shown()).toEqual(['user']);
  expect(words(byId('modsPrereqCount'))).toMatch(/^3 个/);
});

// Each row has a label, the id to press, what to install, a part of the expected hint, and whether
// the switch ends up on. The plug-ins come from a function because the table is built while tests
// are collected, before `beforeAll` has run; `put` must wait for the test itself.
test.each<[string, string, () => ReturnType<typeof put>[], string, boolean]>([
  ['one that works', 'a', () => [put({ id: 'a' })], '已启用 a（立即生效）', true],
  [
    'one that needs others',
    'a',
    () => [put({ id: 'a', after: ['b', 'c'] }), put({ id: 'b', name: '乙' }), put({ id: 'c', name: '丙' })],
    '已启用 a（立即生效），连同前置 乙、丙 一起打开',
    true,
  ],
  ['one that fails', 'a', () => [put({ id: 'a' }, BREAKS)], '没有启动 a：没有画布', false],
  [
    'one that lacks another',
    'a',
    () => [put({ id: 'a', after: ['b'] })],
    '没有启动 a：已拒绝加载：前置插件「b」未安装',
    false,
  ],
])('switched on: %s', async (_, id, installAll, news, isOn) => {
  await show(...installAll());
  press(id);
  await expect.poll(hint).toContain(news);
  expect(toggle(id).checked).toBe(isOn);
});

test('plug-ins that need each other go off with one press, and the user reads of both', async () => {
  await show(
    put({ id: 'a', after: ['b'], defaultEnabled: true }),
    put({ id: 'b', name: '乙', after: ['a'], defaultEnabled: true }),
  );
  // The dialog for deleting warns of the same dependence. It is cancelled, so both plug-ins are
  // still on when the switch is pressed.
  card('a').querySelector<HTMLElement>('.mod-del-btn')!.click();
  await expect.poll(() => byId('customModalMessage').textContent).toContain('「乙」 离不开它，会一起关闭。');
  byId('customModalCancelBtn').click();
  press('a');
  await expect.poll(hint).toBe('已停用 a（立即生效），连同 乙 一起关闭');
  expect([toggle('a').checked, toggle('b').checked]).toEqual([false, false]);
});

test('a plug-in that the host has not seen yet can be switched on', async () => {
  await show();
  // Installed after `show` has let the host look, so only the list learns of it. The card has no
  // state yet, and the press makes `switchMod` reload the host and try a second time.
  const manifest = put({ id: 'late' });
  installed.push(manifest);
  answer.mockImplementation(async () => Response.json({ ok: true, plugins: [manifest] }));
  await refreshModsList();
  expect(words(card('late'))).toBe('l late');
  press('late');
  await expect.poll(hint).toBe('已启用 late（立即生效）');
});

test('the last of two quick presses counts, and only that one is told of', async () => {
  await show(put({ id: 'a' }));
  // Collects each text that the hint line takes on, so that a message which is soon replaced is
  // noticed too.
  const told: (string | null)[] = [];
  const watched = { childList: true, characterData: true, subtree: true };
  new MutationObserver(() => told.push(hint())).observe(byId('modsHint'), watched);
  press('a');
  press('a');
  await expect.poll(hint).toBe('已停用 a（立即生效）');
  // Gives work left over from the first press time to finish; a late message of its own would then
  // show up in `told`.
  await OstrelMods.loadAll();
  expect(told).toEqual(['正在启动 a…', '已停用 a（立即生效）']);
  expect([toggle('a').checked, OstrelMods.list()[0]!.state]).toEqual([false, 'disabled']);
});

test('while all plug-ins are off, the panel says so and has the switch', async () => {
  // Must come before `show`, so that even `b`, which is on by default, isn't loaded until the main
  // switch is pressed.
  OstrelMods.setGloballyEnabled(false);
  await show(put({ id: 'a' }), put({ id: 'b', defaultEnabled: true }));
  expect(byId('modsAllOff').classList.contains('hidden')).toBe(false);
  press('a');
  await expect.poll(hint).toContain('没有启动 a：插件系统总开关已关闭');
  expect(toggle('a').checked).toBe(false);
  // The click fires the `change` event that the panel listens to, and the reload behind it starts
  // `b`.
  byId('modsGlobalToggle').click();
  await expect.poll(() => words(card('b'))).toBe('b b 已加载');
  expect(byId('modsAllOff').classList.contains('hidden')).toBe(true);
});

test('a plug-in’s folder is opened, also when another folder has the name of its id', async () => {
  // The folders are crossed over: had the panel sent the folder's name as the id, the request
  // would ask for `b`.
  await show(put({ id: 'a' }, WORKS, 'b'), put({ id: 'b' }, WORKS, 'a'));
  // Forgets the requests made by `show`, so that the last check sees just the one from the button.
  answer.mockClear();
  answer.mockImplementation(async () => Response.json({ ok: true, path: '/mods/b' }));
  card('a').querySelector<HTMLElement>('.mod-openfolder')!.click();
  await expect.poll(hint).toBe('已打开「a」的文件夹：/mods/b');
  expect(answer.mock.calls.map(([address]) => address)).toEqual(['/api/plugins/open-folder?id=a']);
});

test('an upload tells whether the new code runs, and else what to do', async () => {
  const file = new File(['zip'], 'a b.zip');
  const upload = async (reply: Response | Error) => {
    // Holds for one request, the upload itself. Requests that follow it get the list from `show`
    // again. An `Error` stands for a server that doesn't answer at all.
    answer.mockImplementationOnce(async () => (reply instanceof Error ? Promise.reject(reply) : reply));
    await uploadPackage(file);
    return hint();
  };
  await show(put({ id: 'a', defaultEnabled: true }));
  // A function, because the body of a `Response` can be read only once.
  const done = () => Response.json({ ok: true, id: 'a', message: '已安装 a（1 个文件）' });
  expect(await upload(done())).toBe('✅ 已安装 a（1 个文件），已加载生效');
  expect(answer.mock.calls.find(([address]) => address === '/api/plugins/install?name=a%20b.zip')?.[1]).toMatchObject({
    method: 'POST',
    headers: { 'Content-Type': 'application/zip' },
    body: file,
  });
  // Replaces the files while the earlier code of `a` already runs in the page, so the new version
  // has to wait for a refresh.
  put({ id: 'a', defaultEnabled: true, version: '2' });
  expect(await upload(done())).toBe('✅ 已安装 a（1 个文件）（刷新页面后生效）');
  expect(words(card('a'))).toBe('a a 已更新 · 刷新页面后生效');
  await show(put({ id: 'c', after: ['b'] }), put({ id: 'b' }));
  expect(await upload(Response.json({ ok: true, id: 'c' }))).toBe('✅ 已安装，在「插件」栏打开开关就能用');
  expect(await upload(Response.json({ ok: true, id: 'b' }))).toBe('✅ 已安装，需要它的插件会把它一起打开');
  // All that it needs is there and merely off.
  await show(put({ id: 'e', after: ['c'] }));
  expect(await upload(Response.json({ ok: true, id: 'e' }))).toBe('✅ 已安装，在「插件」栏打开开关就能用');
  // Only `d` lacks something directly. `f` needs `d`, and `g` needs `f`, so the gap has to be
  // found along the whole chain.
  await show(put({ id: 'd', after: ['absent'] }), put({ id: 'f', after: ['d'] }), put({ id: 'g', after: ['f'] }));
  for (const id of ['d', 'f', 'g'])
    expect(await upload(Response.json({ ok: true, id }))).toBe('✅ 已安装，但它需要的插件还不齐（见它的卡片）');
  // Three ways to fail: the server gives a reason, it answers with something other than JSON so
  // that only the status is left, or there is no answer.
  expect(await upload(Response.json({ ok: false, message: 'zip 为空' }, { status: 400 }))).toBe('安装失败：zip 为空');
  expect(await upload(new Response('<html>', { status: 502 }))).toBe('安装失败：HTTP 502');
  expect(await upload(new TypeError('Failed to fetch'))).toBe('安装失败：没有回应（服务没在运行？）');
});

test('of several refreshes, the last one asked for decides, and packages that fail are told of', async () => {
  await show();
  // One entry for each request, in order; calling it sends the answer. So the test decides when
  // each refresh ends.
  const replies: ((list: object[], failures?: object[]) => void)[] = [];
  answer.mockImplementation(
    () =>
      new Promise((resolve) => {
        replies.push((plugins, installResults = []) => resolve(Response.json({ ok: true, plugins, installResults })));
      }),
  );
  const first = refreshModsList();
  await expect.poll(() => replies).toHaveLength(1);
  // Both are asked for while the first is under way and share one further request, which is why
  // there are two replies in the end and not three.
  const later = [refreshModsList(), refreshModsList()];
  const [older, newer] = [put({ id: 'older' }), put({ id: 'newer' })];
  replies[0]!([older]);
  await first;
  expect(shown()).toEqual(['older']);
  await expect.poll(() => replies).toHaveLength(2);
  // Of the two packages only the one that failed may be counted and named in the hint.
  replies[1]!(
    [newer],
    [
      { zip: 'x.zip', ok: false, error: '已损坏' },
      { zip: 'y.zip', ok: true },
    ],
  );
  await Promise.all(later);
  expect(replies).toHaveLength(2);
  expect(shown()).toEqual(['newer']);
  expect(hint()).toBe('有 1 个 zip 安装失败：x.zip（已损坏）');
  const last = refreshModsList();
  await expect.poll(() => replies).toHaveLength(3);
  // No failures this time. The line still holds the message about them, so it is emptied.
  replies[2]!([newer]);
  await last;
  expect(hint()).toBe('');
});

test('the reader shows the text that was asked for last, or why there is none', async () => {
  await show(put({ id: 'a' }), put({ id: 'b' }));
  // Kept by address, so the answers can be sent in another order than the presses.
  const replies = new Map<string, (reply: object) => void>();
  answer.mockImplementation(
    (address) => new Promise((resolve) => replies.set(address, (reply) => resolve(Response.json(reply)))),
  );
  const read = (id: string) => card(id).querySelector<HTMLElement>('.mod-readme-btn')!.click();
  const shownText = () =>
    [byId('modReadmeTitle'), byId('modReadmeFile'), byId('modReadmeToc'), byId('modReadmeBody')].map(words);
  read('a');
  read('b');
  replies.get('/api/plugins/b/readme')!({ ok: true, name: 'README.md', text: '# b\n## `用法`\n<b>' });
  // The count of characters includes line breaks: 3 + 1 + 7 + 1 + 3 = 15.
  await expect.poll(shownText).toEqual(['b · 说明', 'README.md · 3 行 · 15 字', '在本页 用法', 'b 用法 <b>']);
  replies.get('/api/plugins/a/readme')!({ ok: true, text: 'late' });
  // The late answer must change nothing, so there is nothing to poll for. One turn of the timer
  // lets its promises settle before the check.
  await new Promise((later) => setTimeout(later));
  expect(shownText()[0]).toBe('b · 说明');
  read('a');
  // Checked without waiting: the text of `b` must be gone as soon as `a` is pressed, not when its
  // answer arrives.
  expect(shownText()).toEqual(['a · 说明', '', '', '正在读取…']);
  replies.get('/api/plugins/a/readme')!({ ok: false, message: '该插件没有 README 文件' });
  await expect
    .poll(shownText)
    .toEqual(['a · 说明', '', '', expect.stringMatching(/^该插件没有 README 文件。 插件作者可以/)]);
});
