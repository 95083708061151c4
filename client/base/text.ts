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
  // To make one takes longer than to use it a hundred times.
  const key = JSON.stringify(format);
  if (!dayFormats.has(key)) dayFormats.set(key, new Intl.DateTimeFormat(undefined, format));
  return dayFormats.get(key)!.format(date);
}

/** What is left of a formatted text when only its words count. */
export function plainWords(text: string): string {
  const lines = text.split('\n');
  const isRule = (line: string) => line.includes('--') && /^\s*\|[\s|:-]+$/.test(line);
  const rows = lines.some(isRule) ? lines.filter((line) => !isRule(line)).map((line) => line.replaceAll('|', ' ')) : lines;
  return rows.join(' ').replace(/<[^>]*>/g, ' ').replace(/[`*_>#]/g, '').replace(/\s+/g, ' ').trim();
}
