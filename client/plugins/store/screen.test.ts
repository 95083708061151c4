/*
 * Uses the market as a user does, through its cards, search field and platform buttons, and
 * compares the words that the page shows. A stubbed `fetch` answers from `sources` for the stores
 * and from `server` for the installed plug-ins. The panel and the screen are started once, so the
 * tests share the page and the tasks, which `beforeEach` resets. `sources` isn't reset: each test
 * sets its own store before it opens the market.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { install, standInForBrowser, uninstallAll } from '../../../test/plugin-browser.ts';
import { closeOverlay, openOverlay, view } from '../../state/view.ts';
import { byId } from '../../ui/elements.ts';
import { OstrelMods } from '../host/index.ts';
import { startPluginPanel } from '../panel/index.ts';
import { marketIndex, saveIndexUrl } from './catalog/index.ts';
import { refreshModsList } from './installed.ts';
import { openMarket, refreshMarketList, startMarketScreen } from './screen.ts';
import { dlDropFinished, dlStop, dlTaskNew, dlTaskPatch, dlTasks, installNews } from './tasks.ts';

const BUILT_IN = 'http://localhost:3999/store/index.json';

/** What the sources answer, by address. */
const sources = new Map<string, (request?: RequestInit) => Response | Promise<Response>>();
const store = (...plugins: object[]) => sources.set(BUILT_IN, () => Response.json({ plugins }));
const server = { plugins: [] as object[] };
const words = (element: Element | null) => element?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
const hint = () => words(byId('marketHint'));
const list = () => words(byId('marketList'));
/**
 * Looked up anew on each call, as the list may have been drawn again since the last one.
 */
const card = (name: string) => byId('marketList').querySelector(`article[aria-label="${CSS.escape(name)}"]`)!;
const names = () => [...byId('marketList').querySelectorAll('article')].map((each) => each.getAttribute('aria-label'));
const button = (name: string) => card(name).querySelector('button')!;
const search = byId('marketSearch') as HTMLInputElement;
function type(text: string) {
  search.value = text;
  search.dispatchEvent(new Event('input'));
}

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  standInForBrowser();
  // Kept from before the stub takes its place, or the fallback below would call itself.
  const files = fetch;
  vi.stubGlobal('fetch', async (address: string, request?: RequestInit) => {
    if (address === '/api/plugins') return Response.json({ ok: true, ...server });
    return sources.get(address)?.(request) ?? files(address);
  });
  startPluginPanel();
  startMarketScreen();
});

beforeEach(() => {
  openOverlay('settings');
  uninstallAll();
  server.plugins = [];
  saveIndexUrl('');
  // A task outlives the test that began it. One that a test left unfinished is marked as done
  // first, so that it counts as finished when those are dropped.
  for (const task of dlTasks.values()) dlTaskPatch(task, { phase: 'done' });
  dlDropFinished();
  search.value = '';
});

/**
 * The notice has to be there at once, before the source has answered. The list is complete when it
 * has gone.
 */
async function open() {
  openMarket();
  expect(list()).toBe('正在读取商店索引…');
  await vi.waitFor(() => expect(list()).not.toContain('正在读取'));
}

