/** Reads JSON that a model has written, with the usual slips. */
import { jsonrepair } from 'jsonrepair';
import { parseJson } from './json.ts';

/**
 * The value of a model's JSON; null when it is invalid. Slips are mended where the meaning is certain. What ends too
 * early stays invalid: half a command must not pass for a whole one.
 */
export function parseModelJson(text: string): any {
  const json = text.trim();
  return parseJson(json) ?? (isWhole(json) ? (parseJson(withEscapedBreaks(json)) ?? parseJson(mended(json))) : null);
}

const STRING_OR_BRACKET = /"[^"\\]*(?:\\.?[^"\\]*)*(?:"|$)|[[\]{}]/gs;

/** Where the brackets of a JSON text close, and how many are open behind that. Those within strings don't count. */
export function* closingBrackets(text: string): Generator<{ end: number; open: number }> {
  let open = 0;
  for (const { 0: part, index } of text.matchAll(STRING_OR_BRACKET)) {
    if (part === '{' || part === '[') open += 1;
    else if (part === '}' || part === ']') yield { end: index + 1, open: (open -= 1) };
  }
}

/** The JSON object or list with which a text begins; empty when it doesn't end. */
export function leadingJson(text: string): string {
  for (const { end, open } of closingBrackets(text)) if (open === 0) return text.slice(0, end);
  return '';
}

/** The end of a last value that is closed itself. After a bare word, a quotation mark may be missing. */
const CLOSED_VALUE = /(?:["'”’`\d[{]|true|false|null|none)[\s,\]}]*$/i;

const isWhole = (json: string) => json !== '' && leadingJson(json) === json && CLOSED_VALUE.test(json);

/** The most usual slip: line breaks and tabs within a text. */
const withEscapedBreaks = (json: string) =>
  json.replace(STRING_OR_BRACKET, (part) => part.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1)));

/** Twice the length takes far more than twice the time: a long web page would stop everything else for a minute. */
const LONGEST_MENDED = 40_000;

/** The text as valid JSON; empty when that is impossible, or would cost any of its content. */
function mended(json: string): string {
  if (json.length > LONGEST_MENDED) return '';
  try {
    const valid = jsonrepair(withBackslashes(json));
    return contentOf(valid) === contentOf(json) ? valid : '';
  } catch {
    return '';
  }
}

/** All that a repair must keep, such as what looks like a comment. */
const contentOf = (json: string) =>
  json
    .replace(/\\[nrt]|[\s"'“”‘’`,\\]/g, '')
    .toLowerCase()
    .replaceAll('none', 'null');

/**
 * Doubles the backslashes that stand for themselves, as in "C:\Users" or "\d". Throws where others may be meant so,
 * too: the "\n" of "C:\Users\new" is no line break.
 */
function withBackslashes(json: string): string {
  const escapes = json.match(/\\./gs) ?? [];
  const own = new Set(escapes.filter((escape) => /[^"'\\/bfnrtu]$/.test(escape)));
  if (own.size === 0) return json;
  if (escapes.some((escape) => /[bfnrtu]$/.test(escape))) throw new Error('ambiguous backslashes');
  return json.replace(/\\./gs, (escape) => (own.has(escape) ? `\\${escape}` : escape));
}
