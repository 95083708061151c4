/** Installs a plug-in from the store with all that it needs, one package after another, and takes it into use. */
import { unlessStopped } from '../../base/unless-stopped.ts';
import { RELOAD } from '../../platform/edition.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { loadAll } from '../host/loading/load-all.ts';
import { registry } from '../host/registry.ts';
import { installPackage } from '../host/requests.ts';
import type { MarketEntry } from './catalog/entry.ts';
import { marketIndex } from './catalog/index.ts';
import { notePacked, packageNameOf, resolveInstallOrder, statusOf } from './catalog/rules.ts';
import { downloadZip } from './download.ts';
import { installedMap, loadModsEntries, refreshModsList, splitPrereqMods } from './installed.ts';
import {
  dlTaskNew,
  dlTaskPatch,
  dlTaskRestart,
  installNews,
  isUpdating,
  runningTaskOf,
  type DownloadTask,
  type News,
} from './tasks.ts';

/** Installs a plug-in after a press on "安装". If `stopped` is given, that install goes on. */
export function install(plugin: MarketEntry, stopped?: DownloadTask) {
  if (isUpdating()) void showCustomAlert('正在更新插件，等这一轮结束再安装。', '请稍候');
  // The plug-in may also be on its way out.
  else if (!runningTaskOf(plugin.id)) void installFromMarket(plugin, stopped);
}

export const dlResume = (task: DownloadTask) => install(task.plugin, task);

const tellUser = (text: string, tone: News['tone'] = 'dim') => installNews.call({ text, tone });

/** The running installs, by plug-in. Concurrent callers share one. */
const installs = new Map<string, Promise<boolean>>();

/** The packages that are being downloaded and installed, by plug-in. Two installs may need the same one. */
const packages = new Map<string, Promise<void>>();

/**
 * Installs a plug-in with all that it needs, and completes with whether that has worked. The user reads everything else
 * in the download panel.
 */
export function installFromMarket(plugin: MarketEntry, stopped?: DownloadTask): Promise<boolean> {
  const running = installs.get(plugin.id);
  if (running) return running;
  if (stopped) dlTaskRestart(stopped);
  const install = runTask(stopped ?? dlTaskNew(plugin)).finally(() => installs.delete(plugin.id));
  installs.set(plugin.id, install);
  return install;
}

async function runTask(task: DownloadTask): Promise<boolean> {
  const { name } = task.plugin;
  try {
    const needed = await installAll(task);
    const { state, advice } = await takeIntoUse(task.plugin.id);
    await noteOlder([...needed, task.plugin]);
    const along = needed.length > 0 ? `（含依赖 ${needed.map((entry) => entry.name).join('、')}）` : '';
    const runs = state === 'runs';
    const warning = state === 'failed' ? advice : task.warning;
    dlTaskPatch(task, { phase: 'done', note: (runs ? '已安装并已加载' : `已安装，${advice}`) + along, warning });
    tellUser(
      runs ? `✅ 已安装并已加载 ${name}${along}，已生效。` : `✅ 已安装 ${name}${along}，${advice}。`,
      state === 'failed' ? 'warn' : 'ok',
    );
    return true;
  } catch (error) {
    if (task.ctrl.signal.aborted) {
      dlTaskPatch(task, { phase: 'stopped', note: '已停止；点「继续」接着装，已装好的包不会重下' });
      tellUser(`已停止安装 ${name}。已装上的包保留，想续装再点一次安装。`, 'warn');
    } else {
      const { message } = error as Error;
      dlTaskPatch(task, { phase: 'error', note: message });
      tellUser(`安装失败：${message}`, 'danger');
    }
    // Some of the packages may be there by now. The user can go on at once, however long the server takes to answer.
    void refreshModsList();
    return false;
  }
}

/** Remembers packages that are older than the store says: their updates would be offered again after each installation. */
async function noteOlder(entries: readonly MarketEntry[]) {
  const installed = installedMap();
  const older = entries.filter((entry) => statusOf(entry, installed) === 'update');
  for (const entry of older) notePacked(entry, installed.get(entry.id)!.version);
  if (older.length > 0) await refreshModsList();
}

/** Installs the task's plug-in after all that it needs, and returns the latter. */
async function installAll(task: DownloadTask): Promise<MarketEntry[]> {
  const { plugin: main, ctrl } = task;
  const { entries } = marketIndex();
  const done = new Map<string, MarketEntry>();
  for (;;) {
    // Another device, or another install, may have brought or deleted some of it.
    await unlessStopped(ctrl.signal, refreshModsList);
    const installed = installedMap();
    const queue = resolveInstallOrder(main, entries, { has: (id) => done.has(id) || installed.has(id) });
    // Checked before other packages are installed in vain.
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
  tellUser(`${prefix}正在下载 ${plugin.name} …`);
  const zip = await downloadZip(
    plugin,
    (got, total) => dlTaskPatch(task, { got, tot: total || plugin.sizeBytes }),
    signal,
  );
  dlTaskPatch(task, { phase: 'install' });
  tellUser(`${prefix}正在安装 ${plugin.name} …`);
  const { ok, message } = await installPackage(zip, packageNameOf(plugin), signal);
  if (!ok) throw new Error(message);
}

/** What the user has of a new plug-in now, and for `waits`, `off` and `failed` what they should know. */
interface FirstUse {
  state: 'runs' | 'waits' | 'off' | 'failed';
  advice: string;
}

/** Loads a plug-in that was just installed. */
export async function takeIntoUse(id: string): Promise<FirstUse> {
  const isLoaded = await loadAll().then(
    () => true,
    () => false,
  );
  await refreshModsList();
  const { state, error, update } = registry.get(id) ?? {};
  if (state === 'error' || state === 'blocked') return { state: 'failed', advice: `但没能启动：${error}` };
  if (state === 'disabled') return { state: 'off', advice: howToUse(id) };
  // After an update, the code of the old package may go on until the page is loaded anew.
  return isLoaded && state === 'ready' && !update
    ? { state: 'runs', advice: '' }
    : { state: 'waits', advice: `${RELOAD}后生效` };
}

function howToUse(id: string): string {
  if (registry.get(id)?.missingDeps?.some(({ fixable }) => !fixable)) return '但它需要的插件还不齐（见它的卡片）';
  const { prereqMods } = splitPrereqMods(loadModsEntries());
  return prereqMods.some((entry) => entry.id === id) ? '需要它的插件会把它一起打开' : '在「插件」栏打开开关就能用';
}
