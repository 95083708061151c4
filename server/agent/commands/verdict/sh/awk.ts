import { patternUpTo } from './sed.ts';

/** Functions that only calculate, work on texts, or read on in the input. */
const FUNCTIONS =
  /^(atan2|cos|exp|gensub|getline|gsub|index|int|length|log|match|rand|sin|split|sprintf|sqrt|srand|strftime|strtonum|sub|substr|systime|tolower|toupper)$/;
const KEYWORDS = /^(BEGIN|END|if|else|while|for|in|do|return|print|printf|next|nextfile|exit|break|continue|delete)$/;
/** What starts programs, opens other files, or knows the environment or the arguments. */
const RISKY = /^(system|close|fflush|func|function|ENVIRON|ARG[CV]|PROCINFO|SYMTAB|FUNCTAB)$/;

const TOKEN =
  /([ \t]+|#.*)|("(?:[^"\\\n]|\\.)*"|\d+\.?\d*(?:e[+-]?\d+)?|\.\d+)|([A-Za-z_]\w*)(?=(\s*\()?)|(\|\||>=|\+\+|--|[\n;{}()[\]$,<=!~?:&*%^+/>-])/y;
const PATTERN = new RegExp(patternUpTo('/'), 'y');

/**
 * Whether a program for `awk` only prints what it makes of its input. In awk, `>` compares or writes a file, and a slash
 * divides or begins a pattern, as its place decides.
 */
export function isHarmlessAwk(program: string): boolean {
  /** What stands before this place: a value, or `unclear` if versions of awk differ in what a slash means behind it. */
  let before: 'value' | 'unclear' | '' = '';
  /** For each open bracket, whether it holds a condition; and in how many of them `print` stands. */
  const brackets: boolean[] = [];
  let printing = -1;
  /** Whether a `<` may belong to `getline`, and so name another file. */
  let reading = false;
  let word = '';
  for (let at = 0; at < program.length;) {
    if (program[at] === '/' && before !== 'value') {
      PATTERN.lastIndex = at + 1;
      if (before === 'unclear' || !PATTERN.test(program)) return false;
      at = PATTERN.lastIndex;
      before = 'value';
      continue;
    }
    TOKEN.lastIndex = at;
    const found = TOKEN.exec(program);
    if (!found) return false;
    at = TOKEN.lastIndex;
    const [, blank, value, name, call, sign] = found;
    if (blank) continue;
    const last = word;
    word = name ?? '';
    if (value) before = 'value';
    else if (name) {
      if (RISKY.test(name) || (call && !FUNCTIONS.test(name) && !KEYWORDS.test(name))) return false;
      if (name.startsWith('print')) printing = brackets.length;
      if (name === 'getline') reading = true;
      before = KEYWORDS.test(name) ? '' : FUNCTIONS.test(name) ? 'unclear' : 'value';
    } else if (sign === '(' || sign === '[') {
      brackets.push(/^(if|while|for)$/.test(last));
      before = '';
    } else if (sign === ')' || sign === ']') before = brackets.pop() ? 'unclear' : 'value';
    else {
      if ((sign!.startsWith('>') && printing === brackets.length) || (sign === '<' && reading)) return false;
      if (sign === ';' || sign === '}') {
        printing = -1;
        reading = false;
      }
      before = /^(\+\+|--)$/.test(sign!) ? 'unclear' : '';
    }
  }
  return true;
}
