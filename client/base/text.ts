/** The first `max` code units of a text, never ending in half a character. */
export function cutText(text: string, max: number): string {
  const cut = text.slice(0, max);
  return cut.length < text.length ? cut.replace(/[\uD800-\uDBFF]$/, '') : cut;
}

const dayFormats = new Map<string, Intl.DateTimeFormat>();

/** Empty for what is no time. */
export function formatDay(time: string, format: Intl.DateTimeFormatOptions): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return '';
  // To make one takes longer than to use it a hundred times. Each keeps the time zone in which it was made.
  const key = JSON.stringify([format, date.getTimezoneOffset()]);
  if (!dayFormats.has(key)) dayFormats.set(key, new Intl.DateTimeFormat(undefined, format));
  return dayFormats.get(key)!.format(date);
}
