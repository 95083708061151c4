/** Tells what a model means in its reply from what it only shows there. */

/** Code, in which marks and tags are only shown. While it is arriving, it has no end. */
export const CODE = '(?<code>```[^]*?(?:```|$)|`[^`\\n]+`)';

/**
 * The matches that a reply means. Those in code, in quotation marks and in brackets, as in a file that a tag saves, are
 * only text. `markup` also has to match `CODE`.
 */
export function* meantIn(text: string, markup: RegExp): Generator<RegExpExecArray> {
  let read = 0;
  let openBrackets = 0;
  for (const found of text.matchAll(markup)) {
    const { 0: match, index, groups } = found;
    for (const [bracket] of text.slice(read, index).matchAll(/[[\]［］【】]/g))
      openBrackets = Math.max(0, openBrackets + ('[［【'.includes(bracket) ? 1 : -1));
    read = index + match.length;
    if (!groups!.code && openBrackets === 0 && !/["'“‘「『]/.test(text[index - 1] ?? '')) yield found;
  }
}
