/** The page "我的" of narrow pages, which leads to all settings. */
import { openProfilePanel } from '../../conversation/profile.ts';
import { openSettingsAt, openSettingsSection } from '../../settings/frame/open-at.ts';
import { describeModelOverview } from '../../settings/models/bindings.ts';
import { changes } from '../../state/changes.ts';
import { userDisplayName, userProfileInitial } from '../../state/profile.ts';
import { closeOverlay, view, whenOverlay } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { byId } from '../../ui/elements.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, icon, nothing, type TemplateResult } from '../../ui/template.ts';
import { announceUnread, unreadChanged } from '../../upkeep/announcements/announcements.ts';
import { templates } from '../theme/choice.ts';
import { shownTemplate } from '../theme/look.ts';
import { counts, daysTogether } from './summary.ts';

/**
 * Looked up once, when the module loads, so the element has to be in the markup by then.
 */
const page = byId('mobileMine');

/**
 * Ties the panel to the view state. `whenOverlay` gets the panel's `open` and `close` for the
 * overlay 'mine', and the panel gets `closeOverlay`, so that closing it goes through the same
 * state. The check in the listeners below keeps a change from redrawing the page while another
 * overlay, or none, is shown.
 */
export function startMine() {
  const panel = closablePanel(page, null, closeOverlay);
  whenOverlay('mine', panel.open, panel.close);
  // It is also drawn when the user comes back to it, since they may have changed what it tells. Their memories may come
  // from the server only while it is open.
  for (const change of [changes.view, changes.profile, changes.conversations, changes.memory, unreadChanged])
    change.add(() => void (view.overlay === 'mine' && drawPage()));
}

/**
 * Draws the whole page afresh from the current state, so callers pass nothing and needn't know
 * what changed. The version is copied from the text of another element at this moment; if that is
 * filled in later, it shows here with the next drawing.
 */
const drawPage = () =>
  draw(
    page.querySelector<HTMLElement>('.mm-scroll')!,
    html`<h2 class="sr-only">我的</h2>
      ${profileCard()} ${newsRow()} ${allSettings()}
      <p class="mm-version">${byId('appVersionFooter').textContent}</p>`,
  );

/**
 * The whole card is one button. The keys that `counts` returns are the labels themselves, in the
 * order shown: an entry 对话 with the value 12 becomes a bold 12 followed by 对话. A new entry there
 * appears here without a change.
 */
function profileCard(): TemplateResult {
  const name = userDisplayName();
  return html`<button type="button" class="mm-profile" @click=${openProfilePanel}>
    <span class="mm-avatar" aria-hidden="true">${userProfileInitial()}</span>
    <span class="mm-copy">
      <strong id="mmProfileName" class="truncate">${name}</strong>
      <small id="mmProfileHint">与欧丝翠同行 ${daysTogether()} 天</small>
      <span id="mmProfileStats" class="mm-stats">
        ${Object.entries(counts()).map(([label, count]) => html`<span><b>${count}</b>${label}</span>`)}
      </span>
    </span>
    ${chevron}
  </button>`;
}

/**
 * Presses the shared control instead of opening the announcements itself. The badge depends on
 * `announceUnread` at the time of drawing, which is why `startMine` also listens to
 * `unreadChanged`.
 */
const newsRow = () =>
  html`<button type="button" class="mm-notice" @click=${() => controls.announcements.press()}>
    <span class="mm-notice-ic">${icon('bell')}</span>
    <span class="mm-copy"><strong>公告</strong><small>更新与活动</small></span>
    ${announceUnread().length > 0 ? html`<span id="mmNoticeBadge" class="mm-badge">新</span>` : nothing}
  </button>`;

/**
 * A function and not a constant, because the notes about the theme and the models tell the state
 * at the time of drawing. The other notes are fixed texts.
 */
const allSettings = () => [
  group('个性化', [
    row('moon', '外观与主题', describeTheme(), () => openSettingsAt('tab-appearance'), 'mmThemeDesc'),
    row('user', '人设与世界观', '角色卡 / 世界规则与时代背景', () =>
      openSettingsSection('tab-character', ['characterSettingsSection', 'worldSettingsSection'], '人设与世界观'),
    ),
  ]),
  group('智能', [
    row('browser', '模型与连接', describeModelOverview(), () => openSettingsAt('tab-model'), 'mmModelSummary'),
    row('sliders', '对话偏好', '默认模型、生成参数与联网搜索', () => openSettingsAt('tab-model', 'settingChatModel')),
    row('phone', '能力与权限', '手机操作 / 文件读写 / 浏览器', () => openSettingsAt('tab-capability')),
    row('memo', '记忆整理与检索', '整理模型、每几轮、召回与重排', () =>
      openSettingsAt('tab-capability', 'memoryRecallSection'),
    ),
  ]),
  group('扩展', [row('puzzle', '插件与扩展', '插件 / 技能 / MCP', () => openSettingsAt('tab-mods'))]),
  group('数据与系统', [
    sectionRow('db', '我的数据', '导入 / 导出 / 局域网共享', 'dataSettingsSection'),
    sectionRow('lock', '访问密码', '本机与局域网登录凭据', 'authSettingsSection'),
    row('page', '日志', '按级别与模块排查', () => openSettingsAt('tab-log')),
    sectionRow('info', '版本与更新', '检测新版本与安装包', 'updateSettingsSection'),
  ]),
];

const group = (title: string, rows: TemplateResult[]) =>
  html`<section class="mm-group">
    <h3 class="mm-group-title">${title}</h3>
    ${rows}
  </section>`;

/** `noteId` is the name by which plug-ins find the note. */
const row = (iconName: string, title: string, note: string, open: () => void, noteId?: string) =>
  html`<button type="button" class="mm-row" @click=${open}>
    <span class="mm-ic">${icon(iconName)}</span>
    <span class="mm-copy"><strong>${title}</strong><small id=${noteId ?? nothing} .textContent=${note}></small></span>
    ${chevron}
  </button>`;

/**
 * A row for one section of the tab 'tab-advanced'. Its title is used twice, on the row and as the
 * last argument of `openSettingsSection`, so renaming the row changes both.
 */
const sectionRow = (iconName: string, title: string, note: string, sectionId: string) =>
  row(iconName, title, note, () => openSettingsSection('tab-advanced', [sectionId], title));

/**
 * Shared by the card and the rows. It may stand below the functions that use it, since they run
 * only after the module has been evaluated.
 */
const chevron = html`<span class="mm-chev">${icon('chev-r')}</span>`;

/**
 * Names the template that is shown and counts all there are, those of plug-ins included. With the
 * four built-in ones, one from a plug-in and 'mist' shown, it gives "雾蓝日系 · 共 5 套". An id that
 * isn't in the list reads as 默认.
 */
function describeTheme(): string {
  const all = templates();
  const shown = all.find(({ id }) => id === shownTemplate());
  return `${shown?.name ?? '默认'} · 共 ${all.length} 套`;
}
