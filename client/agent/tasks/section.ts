/** The list of scheduled tasks in the settings. */
import type { ScheduledTask } from '../../../common/tasks.ts';
import { settingsSections } from '../../settings/frame/sections.ts';
import { navigateByArrows } from '../../ui/keyboard.ts';
import { draw, html, repeat, type TemplateResult } from '../../ui/template.ts';
import { cancelScheduledTask, formatDueTime, listScheduledTasks, scheduledTasksChanged } from './tasks.ts';

/**
 * Draws the list at once, then again whenever the settings are filled or the tasks change. The
 * button of a row only calls cancelScheduledTask; the row goes when that change leads back to
 * drawList.
 */
export function startTaskSection() {
  const list = document.getElementById('scheduledTaskList')!;
  const keys = navigateByArrows(list, 'button');

  function drawList() {
    const tasks = listScheduledTasks();
    draw(list, tasks.length > 0 ? repeat(tasks, ({ id }) => id, taskRow) : EMPTY);
    // Rows may have come or gone, and their buttons are drawn with tabindex -1, so the arrow keys
    // must be brought up to date after each drawing.
    keys.settle();
  }

  settingsSections.fill.add(drawList);
  scheduledTasksChanged.add(drawList);
  drawList();
}

const EMPTY = html`<p class="row t-note">（暂无任务）</p>`;

/**
 * An interval of 0 marks a task that comes once.
 */
function taskRow({ id, content, nextAt, intervalMs }: ScheduledTask): TemplateResult {
  return html`<div class="row">
    <div class="row-copy">
      <strong class="truncate" title=${content}>${content}</strong>
      <small>下次：${formatDueTime(nextAt)}${intervalMs > 0 ? '（周期）' : '（一次）'}</small>
    </div>
    <button
      type="button"
      class="btn btn-sm btn-quiet"
      tabindex="-1"
      aria-label=${`取消：${content}`}
      @click=${() => cancelScheduledTask(id)}
    >
      取消
    </button>
  </div>`;
}
