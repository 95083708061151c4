/** Tells a model on which day things were said: "明天" in an old message may be over. */
import { dayWithWeekday } from '../../base/days.ts';
import type { RequestMessage } from '../../providers/types.ts';

/** A message as it is sent, with the time at which it was said; 0 when that isn't known, or nobody has said it. */
export interface DatedMessage {
  message: RequestMessage;
  time: number;
}

/** How each mark begins. */
export const DAY_MARK_START = '〔以下说于';
const dayMark = (day: string) => `${DAY_MARK_START}${day}〕`;
/** Models also copy it inexactly, or get no further than its beginning. */
const DAY_MARK = new RegExp(`${DAY_MARK_START}[^〕\\n]{0,30}(?:〕\\s*|$)`, 'g');

/** A reply, complete or not, without the marks that the model may have copied from the dialogue. */
export const withoutDayMarks = (reply: string): string => reply.replace(DAY_MARK, '');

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
    const mark = dayMark(day);
    return message.role === 'user' ? [startingWith(mark, message)] : [{ role: 'user', content: mark }, message];
  });
}

function startingWith(mark: string, message: RequestMessage): RequestMessage {
  const { content } = message;
  if (!Array.isArray(content)) return { ...message, content: `${mark}\n${content}` };
  return { ...message, content: [{ type: 'text', text: mark }, ...content] };
}
