/** What the market says of a plug-in. */
import { renderInline } from '../../../base/markdown/inline.ts';
import { fmtSize } from '../../../base/text.ts';
import { html, nothing, unsafeHTML } from '../../../ui/template.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import { platformOf, statusOf } from '../catalog/rules.ts';
import { install } from '../install/actions.ts';
import { dlPhaseText, loadedText, runningTaskOf, type DownloadTask } from '../install/tasks.ts';
import type { InstalledMods } from '../installed.ts';

/**
 * The empty name of universal makes chip() return nothing, so plug-ins for both platforms carry no
 * platform label.
 */
const PLATFORM_NAMES = { mobile: '手机', desktop: '电脑', universal: '' };
/**
 * The keys are the results of statusOf; a new status there needs a wording here.
 */
const ACTIONS = { absent: '安装', update: '更新', installed: '已安装' };

/** Short, since it stands on a button. */
const progress = (task: DownloadTask) =>
  task.phase === 'download' && task.tot === 0 ? `下载 ${loadedText(task)}` : dlPhaseText(task);

/**
 * Reads the running tasks itself but gets the installed plug-ins from the caller, so the card is
 * right only if the grid is drawn again after either changes.
 */
export function marketCard(entry: MarketEntry, installed: InstalledMods) {
  const { id, name, version, description, kind, depends, sizeBytes } = entry;
  const status = statusOf(entry, installed);
  // A running task outranks the status: a plug-in that is being updated shows its progress, not
  // the word for an update.
  const task = runningTaskOf(id);
  const action = task ? progress(task) : ACTIONS[status];
  // The button stays clickable for the browser, so the click handler has to check this too;
  // aria-disabled alone stops nothing.
  const isUsable = status !== 'installed' && !task;
  // Only for plug-ins that are already there. If one depends on a and b and the map has only a,
  // the card names b as missing.
  const missing = status === 'absent' ? [] : depends.filter((needed) => !installed.has(needed));
  // An empty text from fmtSize leaves out the whole line about the size.
  const size = fmtSize(sizeBytes);
  const chip = (tone: string, text: string) => (text ? html`<span class="chip ${tone}">${text}</span>` : nothing);
  // Not disabled, since the button would lose the focus.
  return html`<article class="card mod-card" aria-label=${name}>
    <div class="card-head">
      <span class="mod-avatar" aria-hidden="true">${[...name][0]}</span>
      <div class="mod-title">
        <strong class="card-title">${name}</strong>
        ${version ? html`<span class="mod-version">v${version}</span>` : nothing}
        ${chip('is-accent', PLATFORM_NAMES[platformOf(entry)])} ${chip('', kind === 'resource' ? '公共资源' : '界面')}
        ${status === 'installed' ? chip('is-ok', '已安装') : nothing}
        ${status === 'update' ? chip('is-warn', '可更新') : nothing}
      </div>
      <button
        type="button"
        class="btn btn-soft btn-sm"
        aria-label="${action}：${name}"
        aria-disabled=${!isUsable}
        @click=${() => isUsable && install(entry)}
      >
        ${action}
      </button>
    </div>
    ${description ? html`<p class="card-text mod-text">${unsafeHTML(renderInline(description))}</p>` : nothing}
    ${depends.length > 0 ? html`<p class="card-text mod-text">依赖：${depends.join('、')}</p>` : nothing}
    ${
      missing.length > 0
        ? html`<p class="card-text mod-text text-danger">
            缺依赖：${missing.map((needed) => `${needed}（未安装）`).join('、')} —— 先把它装上并打开开关
          </p>`
        : nothing
    }
    ${size ? html`<p class="card-text">包大小 ${size}</p>` : nothing}
  </article>`;
}
