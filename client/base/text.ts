/** The first `max` code units of a text, never ending in half a character. */
export function cutText(text: string, max: number): string {
  const cut = text.slice(0, max);
  return cut.length < text.length ? cut.replace(/[\uD800-\uDBFF]$/, '') : cut;
}

/** A time of day as it was formatted when something was said, without its seconds. */
export const withoutSeconds = (time: unknown) => String(time ?? '').replace(/^(\D*\d+:\d+):\d+/, '$1');

/** What is left of a formatted text when only its words count. */
export function plainWords(text: string): string {
  return text.replace(/<[^>]*>/g, ' ').replace(/[`*_>#]/g, '').replace(/^[\s|:-]+$/gm, '').replaceAll('|', ' ').replace(/\s+/g, ' ').trim();
}
