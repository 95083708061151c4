/** Reads the scheduled tasks as they are stored, the same way on page and server. */
import { isRecord } from './json.ts';

export interface TaskPlan {
  content: string;
  nextAt: number;
  /** The time between two reminders; 0 for a single one. */
  intervalMs: number;
  /** The words that say when the task is due, if each next time follows from the calendar. */
  repeats?: string;
}

export interface ScheduledTask extends TaskPlan {
  id: string;
  createdAt: number;
  /** Where the user has asked for it. Older versions didn't note that. */
  conversationId?: string;
}

/** The last moment that a date can name. */
const LAST_TIME = 8.64e15;
/** The shortest period that anyone can ask for, half a minute. */
const SHORTEST_MS = 30_000;

/** The tasks in a list that a backup, a plug-in or an older version may have written. */
export const tasksIn = (stored: unknown): ScheduledTask[] =>
  Array.isArray(stored) ? stored.filter(isTask).map(withPossibleTimes) : [];

const isTask = (value: unknown): value is ScheduledTask =>
  isRecord(value) &&
  [value.id, value.content, value.repeats ?? '', value.conversationId ?? ''].every(
    (text) => typeof text === 'string',
  ) &&
  Number.isFinite(value.nextAt);

/** A task whose period makes no sense comes once: repeated as often as possible, it would cost the user money. */
const withPossibleTimes = (task: ScheduledTask): ScheduledTask => ({
  ...task,
  nextAt: Math.min(LAST_TIME, Math.max(0, Math.round(task.nextAt))),
  intervalMs: task.intervalMs >= SHORTEST_MS && task.intervalMs <= LAST_TIME ? task.intervalMs : 0,
});
