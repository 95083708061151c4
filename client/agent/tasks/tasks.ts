/** The scheduled tasks as records: what the persona is to remind the user of, and when. */
import { quoteTalk } from '../../../common/log-quotations.ts';
import { TASK_STORE_KEY } from '../../../common/protocol/store-keys.ts';
import { type ScheduledTask, type TaskPlan, tasksIn } from '../../../common/tasks.ts';
import { generateId } from '../../base/ids.ts';
import { port } from '../../base/port.ts';
import { cutEnd, cutText, DAY_MS, inOneLine } from '../../base/text.ts';
import { TASK_TIMES } from '../../chat/prompt/texts.ts';
import { findReplyTags } from '../../chat/roleplay/reply-tags.ts';
import { chatNotice } from '../../chat/services.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { serverTime } from '../../platform/server/clock.ts';
import { readStored, writeStored } from '../../state/stored.ts';
import { parseTaskTag, taskTags } from './timing.ts';

const MAX_QUOTED = 80;
/** How many new tasks the user reads of, and how much of each. */
const MOST_NAMED = 3;
const MAX_NAMED = 20;

interface TaskFailure {
  text: string;
  /** What the persona should write instead. */
  advice: string;
}

/** The list of tasks has changed, here or on another device. */
export const scheduledTasksChanged = port<[]>('[任务] 显示定时任务时出错:');
whenChangedElsewhere([TASK_STORE_KEY], scheduledTasksChanged.call);

function loadScheduledTasks(): ScheduledTask[] {
  const stored = readStored(TASK_STORE_KEY, Array.isArray, { absent: [], unreadable: null });
  // `readStored` has put the unreadable text aside. If it stayed, each check would put it aside again.
  if (!stored) writeStored(TASK_STORE_KEY, []);
  return tasksIn(stored);
}

/** Changes the stored list as it is now, perhaps by another device. Only what differs is sent. */
function changeScheduledTasks(change: (tasks: ScheduledTask[]) => ScheduledTask[]) {
  writeStored(TASK_STORE_KEY, change(loadScheduledTasks()));
  scheduledTasksChanged.call();
}

/** All tasks, the earliest first. */
export const listScheduledTasks = (): ScheduledTask[] =>
  loadScheduledTasks().toSorted((one, other) => one.nextAt - other.nextAt);

export const cancelScheduledTask = (id: string) =>
  changeScheduledTasks((tasks) => tasks.filter((task) => task.id !== id));

/**
 * Creates a task from each task tag of a reply in this conversation, and tells the user. `failures` says why some tags
 * made no task.
 */
export function extractAndCreateTasks(
  text: string,
  conversationId: string,
): { created: ScheduledTask[]; failures: TaskFailure[] } {
  const created: ScheduledTask[] = [];
  const refused: string[] = [];
  const known = loadScheduledTasks();
  const now = serverTime();
  // The persona may promise the same again, in one reply or with the next step.
  for (const body of new Set(taskTags(text))) {
    const plan = parseTaskTag(body, now);
    if (!plan) refused.push(body);
    else if (![...known, ...created].some((task) => isSamePlan(task, plan)))
      created.push({ id: generateId(), ...plan, createdAt: now, conversationId });
  }
  if (created.length > 0) {
    changeScheduledTasks((tasks) => [...tasks, ...created]);
    const next = formatDueTime(Math.min(...created.map(({ nextAt }) => nextAt)));
    const names = created.slice(0, MOST_NAMED).map(({ content }) => `「${cutEnd(inOneLine(content), MAX_NAMED)}」`);
    const more = created.length > MOST_NAMED ? '等' : '';
    chatNotice.call({
      title: '定时任务',
      message: `✅ 已为你创建 ${created.length} 个定时任务（下次：${next}），到点我会主动提醒你。\n${names.join('')}${more}`,
    });
  }
  for (const { content, nextAt } of created)
    console.log(`[任务] 已创建${quoteTalk(content)}，${formatDueTime(nextAt)}`);
  const broken = findReplyTags(text).filter(({ name, isWhole }) => name === '任务' && !isWhole);
  return {
    created,
    failures: [
      ...refused.map((body) => failureOf(body, created.length > 0)),
      ...broken.map(({ content }) => ({
        text: `定时任务「${cutText(content, MAX_QUOTED)}」没有建成：它没有写完整。`,
        advice: '标签要闭合，里面和后面的方括号要成对。',
      })),
    ],
  };
}

/** What a task is about: 提醒我喝水 and 喝水 are the same. */
const subjectOf = ({ content }: TaskPlan) =>
  content.replace(/^(?:记得)?(?:提醒[我你]?)?(?:记得|要|该)?|[\s\p{P}]/gu, '');

const isSamePlan = (one: TaskPlan, other: TaskPlan) =>
  subjectOf(one) === subjectOf(other) && one.nextAt === other.nextAt && one.intervalMs === other.intervalMs;

