/** Reads a task from the persona's words, such as "每天 09:00 提醒我喝水". All times are local. */
import { findReplyTags } from '../../chat/roleplay/reply-tags.ts';
import { readTiming, type Timing } from './timing.ts';

export interface TaskPlan extends Omit<Timing, 'rest'> {
  content: string;
}

/** The text is a task tag or only what stands in it. Null when it doesn't tell exactly one time to come. */
export function parseTaskTag(text: string, now = Date.now()): TaskPlan | null {
  const timing = readTiming((taskTags(text)[0] ?? text).trim(), now);
  if (!timing) return null;
  const { rest, ...when } = timing;
  const content = rest.replace(/^的?[\s，,。、：:；;）)|/—-]*|(?<![，,。.\s])[，,。.\s]+$/g, '');
  return { content: content || '定时提醒', ...when };
}

/** What stands in the task tags of a reply. */
export const taskTags = (text: string): string[] =>
  findReplyTags(text).flatMap(({ name, isWhole, content }) => (name === '任务' && isWhole ? content : []));
