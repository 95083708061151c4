/** Installs plug-ins from the store, each with all that it needs, one package after another; and updates them. */
import { unlessStopped } from '../../base/unless-stopped.ts';
import { installPackage } from '../host/requests.ts';
import type { MarketEntry } from './catalog/entry.ts';
import { marketIndex, fetchMarketIndex } from './catalog/index.ts';
import {
  notePacked,
  packageNameOf,
  resolveInstallOrder,
  statusOf,
  sortUpdateFirstDeps,
  updateCandidatesOf,
  type UpdateItem,
} from './catalog/rules.ts';
import { downloadZip } from './download.ts';
import { installedMap, refreshModsList, type InstalledMods, loadModsEntries, splitPrereqMods } from './installed.ts';
import {
  installNews,
  type News,
  dlTaskNew,
  dlTaskPatch,
  dlTaskRestart,
  type DownloadTask,
  runningTaskOf,
} from './tasks.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { port } from '../../base/port.ts';
import { OstrelMods } from '../host/index.ts';
import { registry } from '../host/registry.ts';

/** With a task that was stopped, it goes on. */
export function install(plugin: MarketEntry, stopped?: DownloadTask) {
  if (isUpdating()) void showCustomAlert('正在更新插件，等这一轮结束再安装。', '请稍候');
  // It may be on its way out, too.
  else if (!runningTaskOf(plugin.id)) void installFromMarket(plugin, stopped);
}

export const dlResume = (task: DownloadTask) => install(task.plugin, task);

const tell = (text: string, tone: News['tone'] = 'dim') => installNews.call({ text, tone });

/** The installs that run, by plug-in. Whoever wants the same one meanwhile shares it. */
const installs = new Map<string, Promise<boolean>>();

/** The packages on their way, by plug-in. Two installs may need the same one. */
const packages = new Map<string, Promise<void>>();

/** Whether all of it is installed now. The user reads everything else in the download panel. */
export function installFromMarket(plugin: MarketEntry, stopped?: DownloadTask): Promise<boolean> {
  const running = installs.get(plugin.id);
  if (running) return running;
  if (stopped) dlTaskRestart(stopped);
  const install = run(stopped ?? dlTaskNew(plugin)).finally(() => installs.delete(plugin.id));
  installs.set(plugin.id, install);
  return install;
}

async function run(task: DownloadTask): Promise<boolean> {
  const { name } = task.plugin;
  try {
    const needed = await installAll(task);
    const { state, advice } = await takeIntoUse(task.plugin.id);
    await noteOlder([...needed, task.plugin]);
    const along = needed.length > 0 ? `（含依赖 ${needed.map((entry) => entry.name).join('、')}）` : '';
    const runs = state === 'runs';
    const warning = state === 'failed' ? advice : task.warning;
    dlTaskPatch(task, { phase: 'done', note: (runs ? '已安装并已加载' : `已安装，${advice}`) + along, warning });
    tell(
      runs ? `✅ 已安装并已加载 ${name}${along}，已生效。` : `✅ 已安装 ${name}${along}，${advice}。`,
      state === 'failed' ? 'warn' : 'ok',
    );
    return true;
  } catch (error) {
    if (task.ctrl.signal.aborted) {
      dlTaskPatch(task, { phase: 'stopped', note: '已停止；点「继续」接着装，已装好的包不会重下' });
      tell(`已停止安装 ${name}。已装上的包保留，想续装再点一次安装。`, 'warn');
    } else {
      const { message } = error as Error;
      dlTaskPatch(task, { phase: 'error', note: message });
      tell(`安装失败：${message}`, 'danger');
    }
    // Some of the packages may be there by now. The user can go on at once, however long the server takes to answer.
    void refreshModsList();
    return false;
  }
}

/** What is still to be updated right after its installation always will be. */
async function noteOlder(entries: readonly MarketEntry[]) {
  const installed = installedMap();
  const older = entries.filter((entry) => statusOf(entry, installed) === 'update');
  for (const entry of older) notePacked(entry, installed.get(entry.id)!.version);
  if (older.length > 0) await refreshModsList();
}