/** Whether there is already a task such as a tag with this content asks for. */
export function isArranged(body: string): boolean {
  const plan = parseTaskTag(body, serverTime());
  return plan !== null && loadScheduledTasks().some((task) => isSamePlan(task, plan));
}

const REPEATED_ADVICE =
  '重复的任务会一直重复，不能限定从哪天开始、到什么时候为止或共几次，也不能除去某些日子或时段，内容里只写要做什么。一天有几个时间，就给每个时间各写一个标签，比如“每天 09:00”“每天 21:00”。只在某几天，就写“工作日 21:00”或“每周二四 21:00”这样的时间。总共只有几次，就给每一次各写一个标签，比如“20:00”“21:00”“22:00”；次数多，就去掉限定，并告诉用户到时候在「设置 → 能力 → 定时任务」里取消。';

function failureOf(body: string, hasOthers: boolean): TaskFailure {
  const now = new Date(serverTime()).toLocaleString('zh-CN', { dateStyle: 'full', timeStyle: 'short' });
  const isRepeated = /每|天天|工作日/.test(body);
  return {
    text: `定时任务「${cutText(body, MAX_QUOTED)}」没有建成：它的时间看不懂、不存在、已经过去，或者不止一个。`,
    advice: `时间要写在最前面，先写哪天再写几点，一个任务只写一个；内容里还有别的日子，就一定写明哪天，比如“今天 21:00 提醒我明天带伞”；几点用 24 小时制，或者写明上午还是下午。能用的写法：${TASK_TIMES}。用户只说了出门前、睡觉前这样的时候，就问他是几点。${isRepeated ? REPEATED_ADVICE : ''}现在是${now}。${hasOthers ? '同时说的其他任务已经安排好了，不用再写。' : ''}`,
  };
}

/** The time of a task in words for the user, such as "12/20 09:00", or "2027/1/5 09:00" in another year. */
export const formatDueTime = (time: number): string =>
  new Date(time).toLocaleString('zh-CN', {
    ...(new Date(time).getFullYear() !== new Date().getFullYear() && { year: 'numeric' }),
    month: 'numeric',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });

/** Removes a task that is done, or moves it to its next time. Returns false if it was cancelled or done meanwhile. */
export function completeScheduledTask({ id, nextAt }: ScheduledTask, now = serverTime()): boolean {
  const isPlanned = (task: ScheduledTask) => task.id === id && task.nextAt === nextAt;
  if (!loadScheduledTasks().some(isPlanned)) return false;
  changeScheduledTasks((tasks) =>
    tasks.flatMap((task) => {
      if (!isPlanned(task)) return task;
      const next = task.intervalMs > 0 ? nextTimeAfter(Math.max(now, nextAt), task) : NaN;
      return next ? { ...task, nextAt: next } : [];
    }),
  );
  return true;
}

/** How much longer than its period a task may wait: months differ, and the first time may be later on its day. */
const LONGER_MS = 2 * DAY_MS;

/**
 * Brings back repeated tasks that are further away than they can be. Some computers wake up years ahead until they have
 * asked for the time, and what comes due in that moment gets its next time from it.
 */
export function bringBackTasks(now = serverTime()) {
  // A clock from before the task was made is itself wrong.
  const isStray = ({ nextAt, intervalMs, createdAt }: ScheduledTask) =>
    intervalMs > 0 && now >= createdAt && nextAt - now > intervalMs + Math.min(intervalMs, LONGER_MS);
  if (!loadScheduledTasks().some(isStray)) return;
  changeScheduledTasks((tasks) =>
    tasks.map((task) => {
      if (!isStray(task)) return task;
      // Its reminder may have come too early, and the new one needs an id of its own.
      const nextAt = nextTimeAfter(now, task) + 1;
      console.log(
        `[任务] ${quoteTalk(task.content)}排到了 ${formatDueTime(task.nextAt)}，已改回 ${formatDueTime(nextAt)}`,
      );
      return { ...task, nextAt };
    }),
  );
}

/**
 * The next time of a repeated task: by its own words, or else whole periods from the planned time, so that a late
 * reminder moves nothing. Periods of whole days keep the time of day, also when the clocks change.
 */
function nextTimeAfter(now: number, { nextAt, intervalMs, repeats }: ScheduledTask): number {
  const plan = repeats && parseTaskTag(repeats, now);
  if (plan) return plan.nextAt;
  const days = intervalMs / DAY_MS;
  const after = (periods: number) =>
    Number.isInteger(days)
      ? new Date(nextAt).setDate(new Date(nextAt).getDate() + periods * days)
      : nextAt + periods * intervalMs;
  let periods = Math.floor((now - nextAt) / intervalMs);
  while (after(periods) <= now) periods += 1;
  return after(periods);
}
