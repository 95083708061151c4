/**
 * The rest of a pattern, and the character that ends it. Versions differ in whether that may stand in brackets, and in
 * what a `]` means at their beginning.
 */
export function patternUpTo(end: string): string {
  const one = `[^\\]\\\\\\n[${end}]`;
  const brackets = `\\[\\^?(?:\\[:\\w+:\\]|(?!\\^)${one})(?:\\[:\\w+:\\]|${one}|\\\\[^\\]\\n[])*\\]`;
  return `(?:[^\\\\\\n[${end}]|\\\\[^\\n]|${brackets})*[${end}]`;
}

const substitution = (end: string) => `s[${end}]${patternUpTo(end)}(?:[^\\\\\\n${end}]|\\\\[^\\n])*[${end}][gpiI\\d]*`;

const ADDRESS = `(?:\\d+(?:~\\d+)?|\\$|/${patternUpTo('/')}I?)`;
const COMMAND = new RegExp(
  `[\\s;]*(?:${ADDRESS}(?:,[+~]?${ADDRESS})?[ \\t]*(?:![ \\t]*)?)?` +
    `(?:[{}]|(?:${[...'/|,#'].map(substitution).join('|')}|y/[^/\\\\\\n]*/[^/\\\\\\n]*/|` +
    `[=dDgGhHnNpPxzl]|[qQ](?: *\\d+)?|:\\w+|[bt](?: *\\w+)?)[ \\t]*(?=[;\\n}]|$)|` +
    // The text goes on to the end of the line.
    `[aic](?:\\\\\\n?)?[^\\\\\\n]+$|$)`,
  'y',
);

/** Whether a script for `sed` only changes what is printed: it writes and reads no other files, and runs no commands. */
export function isHarmlessSed(script: string): boolean {
  for (COMMAND.lastIndex = 0; COMMAND.lastIndex < script.length;) if (!COMMAND.test(script)) return false;
  return true;
}
