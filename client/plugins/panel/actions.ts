/** What the panel's buttons and the cards' do. */
import { switchSettingsTab } from '../../settings/frame/tabs.ts';
import { whileBusy } from '../../ui/busy.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { openReader } from '../../ui/reader.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { OstrelMods } from '../host/index.ts';
import { fetchReadme, installPackage, listFolder, openFolder } from '../host/requests.ts';
import { settingsTabOf } from '../host/slots/places.ts';
import type { UpdateItem } from '../store/catalog/rules.ts';
import { takeIntoUse } from '../store/first-use.ts';
import { updateModsBatch, isUpdating } from '../store/install/updates.ts';
import { refreshModsList, type PluginEntry } from '../store/installed.ts';
import { mayRemove, refuseWhileUsed, removeMod } from '../store/removal.ts';
import { showHint } from './hint.ts';
import { pointAt, rippleCard } from './ripple.ts';
import { switchMod } from './switching.ts';

/** The user sees the switch go back before a dialog covers it. */
const REFUSAL_MS = 480;

/** Each is given the control that was pressed. */
export const cardActions = {
  async toggle({ id, name }: PluginEntry, control: HTMLInputElement) {
    const on = control.checked;
    rippleCard(control);
    const using = on ? [] : OstrelMods.dependentsOf(id);
    if (using.length > 0) {
      control.checked = true;
      setTimeout(() => refuseWhileUsed('关闭', using), REFUSAL_MS);
      return;
    }
    // Its scripts may take a while.
    if (on) showHint(`正在启动 ${name}…`);
    const news = await switchMod(id, on);
    if (!news) return;
    showHint(news.text, news.tone);
    control.checked = OstrelMods.isEnabled(id);
  },

  openReadme: ({ id, name }: PluginEntry) =>
    openReader(name, async () => {
      const reply = await fetchReadme(id);
      if (!reply.message?.includes('没有 README')) return reply;
      const message = '该插件没有 README 文件。\n\n插件作者可以在插件目录里放一个 README.md 来提供说明。';
      return { ...reply, message };
    }),

  openSettings({ id }: PluginEntry) {
    const tab = settingsTabOf(id);
    if (!OstrelMods.openModSettings(id) && tab) switchSettingsTab(tab);
  },

  openFolder: ({ id, name }: PluginEntry, button: HTMLElement) =>
    whileBusy(button, async () => {
      showHint(`正在打开「${name}」的文件夹…`);
      const { ok, path, message } = await openFolder(id);
      if (ok) showHint(`已打开「${name}」的文件夹${path ? `：${path}` : ''}`);
      else showHint(`打开「${name}」的文件夹失败：${message}。可点「浏览目录」查看 mods/ 里的文件夹。`, 'danger');
    }),

  async remove({ id, name }: PluginEntry, button: HTMLElement) {
    const question = `删除插件「${name}」？\n\n会把插件目录和安装包一起删掉（下次打开设置不会再出现）。\n要重新安装，需要再上传一次 zip。`;
    if (!(await mayRemove(id, question, '删除插件'))) return;
    await whileBusy(button, async () => {
      showHint(`正在删除 ${name}…`);
      const { ok, message } = await removeMod(id);
      if (!ok) return showHint(`删除失败：${message}`, 'danger');
      showHint(`已删除 ${name}（刷新页面后彻底生效）`, 'ok');
      await refreshModsList();
    });
  },
};

export async function uploadPackage(file: File) {
  showHint(`上传中…（${Math.round(file.size / 1024)} KB）`);
  const { ok, message, id = '' } = await installPackage(file, file.name);
  if (!ok) return showHint(`安装失败：${message}`, 'danger');
  const { state, advice } = await takeIntoUse(id);
  const use = { runs: '，已加载生效', waits: `（${advice}）`, off: `，${advice}`, failed: `，${advice}` }[state];
  showHint(`✅ ${message || '已安装'}${use}`, state === 'failed' ? 'warn' : 'ok');
  pointAt(id);
}

/** The path of a card's button as of the one for all. */
export async function runModsUpdates(items: readonly UpdateItem[]) {
  if (isUpdating()) return;
  const changes = items.map(({ plugin, current }) => `「${plugin.name}」v${current} → v${plugin.version}`).join('\n');
  const question = `将用商店里的版本覆盖安装 ${items.length} 个插件：\n\n${changes}\n\n覆盖会替换整个插件目录，原有文件不保留。`;
  const title = items.length > 1 ? `更新 ${items.length} 个插件` : '更新插件';
  if (!(await showCustomConfirm(question, title, { plain: true })) || isUpdating()) return;
  const results = await updateModsBatch(items);
  // Deleted before its turn.
  if (results.length === 0) return;
  const done = results.filter(({ ok }) => ok).length;
  if (done < results.length)
    showHint(`已更新 ${done} 个，${results.length - done} 个失败 —— 原因见右下角下载悬浮窗`, 'danger');
  else showHint(`已更新 ${done} 个插件${done > 1 ? '（依赖包按序一并处理）' : ''}`, 'ok');
}

/** Lists `mods/` as well as opening it: the computer may have no file manager, or be another one. */
export const browseFolder = (button: HTMLElement) =>
  whileBusy(button, async () => {
    const box = document.getElementById('modsBrowseResult')!;
    const show = (content: unknown) => {
      box.classList.remove('hidden');
      draw(box, content);
    };
    showHint('正在打开 mods/…');
    show(html`<p class="text-dim">正在打开 mods/ …</p>`);
    const opened = await openFolder();
    const { ok, path = 'mods/', entries = [], message } = await listFolder();
    const folders = entries.filter(({ dir }) => dir);
    const others = entries.filter(({ dir }) => !dir);
    show([
      opened.ok
        ? html`<p class="text-ok">已在文件管理器中打开</p>`
        : html`<p class="text-warn">文件管理器没能打开：${opened.message}</p>`,
      ok ? html`<p><strong>路径</strong>：${path}</p>` : html`<p class="text-danger">读取目录失败：${message}</p>`,
      folders.length > 0
        ? html`<p><strong>文件夹</strong>：${folders.map(({ name }) => html`<span class="chip">${name}</span> `)}</p>`
        : nothing,
      others.length > 0
        ? html`<p><strong>其它文件</strong>：${others.map(({ name }) => name).join('、')}</p>`
        : nothing,
      ok && entries.length === 0 ? html`<p>（目录是空的）</p>` : nothing,
    ]);
    if (opened.ok) showHint('已打开 mods/');
    else showHint('已列出 mods/（窗口没开，可照下面的路径手动打开）', 'warn');
  });
