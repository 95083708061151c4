/** What the card of a plug-in says. */
import { live } from 'lit-html/directives/live.js';
import { renderInline } from '../../base/markdown/inline.ts';
import { HAS_COMPUTER } from '../../platform/edition.ts';
import { html, icon, nothing, unsafeHTML } from '../../ui/template.ts';
import { OstrelMods } from '../host/index.ts';
import { NOT_INSTALLED } from '../host/loading/prerequisites.ts';
import { nameOfMod, registry } from '../host/registry.ts';
import { settingsTabOf } from '../host/slots/places.ts';
import type { UpdateItem } from '../store/catalog/rules.ts';
import { runningTaskOf } from '../store/install/tasks.ts';
import { isUpdating } from '../store/install/updates.ts';
import type { PluginEntry } from '../store/installed.ts';
import { cardActions, runModsUpdates } from './actions.ts';

export function renderModCard(entry: PluginEntry, update: UpdateItem | undefined, { noGrip = false } = {}) {
  const { id, name, version, description, hidden, enabled = false, _fromServer } = entry;
  const hasSettings = OstrelMods.hasModSettings(id) || settingsTabOf(id) !== undefined;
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
      ${hasSettings ? action('mod-opensettings', 'gear', '打开这个插件的设置', () => cardActions.openSettings(entry)) : nothing}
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
      // Switched off on another device.
      if (!enabled) return badge('', '已停用 · 刷新页面后生效');
      return registry.get(id)?.update ? badge('is-accent', '已更新 · 刷新页面后生效') : badge('is-ok', '已加载');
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

/** A refusal names them itself, and what is merely off comes along when the plug-in is switched on. */
const lacks = ({ state, missingDeps = [] }: PluginEntry) =>
  missingDeps
    .filter(({ fixable }) => state !== 'blocked' && !fixable)
    .map(
      ({ id, reason }) =>
        html`<p class="card-text mod-missing">
          前置插件「${nameOfMod(id)}」${reason}${reason === NOT_INSTALLED ? ' —— 需要先安装它' : nothing}
        </p>`,
    );
