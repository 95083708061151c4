import { PROGRAMS } from './programs.ts';
import { addVariable, type Call, newCall, type Shell, Unclear, type Word } from './shell.ts';

/** The POSIX shell. What only some shells know, such as `$'…'` and `<(…)`, counts as unclear. */
export const SH: Shell = {
  read: readSh,
  nameOf: (name) => name,
  program: (name) => (Object.hasOwn(PROGRAMS, name) ? PROGRAMS[name] : undefined),
};

const REDIRECTION = /\d*(<<-|<<|<&|>&|>>|>\||<>|<|>)/y;
/** None of these values leads to a file of somebody's own. */
const HARMLESS_ASSIGNMENT = /^((LANG|LC_[A-Z]+)=[\w.@-]*|TZ=\w[\w/+-]*)$/;
/** What the shell would make several words of, or names of files. */
const SPLITS = /[\s*?[\\]/;

function readSh(source: string, home: string): Call[] {
  const calls: Call[] = [];
  const documents: { end: string; isLiteral: boolean; tabs: boolean }[] = [];
  let at = 0;

  /** Commands, up to the end or the closing bracket. */
  function readList(closing?: ')') {
    if (documents.length > 0) throw new Unclear();
    let call = newCall();
    const next = () => {
      while (call.words[0] && !call.words[0].open && HARMLESS_ASSIGNMENT.test(call.words[0].text)) call.words.shift();
      if (call.words.length + call.reads.length + call.writes.length > 0) calls.push(call);
      call = newCall();
    };
    for (;;) {
      const char = source[at];
      if (char === closing) {
        if (closing && documents.length > 0) throw new Unclear();
        at++;
        return next();
      }
      if (char === undefined || char === ')') throw new Unclear();
      const redirection = match(REDIRECTION);
      if (redirection) readRedirection(redirection[1]!, call);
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
    match(/[ \t]*/y);
    const from = at;
    const word = readWord();
    if (at === from) throw new Unclear();
    if (operator.startsWith('<<')) {
      const end = source.slice(from, at);
      if (!/^(\w+|'\w+'|"\w+"|\\\w+)$/.test(end)) throw new Unclear();
      documents.push({ end: word.text, isLiteral: !/^\w/.test(end), tabs: operator === '<<-' });
    } else if (operator === '<') call.reads.push(word);
    else if (!operator.endsWith('&') || !/^(\d+|-)$/.test(word.text)) call.writes.push(word);
  }

  /** The texts that `<<` announced on the line before. */
  function readDocuments() {
    for (const { end, isLiteral, tabs } of documents.splice(0)) {
      for (;;) {
        const line = match(/([^\n]*)(\n|$)/y)![1]!;
        if ((tabs ? line.replace(/^\t+/, '') : line) === end) break;
        if (!isLiteral && /`|\$[({]|\\$/.test(line)) throw new Unclear();
        if (at >= source.length) break;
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
        if (escaped !== '\n') word.text += escaped ?? '\\';
      } else if (char === '$' && /['"]/.test(source[at] ?? '')) throw new Unclear();
      else if (char === '$' || char === '`') readExpansion(char, word, false);
      else {
        // Some shells make several words of `{a,b}`.
        if (char === '{' || char === '}') word.open = true;
        if (word.text === '' && '*?['.includes(char)) word.globbed = true;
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
      if (!name && source[at] === '{') throw new Unclear();
      if (!name) word.text += '$';
      else if (isQuoted || (name[0].includes('HOME') && !SPLITS.test(home)))
        addVariable(word, name[1] ?? name[2] ?? '');
      else word.open = true;
    }
  }

  readList();
  return calls;
}
