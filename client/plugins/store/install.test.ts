import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { zip } from '../../../store/zip.ts';
import { install as put, standInForBrowser, uninstall, uninstallAll } from '../../../test/plugin-browser.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { Store } from '../../platform/store/index.ts';
import { openOverlay } from '../../state/view.ts';
import { byId, elements } from '../../ui/elements.ts';
import { OstrelMods } from '../host/index.ts';
import { startPluginPanel } from '../panel/index.ts';
import { fetchMarketIndex, marketIndex } from './catalog/index.ts';
import { updateCandidatesOf } from './catalog/rules.ts';
import { dlResume, install, installFromMarket } from './install.ts';
import { installedMap, refreshModsList } from './installed.ts';
import { dlUninstall } from './removal.ts';
import {
  dlDropFinished,
  dlStop,
  dlTaskNew,
  dlTaskPatch,
  dlTasks,
  installNews,
  isUpdating,
  tasksChanged,
} from './tasks.ts';
import { pendingUpdates, updateModsBatch } from './updates.ts';

/** What the store offers, by id. */
const NAMES: Record<string, string> = { jia: '甲', yi: '乙', bing: '丙', ding: '丁', wu: '戊', ji: '己', geng: '庚' };
/**
 * Each entry is spread last, so that its own `downloadUrl: undefined` wins over the default
 * address: that makes `ji` the plug-in without one. `absent` is needed by `wu` but must stay out
 * of this list.
 */
const STORE = [
  { id: 'jia', depends: ['yi', 'bing'] },
  { id: 'yi' },
  { id: 'bing' },
  { id: 'ding', depends: ['bing'] },
  { id: 'wu', depends: ['absent'] },
  { id: 'ji', downloadUrl: undefined },
  { id: 'geng', depends: ['yi', 'ji'] },
].map((entry) => ({
  name: NAMES[entry.id],
  version: '2.0',
  downloadUrl: `https://store.test/${entry.id}.zip`,
  ...entry,
}));

/** Requests so far: "GET yi" for a download, "POST yi" for an install, "DELETE yi". */
const asked: string[] = [];
/** Called before a request is answered. What it returns, if anything, is the answer. */
let before: (request: string) => unknown;

/**
 * Puts in version 2.0, the same as in the store, so the plug-in doesn't count as an update
 * afterwards. The table of installs calls it directly for what is already there, which leaves no
 * trace in `asked`.
 */
async function installedByServer(id: string) {
  const manifest = { id, name: NAMES[id], version: '2.0', after: STORE.find((entry) => entry.id === id)!.depends };
  put(manifest, { 'index.js': `OstrelMods.register("${id}", () => ({}))` });
  return Response.json({ ok: true, id });
}

beforeAll(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  standInForBrowser();
  // Must be taken before the global is replaced: the replacement falls back on it, and would
  // otherwise call itself without end.
  const files = fetch;
  vi.stubGlobal('fetch', async (address: string, { method = 'GET', signal }: RequestInit = {}) => {
    if (address.endsWith('/store/index.json')) return Response.json({ plugins: STORE });
    if (address === '/api/plugins') {
      // Only the delay counts here. The list is answered from the installed files whatever
      // `before` returns, and isn't noted in `asked`.
      await before('LIST');
      const { plugins } = await (await files('/mods/index.json')).json();
      return Response.json({ ok: true, plugins });
    }
    // Takes the last word of the address, without version and ending: both "/yi.zip" and
    // "/yi-2.0.zip" give "yi". A plug-in's own files would match as well ("/mods/yi/index.js"
    // gives "js"), hence the check for "/mods/" below.
    const id = /(\w+)(-2\.0)?(\.zip)?$/.exec(address)?.[1];
    if (!id || address.startsWith('/mods/')) return files(address);
    const request = `${method} ${id}`;
    // One download may ask several times: after a 404 to the probe, the whole file is requested
    // from the same address. Repeats in a row count once.
    if (asked.at(-1) !== request) asked.push(request);
    // The signal has to end the wait, too: some tests stop an install while its request is held
    // and never release it.
    const answer = await unlessStopped(signal, async () => before(request));
    // Anything else, such as the `false` of a condition that didn't match or the undefined of a
    // released hold, leads to the usual answer below.
    if (answer instanceof Response) return answer;
    // The status is 200 and not 206, so the answer to the probe is already taken as the whole
    // package.
    if (method === 'GET') return new Response(zip({ 'index.js': id }));
    if (method === 'POST') return installedByServer(id);
    uninstall(id);
    return Response.json({ ok: true });
  });
  startPluginPanel();
  openOverlay('settings');
});

