/** The card of a plug-in: what it says, and what its buttons do. */
import { live } from 'lit-html/directives/live.js';
import { renderInline } from '../../base/markdown/inline.ts';
import { HAS_COMPUTER, RELOAD } from '../../platform/edition.ts';
import { switchSettingsTab } from '../../settings/frame/tabs.ts';
import { whileBusy } from '../../ui/busy.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { openReader } from '../../ui/reader.ts';
import { html, icon, nothing, unsafeHTML } from '../../ui/template.ts';
import { OstrelMods } from '../host/index.ts';
import { loadAll } from '../host/loading/load-all.ts';
import { setEnabled } from '../host/loading/load.ts';
import { dependentsOf, NOT_INSTALLED } from '../host/loading/prerequisites.ts';
import { nameOfMod, registry } from '../host/registry.ts';
import { fetchReadme, openFolder } from '../host/requests.ts';
import { settingsTabOf } from '../host/slots/places.ts';
import type { UpdateItem } from '../store/catalog/rules.ts';
import { loadModsEntries, refreshModsList, type PluginEntry } from '../store/installed.ts';
import { mayRemove, refuseWhileUsed, removeMod } from '../store/removal.ts';
import { isUpdating, runningTaskOf, type News } from '../store/tasks.ts';
import { updateModsBatch } from '../store/updates.ts';
import { rippleCard, showHint } from './feedback.ts';

export function renderModCard(entry: PluginEntry, update: UpdateItem | undefined, { noGrip = false } = {}) {
  const { id, name, version, description, hidden, enabled = false, _fromServer } = entry;
  const hasWindow = OstrelMods.hasModSettings(id);
  const tab = settingsTabOf(id);
  return html`
    <div class="card-head">
      ${
        noGrip
          ? nothing
          : html`<button type="button" class="btn-icon btn-icon-sm mod-grip" title="按住拖动可调整显示顺序" aria-label="拖动排序">
              ${icon('grip')}
            </button>`
      }
      <span class="mod-avatar" aria-hidden="true">${[...name][0]}</span>
      <div class="mod-title">
        <strong class="card-title">${name}</strong>
        ${version ? html`<span class="mod-version">v${version}</span>` : nothing}
        ${update ? html`<span class="chip is-warn">可更新 v${update.plugin.version}</span>` : nothing}
        ${hidden ? html`<span class="mod-version">（公共依赖）</span>` : nothing} ${stateBadge(entry)}
      </div>
      <input
        type="checkbox"
        role="switch"
        class="switch hit mod-toggle"
        title=${enabled ? '点击停用' : '点击启用'}
        aria-label="启用 ${name}"
        .checked=${live(enabled)}
        @change=${({ target }: Event) => cardActions.toggle(entry, target as HTMLInputElement)}
      />
    </div>
    ${description ? html`<p class="card-text mod-text">${unsafeHTML(renderInline(description))}</p>` : nothing}
    ${failure(entry)} ${lacks(entry)}
    <div class="card-foot">
      ${action('mod-readme-btn', 'page', '查看插件自带的说明（README）', () => cardActions.openReadme(entry))}
      ${
        hasWindow || tab
          ? action('mod-opensettings', 'gear', '打开这个插件的设置', () => cardActions.openSettings(entry))
          : nothing
      }
      ${
        // Narrow pages have no list of tabs that would lead there.
        hasWindow && tab
          ? action('mod-opentab', 'sliders', '打开这个插件的设置分栏', () => switchSettingsTab(tab))
          : nothing
      }
      ${update ? updateButton(update) : nothing}
      ${
        _fromServer && HAS_COMPUTER
          ? action('mod-openfolder', 'folder', '在文件管理器里打开这个插件的目录', (button) =>
              cardActions.openFolder(entry, button),
            )
          : nothing
      }
      ${
        _fromServer
          ? action('danger mod-del-btn', 'trash', '删除这个插件（含安装包）', (button) =>
              cardActions.remove(entry, button),
            )
          : nothing
      }
    </div>
  `;

  function action(className: string, drawing: string, title: string, press: (button: HTMLElement) => void) {
    return html`<button
      type="button"
      class="btn-icon mod-act ${className}"
      title=${title}
      aria-label="${title}：${name}"
      @click=${({ currentTarget }: Event) => press(currentTarget as HTMLElement)}
    >
      ${icon(drawing)}
    </button>`;
  }
}

function updateButton(update: UpdateItem) {
  const { id, name } = update.plugin;
  const isRunning = runningTaskOf(id) !== undefined;
  const isUsable = !isRunning && !isUpdating();
  const text = isRunning ? '更新中…' : '更新';
  return html`<button
    type="button"
    class="btn btn-soft btn-sm mod-update-btn ${isRunning ? 'is-running' : ''}"
    title="从商店源下载新版本覆盖安装（进度见右下角悬浮窗）"
    aria-label="${text}：${name}"
    aria-disabled=${!isUsable}
    @click=${() => isUsable && runModsUpdates([update])}
  >
    ${icon('refresh')}${text}
  </button>`;
}

function stateBadge({ id, state, error, enabled }: PluginEntry) {
  const badge = (kind: string, text: string, title = '') =>
    html`<span class="chip ${kind}" title=${title}>${text}</span>`;
  switch (state) {
    case 'error':
      return badge('is-danger', '加载失败 · 已自动停用', error ?? '');
    case 'blocked':
      return badge('is-danger', '前置插件不可用', error ?? '');
    case 'ready':
      // The plug-in was switched off on another device.
      if (!enabled) return badge('', `已停用 · ${RELOAD}后生效`);
      return registry.get(id)?.update ? badge('is-accent', `已更新 · ${RELOAD}后生效`) : badge('is-ok', '已加载');
    case 'disabled':
      return badge('', '未启用');
    default:
      return nothing;
  }
}

