/** Removes plug-ins. What others use is neither removed nor switched off, and nothing is removed unasked. */
import { showCustomAlert, showCustomConfirm } from '../../ui/dialogs.ts';
import { OstrelMods } from '../host/index.ts';
import { dependentNames, partnersOf } from '../host/loading/prerequisites.ts';
import { deletePackage } from '../host/requests.ts';
import { forgetInstalled, refreshModsList } from './installed.ts';
import { dlStop, dlTaskPatch, dlTasks, installNews, type DownloadTask } from './tasks.ts';

export function refuseWhileUsed(what: '关闭' | '卸载', using: readonly { name: string }[]) {
  const names = dependentNames(using);
  void showCustomAlert(`${names} 正在使用这个插件。如需${what}，请先关闭 ${names}。`, `不能${what}`, { plain: true });
}

/** Asks the user whether to remove a plug-in, or tells them that others use it. */
export async function mayRemove(id: string, question: string, title: string): Promise<boolean> {
  const using = OstrelMods.dependentsOf(id);
  if (using.length > 0) refuseWhileUsed('卸载', using);
  const partners = partnersOf(id).map(({ manifest }) => manifest);
  const along = partners.length > 0 ? `\n\n${dependentNames(partners)} 离不开它，会一起关闭。` : '';
  return using.length === 0 && showCustomConfirm(question + along, title, { plain: true });
}

export async function removeMod(id: string) {
  // A running install would bring the plug-in back.
  for (const task of dlTasks.values()) if (task.plugin.id === id) dlStop(task);
  const reply = await deletePackage(id);
  if (reply.ok) forgetInstalled(id);
  return reply;
}

/** Removes the plug-in of a finished install. What it needed stays: others may use that. */
export async function dlUninstall(task: DownloadTask) {
  const { id, name } = task.plugin;
  const question = `卸载插件「${name}」？\n\n会把插件目录和安装包一起删掉；要再用得重新下载。`;
  // The question may have been answered twice.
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
