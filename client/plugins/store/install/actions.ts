/** What the buttons of the market and of the download panel do. */
import { showCustomAlert } from '../../../ui/dialogs.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import { refreshModsList } from '../installed.ts';
import { installNews } from '../news.ts';
import { mayRemove, removeMod } from '../removal.ts';
import { installFromMarket } from './chain.ts';
import { dlTaskPatch, runningTaskOf, type DownloadTask } from './tasks.ts';
import { isUpdating } from './updates.ts';

/** With a task that was stopped, it goes on. */
export function install(plugin: MarketEntry, stopped?: DownloadTask) {
  if (isUpdating()) void showCustomAlert('正在更新插件，等这一轮结束再安装。', '请稍候');
  // It may be on its way out, too.
  else if (!runningTaskOf(plugin.id)) void installFromMarket(plugin, stopped);
}

export const dlResume = (task: DownloadTask) => install(task.plugin, task);

/** What the plug-in needed stays: others may use it. */
export async function dlUninstall(task: DownloadTask) {
  const { id, name } = task.plugin;
  const question = `卸载插件「${name}」？\n\n会把插件目录和安装包一起删掉；要再用得重新下载。`;
  // It may have been answered twice.
  if (!(await mayRemove(id, question, '卸载插件')) || task.phase !== 'done') return;
  dlTaskPatch(task, { phase: 'uninstall', note: '' });
  const { ok, message } = await removeMod(id);
  if (ok) {
    dlTaskPatch(task, { phase: 'done', note: '已卸载（依赖的公共资源包保留）' });
    installNews.call({ text: `已卸载 ${name}（依赖的公共资源包保留）。`, tone: 'ok' });
  } else {
    dlTaskPatch(task, { phase: 'error', note: `卸载失败：${message}` });
    installNews.call({ text: `卸载失败：${message}`, tone: 'danger' });
  }
  await refreshModsList();
}
