/** Days as models read them, and as stored texts name them. */

/** Writes a day as 2026年8月8日. */
export const fullDate = (time: Date): string => `${time.getFullYear()}年${time.getMonth() + 1}月${time.getDate()}日`;

/** A day with its weekday, as 2026年8月8日星期六. A model that knows both rightly understands "下周三". */
export const dayWithWeekday = (time: Date): string => `${fullDate(time)}星期${'日一二三四五六'[time.getDay()]}`;