beforeEach(async () => {
  // Comes first, because the requests for the list further down call `before`, which has no value
  // until the first test.
  before = () => {};
  uninstallAll();
  dlDropFinished();
  await Promise.all([fetchMarketIndex(), refreshModsList()]);
  asked.length = 0;
});
const entry = (id: string) => marketIndex().entries.find((each) => each.id === id)!;
/**
 * In the order in which the tasks were added, as a Map keeps it. The trim is for tasks without a
 * note, which read "甲 prep".
 */
const tasks = () => [...dlTasks.values()].map(({ plugin, phase, note }) => `${plugin.name} ${phase} ${note}`.trim());
/**
 * The first task, even when there are more. Tests with two installs use it to get at the one that
 * was started earlier.
 */
const theOnly = () => [...dlTasks.values()][0]!;
const installed = () => [...installedMap().keys()].sort();

/** Agrees to what the page asks, and returns what it has asked or told. */
async function confirm() {
  // A dialog that is still fading out counts as closed. Waiting for that after the click keeps the
  // next `confirm` from taking this dialog for its own.
  const isOpen = () => !elements.customModal!.matches('.hidden, .animate-overlay-out');
  await expect.poll(isOpen).toBe(true);
  const text = elements.customModalMessage!.textContent;
  elements.customModalConfirmBtn!.click();
  await expect.poll(isOpen).toBe(false);
  return text;
}

/** Holds the answer to this request back until the returned function is called. */
function hold(request: string) {
  // Assigned before `hold` returns, since a promise runs its executor at once.
  let release!: () => void;
  const released = new Promise<void>((resolve) => (release = resolve));
  // Takes the place of any earlier `before`, so one kind of request is held at a time. A request
  // that already waits keeps waiting when `before` is replaced again; only the release or its
  // signal ends it.
  before = (each) => each === request && released;
  return release;
}

