import { setImmediate as nextTask } from 'node:timers/promises';

/** The longest work in one task that keeps nobody else waiting. */
const TASK_MS = 10;

/** Returns a function to be awaited between the steps of a long work. Every few milliseconds, others get their answers. */
export function openPauses(): () => Promise<void> {
  let end = performance.now() + TASK_MS;
  return async () => {
    if (performance.now() < end) return;
    await nextTask();
    end = performance.now() + TASK_MS;
  };
}
