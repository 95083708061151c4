/** A small panel above everything else: how each install goes, and what the user can do about it. */
import { fmtSize } from '../../base/text.ts';
import { changes } from '../../state/changes.ts';
import { isOverlayOpen, view, whenOverlay } from '../../state/view.ts';
import { withMark } from '../../ui/outcome.ts';
import { giveFocusBack } from '../../ui/overlay.ts';
import { draw, html, icon, nothing, repeat, throttled } from '../../ui/template.ts';
import { dlResume } from './install.ts';
import { dlUninstall } from './removal.ts';
import {
  dlDropFinished,
  dlPhaseText,
  dlStop,
  dlTasks,
  dropTask,
  installNews,
  isFinished,
  isStoppable,
  loadedText,
  tasksChanged,
  type DownloadTask,
} from './tasks.ts';

/** How long the panel lets presses through when it appears: they were meant for what lay there. */
const ARRIVAL_MS = 500;

/** How long the panel stays once all is well: enough to read it, and to reach for it. */
const READING_MS = 8000;

const panel = document.getElementById('marketDlPanel')!;
const status = document.getElementById('marketDlStatus')!;

let isShown = false;
let dlOpen = true;
/** The number of the last task when the user hid the panel. A later task shows it again. */
let hiddenAt = 0;
/** The number of the last task that was drawn. */
let seen = 0;
let focusedBefore: Element | null = null;
let isPointedAt = false;
let leaving: ReturnType<typeof setTimeout> | undefined;

export function startDownloadPanel() {
  tasksChanged.add(dlRender);
  whenOverlay('market', () => {
    hiddenAt = 0;
    dlRender();
  });
  // Tells screen readers how an install has ended. While the market is open, it says so itself.
  installNews.add(({ text, tone }) => {
    if (tone !== 'dim' && !isOverlayOpen('market')) status.textContent = text;
  });
  panel.addEventListener('focusin', ({ relatedTarget }) => {
    if (!panel.contains(relatedTarget as Node | null)) focusedBefore = relatedTarget as Element | null;
  });
  const point = ({ type }: Event) => {
    isPointedAt = type === 'pointerenter';
    leaveSoon();
  };
  for (const type of ['pointerenter', 'pointerleave']) panel.addEventListener(type, point);
  for (const type of ['focusin', 'focusout']) panel.addEventListener(type, leaveSoon);
  document.addEventListener('visibilitychange', leaveSoon);
  keepOutOfTheWay(panel);
}

const dlRender = throttled(dlRenderNow);

function dlRenderNow() {
  const tasks = [...dlTasks.values()];
  show(tasks.some(({ id }) => id > hiddenAt));
  draw(panel, isShown ? [head(tasks), body(tasks)] : nothing);
  panel.classList.toggle('is-open', isShown && dlOpen);
  const newest = tasks.at(-1)?.id ?? 0;
  // New rows stand at the end.
  if (isShown && newest > seen) panel.querySelector('#marketDlBody')!.scrollTop = 1e6;
  seen = newest;
  leaveSoon();
}

/**
 * Hides the panel a while after all has gone well, since it covers what the user needs next. When the market opens,
 * they find everything there again.
 */
function leaveSoon() {
  clearTimeout(leaving);
  if (isShown) leaving = setTimeout(() => mayLeave() && hide(), READING_MS);
}

const mayLeave = () =>
  !isPointedAt &&
  !panel.contains(document.activeElement) &&
  !document.hidden &&
  [...dlTasks.values()].every((task) => isFinished(task) && task.phase !== 'error' && !task.warning);

function hide() {
  hiddenAt = Math.max(...dlTasks.keys());
  dlRenderNow();
}

function show(isWanted: boolean) {
  if (isWanted === isShown) return;
  isShown = isWanted;
  const hadFocus = panel.contains(document.activeElement);
  panel.togglePopover(isShown);
  if (hadFocus) giveFocusBack(focusedBefore);
  panel.classList.toggle('is-arriving', isShown);
  setTimeout(() => panel.classList.remove('is-arriving'), ARRIVAL_MS);
}

function head(tasks: readonly DownloadTask[]) {
  const finished = tasks.filter(isFinished).length;
  const running = tasks.length - finished;
  const counts = [running > 0 && `${running} 个进行中`, finished > 0 && `${finished} 个已结束`].filter(Boolean);
  const toggle = () => {
    dlOpen = !dlOpen;
    dlRenderNow();
  };
  return html`<div id="marketDlHead" title="点一下展开/收起">
    <button type="button" class="dl-toggle" aria-expanded=${dlOpen} aria-controls="marketDlBody" @click=${toggle}>
      <strong>下载</strong> <span id="marketDlCount">${counts.join(' · ')}</span>
      <span id="marketDlCaret" aria-hidden="true">${dlOpen ? '▾' : '▸'}</span>
    </button>
    <button
      type="button"
      id="marketDlClear"
      class="btn btn-plain btn-sm"
      title="清掉已结束的行"
      ?hidden=${finished === 0}
      @click=${dlDropFinished}
    >
      清空
    </button>
    <button
      type="button"
      id="marketDlHide"
      class="btn-icon btn-icon-sm"
      title="收起悬浮窗（开始新下载时会再出现）"
      aria-label="收起悬浮窗"
      @click=${hide}
    >
      ${icon('x')}
    </button>
  </div>`;
}