test('a card says what the store has, and what the user has to do', async () => {
  const hostile = '<img src=x onerror=alert(1)>';
  store(
    {
      id: 'new',
      name: '星空',
      version: '2',
      description: `**会动** ${hostile} [x](javascript:alert)`,
      depends: ['off'],
    },
    { id: 'old', version: '2', platform: 'mobile', sizeBytes: 2 ** 21, depends: ['off', 'gone'] },
    { id: 'same', version: '1', kind: 'resource', prerequisite: false },
    { id: 'off', version: '1' },
    { id: 'evil', name: hostile },
  );
  // All three are installed as version 1. The store has version 2 of `old`, which makes it an
  // update, and the same version of the other two.
  server.plugins = ['old', 'same', 'off'].map((id) => install({ id, version: '1' }, {}));
  await OstrelMods.loadAll();
  await open();
  // The bold marks and the link are resolved to their plain words, while the HTML tag stays
  // visible as text.
  expect(words(card('星空'))).toBe(`星 星空 v2 界面 安装 会动 ${hostile} x 依赖：off`);
  // Plug-ins that are merely off are switched on together with this one.
  expect(words(card('old'))).toBe(
    'o old v2 手机 界面 可更新 更新 依赖：off、gone 缺依赖：gone（未安装） —— 先把它装上并打开开关 包大小 2.0 MB',
  );
  expect(words(card('same'))).toBe('s same v1 公共资源 已安装 已安装');
  // The same tag is also the whole name of `evil`, so this covers names as well as descriptions.
  expect(byId('marketList').querySelector('img, [href^="javascript"]')).toBeNull();
  expect(hint()).toBe(`共 5 个扩展包（其中 1 个是前置扩展）。装完回到「插件」栏打开开关才会生效。（源：${BUILT_IN}）`);
});

test('the search and the platforms filter what is there', async () => {
  store({ id: 'a', platform: 'mobile', depends: ['base'] }, { id: 'b', platform: 'desktop' }, { id: 'base' });
  await open();
  // Spaces around the words and capitals don't matter. `a` is found because it depends on `base`.
  type(' BASE ');
  expect(names()).toEqual(['a', 'base']);
  expect(hint()).toContain('共 3 个扩展包，筛选出 2 个。');
  const press = (platform: string) =>
    byId('marketPlatformPills').querySelector<HTMLElement>(`[data-platform=${platform}]`)!.click();
  press('desktop');
  // Both filters apply together: `a` is for phones, and `b` doesn't match the search. `base` names
  // no platform and passes for each of them.
  expect(names()).toEqual(['base']);
  search.value = 'wu';
  // While an input method is still composing, the field holds unfinished text, which must not
  // filter the list.
  search.dispatchEvent(new InputEvent('input', { isComposing: true }));
  expect(names()).toEqual(['base']);
  search.value = 'nowhere';
  search.dispatchEvent(new Event('compositionend'));
  expect(list()).toBe('没有匹配「nowhere」的扩展包。');
  expect(hint()).toBe('共 3 个扩展包，当前筛选出 0 个。换个分类或换个词试试。');
  type('');
  // The chosen platform outlasts the search, so `a` is still left out.
  expect(names()).toEqual(['b', 'base']);
  const pills = [...byId('marketPlatformPills').querySelectorAll('button')];
  expect(pills.map(({ ariaPressed }) => ariaPressed)).toEqual(['false', 'false', 'true']);
});

test('a card is busy while its plug-in is installed, and usable again after a stop', async () => {
  store({ id: 'a', downloadUrl: 'a.zip' }, { id: 'b' });
  const isBusy = (name: string) => button(name).getAttribute('aria-disabled') === 'true';
  // This download never arrives. It only ends by the abort signal, which keeps the install running
  // until the test stops it.
  sources.set(
    'http://localhost:3999/store/a.zip',
    (request) =>
      new Promise((_, reject) =>
        request!.signal!.addEventListener('abort', () => reject(request!.signal!.reason as Error)),
      ),
  );
  await open();
  button('a').focus();
  button('a').click();
  await vi.waitFor(() => expect(isBusy('a')).toBe(true));
  // The busy button must keep the focus, or someone who uses the keyboard would lose their place.
  expect(document.activeElement).toBe(button('a'));
  // The search takes the card of `a` away and brings it back in the middle of the install. The
  // card must be busy again, and the second press must not begin another task.
  type('b');
  type('');
  expect(isBusy('b')).toBe(false);
  button('a').click();
  const [task, ...others] = dlTasks.values();
  expect(others).toEqual([]);
  dlTaskPatch(task!, { phase: 'download', got: 42, tot: 100 });
  await vi.waitFor(() => expect(words(button('a'))).toBe('下载 42%'));
  // Without a known total there is no percentage, so the amount is shown instead: 2048 bytes are 2
  // KB.
  dlTaskPatch(task!, { got: 2048, tot: 0 });
  await vi.waitFor(() => expect(words(button('a'))).toBe('下载 2 KB'));
  // The stop aborts the request above, whose rejection ends the install as stopped rather than
  // failed.
  dlStop(task!);
  await vi.waitFor(() => expect([words(button('a')), isBusy('a')]).toEqual(['安装', false]));
  expect(hint()).toContain('已停止安装 a。');
});