function failure({ state, error, faultCount = 0 }: PluginEntry) {
  if (!error || (state !== 'error' && state !== 'blocked')) return nothing;
  return html`<div class="callout is-danger mod-failure">
    <div>
      <p class="mod-error">${error}</p>
      ${state === 'error' ? html`<p>已自动停用，软件其余功能不受影响。修好它之后把开关重新打开即可。</p>` : nothing}
      ${state === 'error' && faultCount > 0 ? html`<p>运行期已出错 ${faultCount} 次。</p>` : nothing}
    </div>
  </div>`;
}

/**
 * What the plug-in needs and can't have. A refusal names that itself, and what is merely off is switched on with the
 * plug-in.
 */
const lacks = ({ state, missingDeps = [] }: PluginEntry) =>
  missingDeps
    .filter(({ fixable }) => state !== 'blocked' && !fixable)
    .map(
      ({ id, reason }) =>
        html`<p class="card-text mod-missing">
          前置插件「${nameOfMod(id)}」${reason}${reason === NOT_INSTALLED ? ' —— 需要先安装它' : nothing}
        </p>`,
    );

/** The pause before a dialog tells of a refusal, so that the user sees the switch go back. */
const REFUSAL_MS = 480;

/** What the card's controls do. Each is given the control that was pressed. */
const cardActions = {
  async toggle({ id, name }: PluginEntry, control: HTMLInputElement) {
    const on = control.checked;
    rippleCard(control);
    const using = on ? [] : dependentsOf(id);
    if (using.length > 0) {
      control.checked = true;
      setTimeout(() => refuseWhileUsed('关闭', using), REFUSAL_MS);
      return;
    }
    // The plug-in's scripts may take a while.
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
      showHint(`已删除 ${name}（${RELOAD}后彻底生效）`, 'ok');
      await refreshModsList();
    });
  },
};

/** Updates one plug-in from its card, or all at once, if the user agrees. */
export async function runModsUpdates(items: readonly UpdateItem[]) {
  if (isUpdating()) return;
  const changes = items.map(({ plugin, current }) => `「${plugin.name}」v${current} → v${plugin.version}`).join('\n');
  const question = `将用商店里的版本覆盖安装 ${items.length} 个插件：\n\n${changes}\n\n覆盖会替换整个插件目录，原有文件不保留。`;
  const title = items.length > 1 ? `更新 ${items.length} 个插件` : '更新插件';
  if (!(await showCustomConfirm(question, title, { plain: true })) || isUpdating()) return;
  const results = await updateModsBatch(items);
  // The plug-in was deleted before its turn.
  if (results.length === 0) return;
  const done = results.filter(({ ok }) => ok).length;
  if (done < results.length)
    showHint(`已更新 ${done} 个，${results.length - done} 个失败 —— 原因见右下角下载悬浮窗`, 'danger');
  else showHint(`已更新 ${done} 个插件${done > 1 ? '（依赖包按序一并处理）' : ''}`, 'ok');
}

const ALL_OFF = '插件系统总开关已关闭，请先打开上面的「启用插件系统」。';

/** By plug-in, the last press of its switch. */
const presses = new Map<string, symbol>();

/**
 * Switches a plug-in on or off, and returns what came of it. Null when the switch was pressed again meanwhile: the user
 * wants to know what came of that.
 */
async function switchMod(id: string, on: boolean): Promise<News | null> {
  const press = Symbol(id);
  presses.set(id, press);
  const isLast = () => presses.get(id) === press;
  if (on && !OstrelMods.isGloballyEnabled()) return switchFailure(id, on, ALL_OFF);

  const before = enabledMods();
  let isDone = await setEnabled(id, on);
  // The host doesn't know a plug-in that was installed since it last looked.
  if (!isDone && isLast() && !find(id)?.error) {
    await loadAll().catch(() => {});
    if (isLast()) isDone = await setEnabled(id, on);
  }
  if (!isLast()) return null;

  const mod = find(id);
  const isWorking = mod?.enabled && mod.state !== 'error' && mod.state !== 'blocked';
  if (!isDone || (on && !isWorking)) return switchFailure(id, on, mod?.error);
  const after = enabledMods();
  const [more, fewer] = on ? [after, before] : [before, after];
  const others = more.filter((each) => each.id !== id && !fewer.some((one) => one.id === each.id));
  const names = others.map(({ name }) => name).join('、');
  const along = names && (on ? `，连同前置 ${names} 一起打开` : `，连同 ${names} 一起关闭`);
  return { text: `已${on ? '启用' : '停用'} ${nameOf(id)}（立即生效）${along}`, tone: 'dim' };
}

const find = (id: string) => OstrelMods.list().find((mod) => mod.id === id);
/** The name comes from the panel's list, since the host doesn't know a new plug-in yet. */
const nameOf = (id: string) => loadModsEntries().find((entry) => entry.id === id)?.name ?? id;
const enabledMods = () => OstrelMods.list().filter(({ enabled }) => enabled);

function switchFailure(id: string, on: boolean, reason: string | null | undefined): News {
  const unknown = `这个插件当前没能${on ? '启用' : '停用'}（加载器没认到它）。${RELOAD}后再试一次。`;
  return { text: `没有${on ? '启动' : '停用'} ${nameOf(id)}：${reason || unknown}`, tone: 'danger' };
}