// The counter in the steps includes the plug-in itself: `jia` with two missing dependencies makes
// three packages, and with both already there it is alone and has no counter. A missing address
// fails in `prep`, before any download, even when it is a dependency's. A dependency that the
// store lacks doesn't stop the install, but leaves a warning.
test.each<{ what: string; of: string; given?: string[]; refuses?: string; steps: string[]; news: string }>([
  {
    what: 'of a plug-in alone',
    of: 'yi',
    steps: ['prep', 'download 乙', 'install 乙', 'done 已安装，在「插件」栏打开开关就能用'],
    news: '✅ 已安装 乙，在「插件」栏打开开关就能用。',
  },
  {
    what: 'with all that it needs',
    of: 'jia',
    steps: [
      'prep',
      'download （1/3）乙',
      'install （1/3）乙',
      'download （2/3）丙',
      'install （2/3）丙',
      'download （3/3）甲',
      'install （3/3）甲',
      'done 已安装，在「插件」栏打开开关就能用（含依赖 乙、丙）',
    ],
    news: '✅ 已安装 甲（含依赖 乙、丙），在「插件」栏打开开关就能用。',
  },
  {
    what: 'with what it needs already there',
    of: 'jia',
    given: ['yi', 'bing'],
    steps: ['prep', 'download 甲', 'install 甲', 'done 已安装，在「插件」栏打开开关就能用'],
    news: '✅ 已安装 甲，在「插件」栏打开开关就能用。',
  },
  {
    what: 'with a package that the server refuses',
    of: 'jia',
    refuses: 'POST bing',
    steps: [
      'prep',
      'download （1/3）乙',
      'install （1/3）乙',
      'download （2/3）丙',
      'install （2/3）丙',
      'error 磁盘空间不足',
    ],
    news: '安装失败：磁盘空间不足',
  },
  {
    what: 'with something that the store lacks',
    of: 'wu',
    steps: ['prep', 'download 戊', 'install 戊', 'done 已安装，但它需要的插件还不齐（见它的卡片）'],
    news: '✅ 已安装 戊，但它需要的插件还不齐（见它的卡片）。',
  },
  {
    what: 'without an address',
    of: 'ji',
    steps: ['prep', 'error 索引里这条没有 downloadUrl'],
    news: '安装失败：索引里这条没有 downloadUrl',
  },
  {
    what: 'with something needed that has no address',
    of: 'geng',
    steps: ['prep', 'error 索引里这条没有 downloadUrl：己'],
    news: '安装失败：索引里这条没有 downloadUrl：己',
  },
])('an install $what', async (example) => {
  for (const id of example.given ?? []) await installedByServer(id);
  before = (request) =>
    request === example.refuses && Response.json({ ok: false, message: '磁盘空间不足' }, { status: 400 });
  const steps: string[] = [];
  const news: string[] = [];
  const endings = [
    tasksChanged.add(() => {
      const { phase, note } = theOnly();
      const step = `${phase} ${note}`.trim();
      // Tasks also report changes that touch neither phase nor note, such as progress, so equal
      // steps in a row are folded into one.
      if (steps.at(-1) !== step) steps.push(step);
    }),
    installNews.add(({ text }) => news.push(text)),
  ];
  const isDone = await installFromMarket(entry(example.of));
  for (const end of endings) end();
  expect(steps).toEqual(example.steps);
  expect(news.at(-1)).toBe(example.news);
  expect(isDone).toBe(example.steps.at(-1)!.startsWith('done'));
  expect(theOnly().warning).toBe(
    example.of === 'wu' ? '注意：戊 依赖的 absent 在商店里找不到，装完可能无法加载。' : '',
  );
});

test.each([
  ['GET yi', []],
  ['POST yi', []],
  ['GET bing', ['yi']],
  ['POST jia', ['bing', 'yi']],
])('stopped at %s, an install goes on where it was', async (moment, done) => {
  before = (request) => request === moment && dlStop(theOnly());
  expect(await installFromMarket(entry('jia'))).toBe(false);
  expect(tasks()).toEqual(['甲 stopped 已停止；点「继续」接着装，已装好的包不会重下']);
  await expect.poll(installed).toEqual(done);
  before = () => {};
  // From here on, `asked` holds only what the resumed install requests, which must not include
  // packages that are already in.
  asked.length = 0;
  dlResume(theOnly());
  await expect.poll(() => theOnly().phase).toBe('done');
  expect(installed()).toEqual(['bing', 'jia', 'yi']);
  for (const id of done) expect(asked).not.toContain(`GET ${id}`);
});

test('a stopped install goes on at the next press, however slow the server is then', async () => {
  before = (request) => request === 'GET yi' && dlStop(theOnly());
  const endings: (() => void)[] = [];
  // From the stop on, the list is held back. Every notice in that phase makes a new hold, so each
  // release is collected and called at the end.
  endings.push(tasksChanged.add(() => theOnly().phase === 'stopped' && endings.push(hold('LIST'))));
  void installFromMarket(entry('yi'));
  await expect.poll(() => theOnly().phase).toBe('stopped');
  dlResume(theOnly());
  // Checked without waiting: the press has to show at once, while the list is still held.
  expect(theOnly().phase).toBe('prep');
  for (const end of endings) end();
  await expect.poll(() => theOnly().phase).toBe('done');
});

test('what two installs need is downloaded once, and a second press starts no second install', async () => {
  const release = hold('GET bing');
  const both = [installFromMarket(entry('ding')), installFromMarket(entry('jia')), installFromMarket(entry('bing'))];
  install(entry('ding'));
  // `jia` has installed 乙 by now and waits at its second package. Three rows for four presses show
  // that the repeated one was dropped.
  await expect
    .poll(tasks)
    .toEqual(['丁 download （1/2）丙', '甲 prep （2/3）等另一个安装装好 丙 …', '丙 prep 等另一个安装装好 丙 …']);
  release();
  expect(await Promise.all(both)).toEqual([true, true, true]);
  expect(asked.filter((request) => request === 'POST bing')).toHaveLength(1);
  expect(installed()).toEqual(['bing', 'ding', 'jia', 'yi']);
});

