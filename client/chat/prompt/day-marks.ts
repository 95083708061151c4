/** Tells a model what time it is, and on which day things were said: "明天" in an old message may be over. */
import { dayWithWeekday } from '../../base/days.ts';
import { clockTime } from '../../base/text.ts';
import type { RequestMessage } from '../../providers/types.ts';

/** A message as it is sent, with the time at which it was said; 0 when that isn't known, or nobody has said it. */
export interface DatedMessage {
  message: RequestMessage;
  time: number;
}

const SAID_ON = '〔以下说于';
const NOW = '〔此刻是';
/** How each mark begins. */
export const TIME_MARK_STARTS = [SAID_ON, NOW];
/** Models also copy them inexactly, or get no further than the beginning. */
const TIME_MARK = new RegExp(`(?:${TIME_MARK_STARTS.join('|')})[^〕\\n]{0,30}(?:〕\\s*|$)`, 'g');

/** A reply, complete or not, without the marks that the model may have copied from the dialogue. */
export const withoutTimeMarks = (reply: string): string => reply.replace(TIME_MARK, '');

/**
 * A message that ends with the time. Only the last one has it: all that stands before it, the next request begins with
 * as well, so that providers can reuse what they have read.
 */
export function withTime(message: RequestMessage, now: Date): RequestMessage {
  const { content } = message;
  const mark = `${NOW}${dayWithWeekday(now)} ${clockTime(now)}〕`;
  if (!Array.isArray(content)) return { ...message, content: `${content}\n${mark}` };
  return { ...message, content: [...content, { type: 'text', text: mark }] };
}

/**
 * Marks where each day begins, unless all was said on a day that the model knows anyway. Only the user's messages carry
 * marks, since a model imitates its own. If the persona has spoken first on a day, the mark is a message.
 */
export function withDays(
  said: readonly DatedMessage[],
  { unlessAllOf }: { unlessAllOf?: Date } = {},
): RequestMessage[] {
  const dayOf = (time: number) => dayWithWeekday(new Date(time));
  const known = unlessAllOf ? dayWithWeekday(unlessAllOf) : '';
  let day = said.every(({ time }) => !time || dayOf(time) === known) ? known : '';
  return said.flatMap(({ message, time }, at) => {
    const before = said[at - 1]?.message.role;
    // A reply after midnight belongs to what it answers.
    const canBeginDay =
      message.role === 'user' || (message.role === 'assistant' && (!before || before === message.role));
    if (!time || dayOf(time) === day || !canBeginDay) return [message];
    day = dayOf(time);
    const mark = `${SAID_ON}${day}〕`;
    return message.role === 'user' ? [startingWith(mark, message)] : [{ role: 'user', content: mark }, message];
  });
}

function startingWith(mark: string, message: RequestMessage): RequestMessage {
  const { content } = message;
  if (!Array.isArray(content)) return { ...message, content: `${mark}\n${content}` };
  return { ...message, content: [{ type: 'text', text: mark }, ...content] };
}