test('the latest news of an install stays until the user looks for something else', async () => {
  store({ id: 'a' });
  await open();
  const task = dlTaskNew(marketIndex().entries[0]!);
  dlTaskPatch(task, { phase: 'download', warning: '商店里没有 x。' });
  installNews.call({ text: '正在下载 a …', tone: 'dim' });
  await vi.waitFor(() => expect(hint()).toBe('商店里没有 x。正在下载 a …'));
  type('a');
  // Typing replaces the news with the count, but the warning stays as long as the install is under
  // way.
  expect(hint()).toMatch(/^商店里没有 x。共 1 个/);
  dlTaskPatch(task, { phase: 'done' });
  installNews.call({ text: '✅ 已安装 a。', tone: 'ok' });
  // Once the task is done, its warning no longer precedes the news.
  await vi.waitFor(() => expect(hint()).toBe('✅ 已安装 a。'));
  installNews.call({ text: '正在下载 b …', tone: 'dim' });
  await vi.waitFor(() => expect(hint()).toBe('正在下载 b …'));
  type('');
  expect(hint()).toMatch(/^共 1 个/);
});

test('the page tells which source it has read, or why there is none', async () => {
  const own = 'https://own.example/index.json';
  store({ id: 'built-in' });
  await open();
  // Held back until the test releases it, so that the notice can be seen while the source has yet
  // to answer.
  const refused = Promise.withResolvers<Response>();
  sources.set(own, () => refused.promise);
  saveIndexUrl(own);
  const refreshed = refreshMarketList();
  expect(list()).toBe('正在读取商店索引…');
  refused.resolve(new Response('', { status: 404 }));
  await refreshed;
  expect(names()).toEqual(['built-in']);
  // The list comes from the built-in store now, so the hint has to say both why the user's own
  // failed and which one is shown.
  expect(hint()).toMatch(/^你填的商店源读不了：HTTP 404，现在用的是内置商店。共 1 个.*（源：http:\/\/localhost:3999/);

  // The failure isn't held against the source: the next refresh asks it again, and its list
  // replaces the built-in one.
  sources.set(own, () => Response.json({ plugins: [{ id: 'own' }] }));
  await refreshMarketList();
  expect([names(), hint()]).toEqual([['own'], expect.stringMatching(/^共 1 个.*（源：https:\/\/own\.example/)]);

  // With both sources failing, nothing of the earlier list may remain.
  for (const url of [own, BUILT_IN]) sources.set(url, () => new Response('', { status: 500 }));
  await refreshMarketList();
  expect(list()).toBe('');
  expect(hint()).toBe('商店索引读取失败：HTTP 500。检查网络，或把下面的「商店源」改成可用的索引地址。');
});

test('closing it leads back to the settings, to the switch of what was installed', async () => {
  store({ id: 'a' });
  await open();
  server.plugins = [install({ id: 'a' }, {})];
  // Stands for an install that ended while the market was open: the server lists `a` from now on.
  await refreshModsList();
  byId('marketClose').click();
  expect(view.overlay).toBe('settings');
  expect(document.activeElement?.getAttribute('aria-label')).toBe('启用 a');
  // This time no settings lie beneath the market, so closing it must not open them.
  closeOverlay();
  openMarket();
  byId('marketClose').click();
  expect(view.overlay).toBeNull();
});