test('an install goes on when the one that it has waited for is stopped', async () => {
  // The release is thrown away on purpose: only the stop can end this download.
  hold('GET bing');
  const first = installFromMarket(entry('ding'));
  await expect.poll(() => asked).toContain('GET bing');
  const second = installFromMarket(entry('bing'));
  await expect.poll(() => tasks()[1]).toContain('等另一个安装');
  // The second install now has to fetch 丙 itself, and this request must be answered.
  before = () => {};
  dlStop(theOnly());
  expect(await Promise.all([first, second])).toEqual([false, true]);
  expect(installed()).toEqual(['bing']);
});

/** Installs version 1 of these plug-ins, the first of them running. */
async function haveOld(...ids: string[]) {
  for (const [at, id] of ids.entries())
    put(
      { id, name: NAMES[id], version: '1.0', defaultEnabled: at === 0 },
      {
        'index.js': `OstrelMods.register("${id}", () => ({}))`,
      },
    );
  await OstrelMods.reload();
  await refreshModsList();
}

// These old manifests name no dependencies, so the order 乙, 丙, 甲 comes from the store's entries. 甲
// is updated although 丙 fails, since the old 丙 is still there. Only 甲 was running and needs a
// reload; 乙 is switched off, so its note names the switch.
test('updates come one after another, what others need first, and those that failed stay pending', async () => {
  await haveOld('jia', 'yi', 'bing');
  expect(byId('modsUpdateText').textContent).toBe('发现 3 个可更新：乙 v1.0 → v2.0、丙 v1.0 → v2.0、甲 v1.0 → v2.0');
  before = (request) => request === 'GET bing' && new Response('', { status: 404 });
  byId('modsUpdateAllBtn').click();
  expect(await confirm()).toBe(
    '将用商店里的版本覆盖安装 3 个插件：\n\n「乙」v1.0 → v2.0\n「丙」v1.0 → v2.0\n「甲」v1.0 → v2.0\n\n覆盖会替换整个插件目录，原有文件不保留。',
  );
  const hint = () => byId('modsHint').textContent;
  await expect.poll(hint).toBe('已更新 2 个，1 个失败 —— 原因见右下角下载悬浮窗');
  expect(tasks()).toEqual([
    '乙 done 已安装，在「插件」栏打开开关就能用',
    expect.stringMatching(/^丙 error .*404/),
    // The old code goes on until the page is loaded anew.
    '甲 done 已安装，刷新页面后生效',
  ]);
  expect(byId('modsUpdateText').textContent).toBe('发现 1 个可更新：丙 v1.0 → v2.0');
  const offered = [...document.querySelectorAll<HTMLElement>('.mod-update-btn')];
  expect(offered.map((button) => button.closest<HTMLElement>('.mod-card')!.dataset.modId)).toEqual(['bing']);
  before = () => {};
  offered[0]!.click();
  await confirm();
  await expect.poll(hint).toBe('已更新 1 个插件');
  expect(byId('modsUpdateBar').classList.contains('hidden')).toBe(true);
});

test('an update whose package is older than the store says is offered once', async () => {
  await haveOld('yi');
  // Claims success but puts nothing in, so the installed manifest still says 1.0.
  before = (request) => request === 'POST yi' && Response.json({ ok: true, id: 'yi' });
  expect(pendingUpdates()).toHaveLength(1);
  await installFromMarket(entry('yi'));
  expect(pendingUpdates()).toEqual([]);
  expect(byId('modsUpdateBar').classList.contains('hidden')).toBe(true);
  // The store has something newer, or has put its package right.
  for (const change of [{ version: '2.1' }, { sha256: 'other' }])
    expect(updateCandidatesOf(installedMap(), [{ ...entry('yi'), ...change }])).toHaveLength(1);
  // `beforeEach` doesn't clear this key, and later tests need 乙 1.0 to be offered as an update
  // again.
  Store.removeItem('ostrel_market_packed');
});

