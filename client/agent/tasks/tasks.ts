/** The scheduled tasks as records: what the persona is to remind the user of, and when. */
import { TASK_STORE_KEY } from '../../../common/protocol.ts';
import { generateId } from '../../base/ids.ts';
import { isRecord } from '../../base/json.ts';
import { port } from '../../base/port.ts';
import { chatNotice } from '../../chat/notices.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { readStored, writeStored } from '../../state/stored.ts';
import { DAY_MS, parseTaskTag, taskTags, type TaskPlan } from './grammar.ts';

export interface ScheduledTask extends TaskPlan {
  id: string;
  createdAt: number;
}

/** Here or on another device. */
export const scheduledTasksChanged = port<[]>('[任务] 显示定时任务时出错:');
whenChangedElsewhere([TASK_STORE_KEY], scheduledTasksChanged.call);

function loadScheduledTasks(): ScheduledTask[] {
  const stored = readStored(TASK_STORE_KEY, Array.isArray, { absent: [], unreadable: null });
  // Its text has been put aside. Left in place, it would be again with each look.
  if (!stored) writeStored(TASK_STORE_KEY, []);
  return (stored ?? []).filter(isTask);
}

const isTask = (value: unknown): value is ScheduledTask =>
  isRecord(value) &&
  [typeof value.id, typeof value.content].every((type) => type === 'string') &&
  [value.nextAt, value.intervalMs].every(Number.isFinite);

/** Read afresh and written at once: of the stored list, only what differs is sent. */
function changeScheduledTasks(change: (tasks: ScheduledTask[]) => ScheduledTask[]) {
  writeStored(TASK_STORE_KEY, change(loadScheduledTasks()));
  scheduledTasksChanged.call();
}

/** The earliest first. */
export const listScheduledTasks = (): ScheduledTask[] =>
  loadScheduledTasks().toSorted((one, other) => one.nextAt - other.nextAt);

export const cancelScheduledTask = (id: string) =>
  changeScheduledTasks((tasks) => tasks.filter((task) => task.id !== id));

/** Creates a task from each task tag of a reply, tells the user, and returns how many there are. */
export function extractAndCreateTasks(text: string): number {
  const created = taskTags(text).flatMap((body) => createScheduledTask(body) ?? []);
  if (created.length === 0) return 0;
  const next = formatDueTime(Math.min(...created.map(({ nextAt }) => nextAt)));
  chatNotice.call({
    title: '定时任务',
    message: `✅ 已为你创建 ${created.length} 个定时任务（下次：${next}），到点我会主动提醒你。`,
  });
  return created.length;
}

function createScheduledTask(body: string): ScheduledTask | null {
  const plan = parseTaskTag(body);
  if (!plan) return null;
  const task = { id: generateId(), ...plan, createdAt: Date.now() };
  changeScheduledTasks((tasks) => [...tasks, task]);
  console.log(`[任务] 已创建「${task.content}」，${formatDueTime(task.nextAt)}`);
  return task;
}

/** Such as "12/20 09:00". */
export const formatDueTime = (time: number): string =>
  new Date(time).toLocaleString('zh-CN', {
    month: 'numeric',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });

/** A task that is done goes, or moves on to its next time. False when it has been cancelled or done meanwhile. */
export function completeScheduledTask({ id, nextAt }: ScheduledTask, now = Date.now()): boolean {
  const isPlanned = (task: ScheduledTask) => task.id === id && task.nextAt === nextAt;
  if (!loadScheduledTasks().some(isPlanned)) return false;
  changeScheduledTasks((tasks) =>
    tasks.flatMap((task) => {
      if (!isPlanned(task)) return task;
      return task.intervalMs > 0 ? { ...task, nextAt: nextTimeAfter(now, task) } : [];
    }),
  );
  return true;
}

/**
 * Whole periods from the planned time, so that a late reminder moves nothing. Whole days keep the time of day, also
 * when the clocks change.
 */
function nextTimeAfter(now: number, { nextAt, intervalMs }: ScheduledTask): number {
  const days = intervalMs / DAY_MS;
  const after = (periods: number) =>
    Number.isInteger(days)
      ? new Date(nextAt).setDate(new Date(nextAt).getDate() + periods * days)
      : nextAt + periods * intervalMs;
  let periods = Math.max(1, Math.floor((now - nextAt) / intervalMs));
  while (after(periods) <= now) periods += 1;
  return after(periods);
}
