import { parseIsoTime } from '../base/days.ts';
import { timeOfId } from '../base/ids.ts';
import type { ChatMessage } from './records.ts';

/** The id of a reminder's message: that of the task, and when it was due. */
const REMINDER = /^id_[a-z\d]+_[a-z\d]+_(\d{13})$/;

/** Whether the persona has begun by herself, with a reminder that came due. */
export const isReminder = ({ id }: ChatMessage): boolean => REMINDER.test(id);

/**
 * When a message was said; 0 when that isn't known. Our own messages have the date in their ids, and only the time of
 * day in `timestamp`.
 */
export const timeOfMessage = ({ id, timestamp, remindedAt }: ChatMessage): number =>
  parseIsoTime(timestamp) || remindedAt || Number(REMINDER.exec(id)?.[1] ?? timeOfId(id));
