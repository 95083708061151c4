/** The hour of "下午1:23:43", "2:05 am" or an ISO time, in local time; null when there is none. */
export function messageHour(timestamp: unknown): number | null {
  const text = String(timestamp ?? '');
  if (/^\d{4}-\d\d-\d\d/.test(text)) {
    const hour = new Date(text).getHours();
    return Number.isNaN(hour) ? null : hour;
  }
  const clock = /(?<!\d)(\d{1,2})\s*[:点]/.exec(text);
  if (!clock) return null;
  let hour = Number(clock[1]);
  if (/下午|晚上|pm/i.test(text) && hour < 12) hour += 12;
  else if (/凌晨|早上|上午|am/i.test(text) && hour === 12) hour = 0;
  return hour < 24 ? hour : null;
}

/** Whether a message with this time is from between midnight and three o'clock. */
export const isInDeepNight = (timestamp: unknown): boolean => (messageHour(timestamp) ?? 24) < 3;
