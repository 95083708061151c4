import { PLAIN_LOCALE } from '../../../programs/environment.ts';
import { PROGRAMS } from './programs.ts';
import { addVariable, type Call, newCall, type Shell, Unclear, type Word } from './shell.ts';

/** The POSIX shell. What only some shells know, such as `$'…'` and `<(…)`, counts as unclear. */
export const SH: Shell = {
  read: readSh,
  nameOf: (name) => name,
  program: (name) => (Object.hasOwn(PROGRAMS, name) ? PROGRAMS[name] : undefined),
};

/** A line that goes on in the middle of something, be it a word or an operator such as `$(`. */
const BROKEN = /(^|[^\\ \t])(\\\\)*\\\n/;
const REDIRECTION = /\d?(<<-|<<|<&|>&|>>|>\||<>|<|>)/y;
/** None of these values leads to a file of somebody's own. In quotes, it would be the name of a program. */
const ASSIGNMENT = new RegExp(`((LANG|LC_[A-Z]+)=${PLAIN_LOCALE}|TZ=\\w[\\w/+-]*)(?=[\\s;&|)]|$)`, 'y');
/** What the shell would make several words of, or names of files. */
const SPLITS = /[\s*?[\\]/;

function readSh(source: string, home: string): Call[] {
  if (BROKEN.test(source)) throw new Unclear();
  const calls: Call[] = [];
  const documents: { end: string; isLiteral: boolean; tabs: boolean }[] = [];
  let at = 0;

  /** Commands, up to the end or the closing bracket. */
  function readList(closing?: ')') {
    if (documents.length > 0) throw new Unclear();
    let call = newCall();
    const next = () => {
      if (call.words.length + call.reads.length + call.writes.length > 0) calls.push(call);
      call = newCall();
    };
    for (;;) {
      const char = source[at];
      if (char === closing) {
        if (documents.length > 0) throw new Unclear();
        at++;
        return next();
      }
      if (char === undefined || char === ')') throw new Unclear();
      // Some shells look for the end of `$(…)` before they know of comments and texts in it.
      if (closing && match(/#|\d*<</y)) throw new Unclear();
      // Some take only one digit for a part of the operator, or `<1-9>` for a pattern.
      if (match(/\d\d+[<>]|\d?<\d*-\d*>/y)) throw new Unclear();
      const redirection = match(REDIRECTION);
      if (redirection) readRedirection(redirection[1]!, call);
      else if (call.words.length === 0 && match(ASSIGNMENT)) continue;
      else if (match(/[ \t]+|\\\n/y)) continue;
      else if (char === '#') match(/[^\n]*/y);
      else if (match(/&&|[;|\n]/y)) {
        next();
        if (char === '\n') readDocuments();
      } else if (char === '&') throw new Unclear('在后台运行，那时文件可能已经变了');
      else if (char === '(') {
        // After a word it would define a function.
        if (call.words.length > 0) throw new Unclear();
        at++;
        readBrackets();
      } else call.words.push(readWord());
    }
  }

  /** After the first bracket. With two, some shells calculate, and may change variables. */
  function readBrackets() {
    if (source[at] === '(') throw new Unclear();
    readList(')');
  }

  function match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = at;
    const found = pattern.exec(source);
    if (found) at = pattern.lastIndex;
    return found;
  }

  function readRedirection(operator: string, call: Call) {
    if (operator.endsWith('&')) {
      // Where a file is named, some shells look for commands in it twice, also between quotes.
      if (!match(/(\d|-)(?=[ \t\n;&|)<>]|$)/y)) throw new Unclear();
      return;
    }
    match(/[ \t]*/y);
    const from = at;
    const word = readWord();
    // Some shells take `>!` for `>|`.
    if (at === from || source[from] === '!') throw new Unclear();
    if (operator.startsWith('<<')) {
      const end = source.slice(from, at);
      if (!/^(\w+|'\w+'|"\w+"|\\\w+)$/.test(end)) throw new Unclear();
      documents.push({ end: word.text, isLiteral: !/^\w/.test(end), tabs: operator === '<<-' });
    } else (operator === '<' ? call.reads : call.writes).push(word);
  }

  /** The texts that `<<` announced on the line before. */
  function readDocuments() {
    for (const { end, isLiteral, tabs } of documents.splice(0)) {
      for (;;) {
        // Without an end, some shells read the text before it once more.
        if (at >= source.length) throw new Unclear();
        const line = match(/([^\n]*)(\n|$)/y)![1]!;
        if ((tabs ? line.replace(/^\t+/, '') : line) === end) break;
        if (!isLiteral && /`|\$[({[]|\\$/.test(line)) throw new Unclear();
      }
    }
  }

  function readWord(): Word {
    const word: Word = { text: '' };
    for (;;) {
      const char = source[at];
      if (char === undefined || ' \t\n;&|()<>'.includes(char)) return word;
      at++;
      if (char === "'") {
        const end = source.indexOf("'", at);
        if (end < 0) throw new Unclear();
        word.text += source.slice(at, end);
        at = end + 1;
      } else if (char === '"') readQuoted(word);
      else if (char === '\\') {
        const escaped = source[at++];
        if (escaped === undefined) throw new Unclear();
        if (escaped !== '\n') word.text += escaped;
      } else if (char === '$' && /['"]/.test(source[at] ?? '')) throw new Unclear();
      else if (char === '$' || char === '`') readExpansion(char, word, false);
      else {
        // Some shells make several words of `{a,b}`.
        if (char === '{' || char === '}') word.open = true;
        if ('*?['.includes(char)) word.globbed = true;
        word.text += char;
      }
    }
  }

  /** The rest of a text in double quotes. */
  function readQuoted(word: Word) {
    for (;;) {
      const char = source[at++];
      if (char === undefined) throw new Unclear();
      if (char === '"') return;
      if (char === '$' || char === '`') readExpansion(char, word, true);
      else if (char === '\\' && '$`"\\\n'.includes(source[at] ?? ' ')) {
        const escaped = source[at++]!;
        if (escaped !== '\n') word.text += escaped;
      } else word.text += char;
    }
  }

  function readExpansion(char: '$' | '`', word: Word, isQuoted: boolean) {
    if (char === '`') {
      const inner = match(/([^`\\]*)`/y);
      if (!inner) throw new Unclear();
      calls.push(...readSh(inner[1]!, home));
      word.open = true;
    } else if (match(/\(\([\d\s+*/%-]*\)\)/y)) word.open = true;
    else if (match(/\(/y)) {
      readBrackets();
      word.open = true;
    } else {
      const name = match(/(\w+)|\{(\w+)\}|[?$!#@*-]/y);
      // `$[…]` calculates, and may change variables.
      if (!name && /[{[]/.test(source[at] ?? '')) throw new Unclear();
      // Some shells know variables such as `$中` and `$~x`.
      if (!name && /[^\s"|)]/.test(source[at] ?? ' ')) word.open = true;
      else if (!name) word.text += '$';
      else if (isQuoted || (name[0].includes('HOME') && !SPLITS.test(home)))
        addVariable(word, name[1] ?? name[2] ?? '');
      else word.open = true;
    }
  }

  readList();
  return calls;
}
