/** Installs a plug-in from the store with all that it needs, one package after another. */
import { unlessStopped } from '../../../base/unless-stopped.ts';
import { installPackage } from '../../host/requests.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import { marketIndex } from '../catalog/index.ts';
import { notePacked } from '../catalog/packed-versions.ts';
import { packageNameOf, resolveInstallOrder, statusOf } from '../catalog/rules.ts';
import { downloadZip } from '../download/index.ts';
import { takeIntoUse } from '../first-use.ts';
import { installedMap, refreshModsList } from '../installed.ts';
import { installNews, type News } from '../news.ts';
import { dlTaskNew, dlTaskPatch, dlTaskRestart, type DownloadTask } from './tasks.ts';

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