/** Returns what was installed along with the plug-in itself. */
async function installAll(task: DownloadTask): Promise<MarketEntry[]> {
  const { plugin: main, ctrl } = task;
  const { entries } = marketIndex();
  const done = new Map<string, MarketEntry>();
  for (;;) {
    // Another device, or another install, may have brought or deleted some of it.
    await unlessStopped(ctrl.signal, refreshModsList);
    const installed = installedMap();
    const queue = resolveInstallOrder(main, entries, { has: (id) => done.has(id) || installed.has(id) });
    // Before the others are installed in vain.
    const lacking = queue.find((item) => !item.plugin.downloadUrl)?.plugin;
    if (lacking) throw new Error(`索引里这条没有 downloadUrl${lacking === main ? '' : `：${lacking.name}`}`);
    const { plugin, missingBehind } = queue[0]!;
    const count = done.size + queue.length;
    const prefix = count > 1 ? `（${done.size + 1}/${count}）` : '';
    const other = packages.get(plugin.id);
    if (other) {
      dlTaskPatch(task, { phase: 'prep', note: `${prefix}等另一个安装装好 ${plugin.name} …` });
      const [outcome] = await unlessStopped(ctrl.signal, () => Promise.allSettled([other]));
      if (outcome.status === 'fulfilled' && plugin === main) return [...done.values()];
      continue;
    }
    if (missingBehind.length > 0) {
      const warning = `注意：${plugin.name} 依赖的 ${missingBehind.join('、')} 在商店里找不到，装完可能无法加载。`;
      dlTaskPatch(task, { warning: task.warning + warning });
    }
    const arrival = installOne(plugin, prefix, task).finally(() => packages.delete(plugin.id));
    packages.set(plugin.id, arrival);
    await arrival;
    if (plugin === main) return [...done.values()];
    done.set(plugin.id, plugin);
  }
}

async function installOne(plugin: MarketEntry, prefix: string, task: DownloadTask) {
  const { signal } = task.ctrl;
  dlTaskPatch(task, { phase: 'download', note: prefix + plugin.name, got: 0, tot: plugin.sizeBytes });
  tell(`${prefix}正在下载 ${plugin.name} …`);
  const zip = await downloadZip(
    plugin,
    (got, total) => dlTaskPatch(task, { got, tot: total || plugin.sizeBytes }),
    signal,
  );
  dlTaskPatch(task, { phase: 'install' });
  tell(`${prefix}正在安装 ${plugin.name} …`);
  const { ok, message } = await installPackage(zip, packageNameOf(plugin), signal);
  if (!ok) throw new Error(message);
}

/** What the user has of it now, and for `waits`, `off` and `failed` what they should know. */
interface FirstUse {
  state: 'runs' | 'waits' | 'off' | 'failed';
  advice: string;
}

export async function takeIntoUse(id: string): Promise<FirstUse> {
  const isLoaded = await OstrelMods.reload().then(
    () => true,
    () => false,
  );
  await refreshModsList();
  const { state, error, update } = registry.get(id) ?? {};
  if (state === 'error' || state === 'blocked') return { state: 'failed', advice: `但没能启动：${error}` };
  if (state === 'disabled') return { state: 'off', advice: howToUse(id) };
  // Until then, the code of the old package goes on.
  return isLoaded && state === 'ready' && !update
    ? { state: 'runs', advice: '' }
    : { state: 'waits', advice: '刷新页面后生效' };
}

function howToUse(id: string): string {
  if (registry.get(id)?.missingDeps?.some(({ fixable }) => !fixable)) return '但它需要的插件还不齐（见它的卡片）';
  const { prereqMods } = splitPrereqMods(loadModsEntries());
  return prereqMods.some((entry) => entry.id === id) ? '需要它的插件会把它一起打开' : '在「插件」栏打开开关就能用';
}

let updating = false;

/** An update run has begun or ended. */
export const updatesChanged = port<[]>('[Market] 更新的状态没有显示:');

/** An update run is under way. Meanwhile, the user installs nothing else. */
export const isUpdating = () => updating;

/** As far as the page has read the store's index. */
export const pendingUpdates = (installed: InstalledMods = installedMap()): UpdateItem[] =>
  sortUpdateFirstDeps(updateCandidatesOf(installed, marketIndex().entries));

/** Rejects when no store answers. */
export async function checkModUpdates(installed: readonly { id: string; version: string }[]): Promise<UpdateItem[]> {
  await fetchMarketIndex();
  return pendingUpdates(new Map(installed.map((mod) => [mod.id, mod])));
}

/** One after another, in the given order. What the user has deleted meanwhile stays deleted, and has no result. */
export async function updateModsBatch(items: readonly UpdateItem[]): Promise<{ id: string; ok: boolean }[]> {
  const results = [];
  updating = true;
  updatesChanged.call();
  try {
    for (const { plugin } of items)
      if (installedMap().has(plugin.id)) results.push({ id: plugin.id, ok: await installFromMarket(plugin) });
  } finally {
    updating = false;
    updatesChanged.call();
  }
  return results;
}
