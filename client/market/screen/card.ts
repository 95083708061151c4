/** What the market says of a plug-in. */
import { renderInline } from '../../base/markdown/inline.ts';
import { fmtSize } from '../../base/text.ts';
import { html, nothing, unsafeHTML } from '../../ui/template.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import { platformOf, statusOf } from '../catalog/rules.ts';
import { install } from '../install/actions.ts';
import { dlPhaseText, runningTaskOf } from '../install/tasks.ts';
import type { InstalledInfo } from '../installed.ts';

/**
 * A universal plug-in has an empty name here, for which `chip` draws nothing.
 */
const PLATFORM_NAMES = { mobile: '手机', desktop: '电脑', universal: '' };

/**
 * The status comes from comparing the entry with `installed`, the button's text from a running
 * task first and from the status otherwise. The button is off while the plug-in is installed
 * without an update, or while its own task runs. Missing dependencies are named only for a plug-in
 * that is already there; for an absent one they are merely listed.
 */
export function marketCard(entry: MarketEntry, installed: ReadonlyMap<string, InstalledInfo>) {
  const { id, name, version, description, kind, depends, sizeBytes } = entry;
  const status = statusOf(entry, installed);
  const platform = PLATFORM_NAMES[platformOf(entry)];
  const task = runningTaskOf(id);
  const size = fmtSize(sizeBytes);
  const chip = (tone: string, text: string) => (text ? html`<span class="chip ${tone}">${text}</span>` : nothing);
  return html`<article class="card mod-card" aria-label=${name}>
    <div class="card-head">
      <div class="mod-title">
        <strong class="card-title">${name}</strong>
        ${version ? html`<span class="mod-version">v${version}</span>` : nothing} ${chip('is-accent', platform)}
        ${chip('', kind === 'resource' ? '公共资源' : '界面')} ${status === 'installed' ? chip('is-ok', '已安装') : nothing}
        ${status === 'update' ? chip('is-warn', '可更新') : nothing}
      </div>
      <button
        type="button"
        class="btn btn-soft btn-sm"
        ?disabled=${status === 'installed' || task !== undefined}
        @click=${() => install(entry)}
      >
        ${task ? dlPhaseText(task) : { absent: '安装', update: '更新', installed: '已安装' }[status]}
      </button>
    </div>
    ${description ? html`<p class="card-text mod-text">${unsafeHTML(renderInline(description))}</p>` : nothing}
    ${depends.length > 0 ? html`<p class="card-text">依赖：${depends.join('、')}</p>` : nothing}
    ${status === 'absent' ? nothing : lacks(depends, installed)}
    ${size ? html`<p class="card-text">包大小 ${size}</p>` : nothing}
  </article>`;
}

/**
 * An installed but disabled dependency counts as missing too. If a isn't installed, b is disabled
 * and c is enabled, the line names 「a（未安装）、b（未启用）」; c yields an empty array, which `flatMap`
 * drops.
 */
function lacks(depends: readonly string[], installed: ReadonlyMap<string, InstalledInfo>) {
  const missing = depends.flatMap((id) => {
    const info = installed.get(id);
    if (!info) return `${id}（未安装）`;
    return info.state === 'disabled' ? `${id}（未启用）` : [];
  });
  if (missing.length === 0) return nothing;
  return html`<p class="card-text text-danger">缺依赖：${missing.join('、')} —— 先把它装上并打开开关</p>`;
}