const body = (tasks: readonly DownloadTask[]) =>
  html`<ul id="marketDlBody" ?hidden=${!dlOpen}>
    ${repeat(
      tasks,
      ({ id }) => id,
      (task) => row(task),
    )}
  </ul>`;

function row(task: DownloadTask) {
  const { id, plugin, phase, note } = task;
  // A button in the panel. Buttons with different actions are different elements, so that the focus goes from one that
  // vanishes to what follows it, not to another row.
  const action = (text: string, title: string, press: (task: DownloadTask) => unknown) =>
    html`<button
      type="button"
      class="btn btn-plain btn-sm"
      data-action="${text} ${id}"
      title=${title}
      aria-label="${text}：${plugin.name}"
      @click=${() => press(task)}
    >
      ${text}
    </button>`;
  return html`<li class="dl-row is-${phase}">
    <div class="dl-title">
      <strong class="truncate" title=${plugin.name}>${plugin.name}</strong>
      <span>${withMark(dlPhaseText(task))}</span>
      ${isStoppable(task) ? action('停止', '停止这次安装（已装上的包会留下）', dlStop) : nothing}
      ${phase === 'done' ? action('卸载', '卸载这次装上的主插件（公共资源包保留）', dlUninstall) : nothing}
      ${phase === 'stopped' ? action('继续', '接着装完（已装好的包不会重新下载）', dlResume) : nothing}
      ${
        isStoppable(task)
          ? nothing
          : html`<button
              type="button"
              class="btn-icon btn-icon-sm"
              title="从列表移掉这一行"
              aria-label="从列表移掉：${plugin.name}"
              @click=${() => dropTask(task)}
            >
              ${icon('x')}
            </button>`
      }
    </div>
    ${note ? html`<p class=${phase === 'error' ? 'text-danger' : 'text-dim'}>${note}${sizes(task)}</p>` : nothing}
    ${bar(task)}
  </li>`;
}

function sizes(task: DownloadTask): string {
  const { phase, tot } = task;
  if (phase !== 'download') return '';
  return tot > 0 ? ` · ${loadedText(task)} / ${fmtSize(tot)}` : ` · 已下 ${loadedText(task)}`;
}

/** The bar of an install, which pulses while nobody knows how far the work is. */
function bar(task: DownloadTask) {
  const { phase, got, tot } = task;
  const isMeasured = phase === 'download' && tot > 0;
  const width = isMeasured ? Math.min(100, (100 * got) / tot) : 100;
  return html`<div class="meter ${isMeasured || isFinished(task) ? '' : 'is-endless'}">
    <span style="width: ${width}%"></span>
  </div>`;
}

/** The room in px below the panel on a wide page: the home view has as much below its composer. */
const ROOM_BELOW = 200;

/** The panel's largest share of the room above a composer: a phone's keyboard may leave little. */
const SHARE = 0.6;

/** The scrolled areas below the panel. They can be scrolled further, by `--dl-reach`. */
const SCROLLED = '.history, .settings-content, .market-body, .page-scroll, .home, .mm-scroll';

/**
 * Keeps the panel where the user reaches all that lies around and below it. It tells style sheets how much room there is
 * and how far the panel reaches.
 */
function keepOutOfTheWay(panel: HTMLElement) {
  const composers = [...document.querySelectorAll<HTMLElement>('.conversation-composer, .initial-composer')];
  const scrolled = document.querySelectorAll<HTMLElement>(SCROLLED);
  let reach = 0;

  function place() {
    // A hidden panel isn't measured: that would lay out a long conversation before its time.
    if (panel.childElementCount === 0) return;
    const height = document.documentElement.clientHeight;
    // The composer of a narrow home view scrolls with the conversations below it.
    const isFree = view.cover !== null || (view.narrow && view.mainPart === 'home');
    const composer = isFree ? undefined : composers.find(({ offsetHeight }) => offsetHeight > 0);
    const { top, bottom } = composer?.getBoundingClientRect() ?? { top: height, bottom: height };
    const isAbove = height - bottom < ROOM_BELOW;
    panel.style.setProperty('--dl-above', `${isAbove ? height - top : 0}px`);
    panel.style.setProperty('--dl-room', `${isAbove ? top * SHARE : height - bottom}px`);
  }

  // The composer grows with its text, and moves with the page when a keyboard slides in.
  const sizes = new ResizeObserver(() => {
    place();
    if (panel.offsetHeight === reach) return;
    reach = panel.offsetHeight;
    for (const box of scrolled) box.style.setProperty('--dl-reach', `${reach}px`);
  });
  for (const element of [panel, document.querySelector('.app-shell')!, ...composers]) sizes.observe(element);
  changes.view.add(place);
}
