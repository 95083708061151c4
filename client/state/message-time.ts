import { parseIsoTime } from '../base/days.ts';
import { timeOfId } from '../base/ids.ts';
import type { ChatMessage } from './records.ts';

/**
 * When a message was said; 0 when that isn't known. Our own messages have the date in their ids, and only the time of
 * day in `timestamp`.
 */
export const timeOfMessage = ({ id, timestamp }: ChatMessage): number => parseIsoTime(timestamp) || timeOfId(id);
