/** A small panel above everything else: how each install goes, and what the user can do about it. */
import { fmtSize } from '../base/text.ts';
import { whenOverlay } from '../state/view.ts';
import { draw, html, nothing, repeat } from '../ui/template.ts';
import { dlResume, dlUninstall } from './install/actions.ts';
import {
  dlDropFinished,
  dlPhaseText,
  dlStop,
  dlTasks,
  dropTask,
  isFinished,
  tasksChanged,
  type DownloadTask,
} from './install/tasks.ts';

/**
 * Limits redraws for task changes to about eight a second. Clicks on the panel's head call
 * `dlRenderNow` and don't wait.
 */
const DRAW_MS = 120;

/**
 * Looked up when the module loads, so the element must already be in the page by then.
 */
const panel = document.getElementById('marketDlPanel')!;

/**
 * Folds only the rows; the head with its counts stays.
 */
let dlOpen = true;
/** The last task when the user hid the panel. A later one shows it again. */
let hiddenAt = 0;
/**
 * True while a timer is pending. Changes in that time need no timer of their own, because the draw
 * reads `dlTasks` only when it runs.
 */
let dlRenderQueued = false;

export function startDownloadPanel() {
  tasksChanged.add(dlRender);
  whenOverlay(
    'market',
    () => {
      // Forgets the hiding when the market opens, so tasks hidden earlier show again. This relies
      // on ids above 0.
      hiddenAt = 0;
      dlRender();
    },
    () => {},
  );
}

/** Pieces of a download arrive much faster than anybody reads. */
function dlRender() {
  if (dlRenderQueued) return;
  dlRenderQueued = true;
  setTimeout(() => {
    // Cleared before drawing, so that a draw that throws can't block the later ones.
    dlRenderQueued = false;
    dlRenderNow();
  }, DRAW_MS);
}

function dlRenderNow() {
  const tasks = [...dlTasks.values()];
  // Hiding stores the highest id. If that was 4, tasks up to 4 keep the panel hidden, and task 5
  // brings it back with all rows, the older ones included. With no tasks it is hidden too.
  const isShown = tasks.some(({ id }) => id > hiddenAt);
  // Given a value, `togglePopover` sets the state instead of flipping it, so repeated draws don't
  // make the panel blink.
  panel.togglePopover(isShown);
  if (!isShown) return draw(panel, nothing);
  const finished = tasks.filter(isFinished).length;
  // A count of zero becomes `false` and is filtered out below. Three tasks with one finished read
  // '2 个进行中 · 1 个已结束'.
  const counts = [
    tasks.length > finished && `${tasks.length - finished} 个进行中`,
    finished > 0 && `${finished} 个已结束`,
  ];
  draw(
    panel,
    html`<div id="marketDlHead" title="点一下展开/收起">
        <button
          type="button"
          aria-expanded=${dlOpen}
          @click=${() => {
            dlOpen = !dlOpen;
            dlRenderNow();
          }}
        >
          下载 <span id="marketDlCount">${counts.filter(Boolean).join(' · ')}</span>
          <span id="marketDlCaret">${dlOpen ? '▾' : '▸'}</span>
        </button>
        ${
          finished > 0
            ? html`<button type="button" id="marketDlClear" title="清掉已结束的行" @click=${dlDropFinished}>清空</button>`
            : nothing
        }
        <button
          type="button"
          id="marketDlHide"
          title="收起悬浮窗（开始新下载时会再出现）"
          @click=${() => {
            hiddenAt = Math.max(...dlTasks.keys());
            dlRenderNow();
          }}
        >
          ✕
        </button>
      </div>
      <div id="marketDlBody" ?hidden=${!dlOpen}>
        ${repeat(
          tasks,
          ({ id }) => id,
          (task) => row(task),
        )}
      </div>`,
  );
}

function row(task: DownloadTask) {
  const { plugin, phase, note, got, tot } = task;
  const action = (text: string, title: string, press: (task: DownloadTask) => unknown) =>
    html`<button type="button" class="btn btn-plain btn-sm" title=${title} @click=${() => press(task)}>${text}</button>`;
  const loaded = fmtSize(got) || '0 KB';
  // A total of 0 counts as unknown, and then only the loaded amount is given. The size stands in
  // the note's line, so it shows only with a note.
  const size = phase === 'download' ? (tot > 0 ? ` · ${loaded} / ${fmtSize(tot)}` : ` · 已下 ${loaded}`) : '';
  // A running task can be stopped but not removed; in the other phases it is the reverse.
  const isRunning = phase === 'prep' || phase === 'download' || phase === 'install';
  // The bar is measured only during a download with a known total: 30 of 120 gives 25%. Otherwise
  // it is full.
  return html`<div class="dl-row is-${phase}">
    <strong>${plugin.name}</strong> <span>${dlPhaseText(task)}</span>
    ${isRunning ? action('停止', '停止这次安装（已装上的包会留下）', dlStop) : nothing}
    ${phase === 'done' ? action('卸载', '卸载这次装上的主插件（公共资源包保留）', dlUninstall) : nothing}
    ${phase === 'stopped' ? action('继续', '接着装完（已装好的包不会重新下载）', dlResume) : nothing}
    ${isRunning ? nothing : action('✕', '从列表移掉这一行', dropTask)}
    ${note ? html`<p class=${phase === 'error' ? 'text-danger' : 'text-dim'}>${note}${size}</p>` : nothing}
    <div class="meter"><span style="width: ${phase === 'download' && tot > 0 ? (100 * got) / tot : 100}%"></span></div>
  </div>`;
}
