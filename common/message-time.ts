/** When something was said. */
import { timeOfId } from './time-of-id.ts';

/**
 * The time in a text such as 2026-08-11T12:00:00Z; 0 for any other text. Browsers would also read a time into the name
 * of a day.
 */
export const parseIsoTime = (text: string): number => (/^\d{4}-\d\d-\d\dT/.test(text) && Date.parse(text)) || 0;

/** The id of a reminder's message: that of the task, and when it was due. */
const REMINDER = /^id_[a-z\d]+_[a-z\d]+_(\d{13})$/;

interface Timed {
  id: string;
  timestamp: string;
  remindedAt?: number;
}

/** Whether the persona has begun by herself, with a reminder that came due. */
export const isReminder = ({ id }: Pick<Timed, 'id'>): boolean => REMINDER.test(id);

/**
 * When a message was said; 0 when that isn't known. Our own messages have the date in their ids, and only the time of
 * day in `timestamp`.
 */
export const timeOfMessage = ({ id, timestamp, remindedAt }: Timed): number =>
  parseIsoTime(timestamp) || remindedAt || Number(REMINDER.exec(id)?.[1] ?? timeOfId(id));
