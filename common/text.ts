/** Cuts a text to `max` code units, without splitting a surrogate pair. */
export function cutText(text: string, max: number): string {
  const cut = text.slice(0, max);
  return cut.length < text.length ? cut.replace(/[\uD800-\uDBFF]$/, '') : cut;
}

/** Cuts a text to `max` code units, with "…" where more followed. */
export const cutEnd = (text: string, max: number): string => (text.length > max ? `${cutText(text, max)}…` : text);

/** Cuts the middle of a text, for `max` code units in all: programs say at the end why they have failed. */
export function cutMiddle(text: string, max: number, gap = '…'): string {
  if (text.length <= max) return text;
  const half = Math.floor((max - gap.length) / 2);
  return cutText(text, half) + gap + text.slice(-half).replace(/^[\uDC00-\uDFFF]/, '');
}

/**
 * The text without the characters at its end that fit `character`. A pattern like `/\/+$/` would begin anew at each of
 * thousands that stand in the middle.
 */
export function withoutEnd(text: string, character: RegExp): string {
  let end = text.length;
  while (end > 0 && character.test(text[end - 1]!)) end--;
  return text.slice(0, end);
}

/** The text in one line, with each run of white space as one blank. */
export const inOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();

export const twoDigits = (part: number) => String(part).padStart(2, '0');

/** The day in the user's time zone, as `2025-10-17`. */
export const localDay = (time: Date): string =>
  [time.getFullYear(), twoDigits(time.getMonth() + 1), twoDigits(time.getDate())].join('-');

/** The longest text of a page, file or tool result that reaches the model. */
export const MAX_MATERIAL = 50_000;

/** Cuts a text from outside for the model, with a note if it was too long. */
export function cutMaterial(text: string): string {
  if (text.length <= MAX_MATERIAL) return text;
  const shown = cutText(text, MAX_MATERIAL);
  return `${shown}\n\n（没有读完：全文有 ${text.length} 个字符，这里只有开头的 ${shown.length} 个。）`;
}

/** Finds the sentences of a text with what ends them, each with its words as the first group. */
export const SENTENCES = /([^。！？!?；;\n]+)[。！？!?；;\n”’」』)）]*/g;