test('a plug-in that the market is updating can’t be updated from its card, too', async () => {
  await haveOld('yi');
  const release = hold('GET yi');
  const update = installFromMarket(entry('yi'));
  await expect.poll(() => asked).toContain('GET yi');
  const button = document.querySelector<HTMLElement>('.mod-update-btn')!;
  expect(button.textContent.trim()).toBe('更新中…');
  button.click();
  release();
  await update;
  // The page asks nobody.
  expect(elements.customModal!.matches('.hidden, .animate-overlay-out')).toBe(true);
});

test('during an update run the user installs nothing else, and what they delete stays deleted', async () => {
  // Leaves a stopped row behind, for the attempt to resume it during the run.
  before = (request) => request === 'GET ding' && dlStop(theOnly());
  await haveOld('bing', 'yi');
  await installFromMarket(entry('ding'));
  const stopped = theOnly();
  const release = hold('GET yi');
  const run = updateModsBatch(pendingUpdates());
  await expect.poll(() => asked).toContain('GET yi');
  for (const press of [() => install(entry('wu')), () => dlResume(stopped)]) {
    press();
    expect(await confirm()).toBe('正在更新插件，等这一轮结束再安装。');
  }
  expect(tasks()).toEqual([expect.stringMatching(/^丁 stopped /), '乙 download 乙']);
  // Goes past the market, as if deleted elsewhere, while 丙 still waits for its turn in the run. It
  // is then skipped and has no entry in the result, not even a failed one.
  uninstall('bing');
  release();
  expect(await run).toEqual([{ id: 'yi', ok: true }]);
  expect(installed()).toEqual(['yi']);
});

test.each([
  ['in the settings', () => document.querySelector<HTMLElement>('[data-mod-id="yi"] .mod-del-btn')!.click()],
  ['in the row of an earlier install', () => void dlUninstall(theOnly())],
])('a plug-in that is deleted %s during its update stays deleted', async (_, remove) => {
  await haveOld('yi');
  // The second case needs a finished row to delete from, so one is made by hand before the run
  // starts.
  dlTaskPatch(dlTaskNew(entry('yi')), { phase: 'done' });
  const release = hold('GET yi');
  const run = updateModsBatch(pendingUpdates());
  await expect.poll(() => asked).toContain('GET yi');
  remove();
  await confirm();
  await expect.poll(() => asked).toContain('DELETE yi');
  // The package arrives only after the delete, so an install that ignored it would show up as
  // "POST yi".
  release();
  await run;
  expect(installed()).toEqual([]);
  expect(asked).not.toContain('POST yi');
});

test('an update run that breaks is over', async () => {
  await expect(updateModsBatch([{} as never])).rejects.toThrow(TypeError);
  // If this stayed true, later installs would be refused as they are during a run.
  expect(isUpdating()).toBe(false);
});

test('a plug-in is removed once the user has agreed, also when another device was faster', async () => {
  await installFromMarket(entry('yi'));
  const remove = async () => {
    // Not awaited yet: it goes on only after `confirm` has pressed the button.
    const done = dlUninstall(theOnly());
    expect(await confirm()).toBe('卸载插件「乙」？\n\n会把插件目录和安装包一起删掉；要再用得重新下载。');
    await done;
    return tasks();
  };
  const removed = ['乙 done 已卸载（依赖的公共资源包保留）'];
  const news: string[] = [];
  onTestFinished(installNews.add(({ text }) => news.push(text)));
  expect(await remove()).toEqual(removed);
  // Until now, the market has said that the plug-in is installed.
  expect(news).toEqual(['已卸载 乙（依赖的公共资源包保留）。']);
  expect(installed()).toEqual([]);
  // The code tells that the plug-in is already gone, which counts as removed. The 500 below has no
  // such code, so the task ends in an error with the server's message.
  before = () => Response.json({ ok: false, code: 'NO_PLUGIN', message: '没有找到' }, { status: 404 });
  expect(await remove()).toEqual(removed);
  before = () => Response.json({ ok: false, message: '文件被占用' }, { status: 500 });
  expect(await remove()).toEqual(['乙 error 卸载失败：文件被占用']);
});
