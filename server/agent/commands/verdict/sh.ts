import { PLAIN_LOCALE } from '../../../programs/environment.ts';
import { PROGRAMS } from './programs.ts';
import { addVariable, type Call, newCall, Reader, type Shell, Unclear, type Word } from './shell.ts';

/** Reads commands of the POSIX shell. What only some shells know, such as `$'…'` and `<(…)`, counts as unclear. */
export const SH: Shell = {
  read: (command, home) => new ShReader(command, home).read(),
  nameOf: (name) => name,
  program: (name) => (Object.hasOwn(PROGRAMS, name) ? PROGRAMS[name] : undefined),
};

/** A backslash at the end of a line, in the middle of something, be it a word or an operator such as `$(`. */
const BROKEN = /(^|[^\\ \t])(\\\\)*\\\n/;
const REDIRECTION = /\d?(<<-|<<|<&|>&|>>|>\||<>|<|>)/y;
/**
 * Variables with harmless values, none of which leads to a file of somebody's own. In quotes, this would be the name of
 * a program.
 */
const ASSIGNMENT = new RegExp(`((LANG|LC_[A-Z]+)=${PLAIN_LOCALE}|TZ=\\w[\\w/+-]*)(?=[\\s;&|)]|$)`, 'y');
/** Characters at which the shell would make several words of one, or names of files. */
const SPLITS = /[\s*?[\\]/;

class ShReader extends Reader {
  readonly #home: string;
  /** The texts that `<<` has announced, which begin on the next line. */
  readonly #documents: { end: string; isLiteral: boolean; tabs: boolean }[] = [];

  constructor(command: string, home: string) {
    super(command);
    this.#home = home;
  }

  read(): Call[] {
    if (BROKEN.test(this.source)) throw new Unclear();
    this.#readList();
    return this.calls;
  }

  /** Reads commands, up to the end or the closing bracket. */
  #readList(closing?: ')') {
    if (this.#documents.length > 0) throw new Unclear();
    let call = newCall();
    /** Where the calls of this part of a pipeline begin, with those in its brackets; and whether there is one before. */
    let start = this.calls.length;
    let isPiped = false;
    const next = (separator = '') => {
      if (call.words.length + call.reads.length + call.writes.length > 0) this.calls.push(call);
      call = newCall();
      const part = this.calls.slice(start);
      // A pipe at the end of a line goes on in the next.
      if (part.length === 0) return;
      if (isPiped || separator === '|') part.forEach((other) => (other.isConcurrent = true));
      start = this.calls.length;
      isPiped = separator === '|';
    };
    for (;;) {
      const from = this.at;
      const char = this.peek();
      if (char === closing) {
        if (this.#documents.length > 0) throw new Unclear();
        this.at++;
        return next();
      }
      if (char === undefined || char === ')') throw new Unclear();
      // Some shells look for the end of `$(…)` before they know of comments and texts in it.
      if (closing && this.match(/#|\d*<</y)) throw new Unclear();
      // Some shells take only one digit for a part of the operator, or `<1-9>` for a pattern.
      if (this.match(/\d\d+[<>]|\d?<\d*-\d*>/y)) throw new Unclear();
      const redirection = this.match(REDIRECTION);
      if (redirection) this.#readRedirection(redirection[1]!, call);
      else if (call.words.length === 0 && this.match(ASSIGNMENT)) continue;
      else if (this.match(/[ \t]+|\\\n/y)) continue;
      else if (char === '#') this.match(/[^\n]*/y);
      else if (this.match(/&&|\|\||[;|\n]/y)) {
        next(this.source.slice(from, this.at));
        if (char === '\n') this.#readDocuments();
      } else if (char === '&') throw new Unclear('在后台运行，那时文件可能已经变了');
      else if (char === '(') {
        // After a word, a bracket would define a function.
        if (call.words.length > 0) throw new Unclear();
        this.at++;
        this.#readBrackets();
      } else call.words.push(this.#readWord());
    }
  }

  /** Reads on after the first bracket. With two, some shells calculate, and may change variables. */
  #readBrackets() {
    if (this.peek() === '(') throw new Unclear();
    this.#readList(')');
  }

  #readRedirection(operator: string, call: Call) {
    if (operator.endsWith('&')) {
      // Where a file is named, some shells look for commands in it twice, also between quotes.
      if (!this.match(/(\d|-)(?=[ \t\n;&|)<>]|$)/y)) throw new Unclear();
      return;
    }
    this.match(/[ \t]*/y);
    const from = this.at;
    const word = this.#readWord();
    // Some shells take `>!` for `>|`.
    if (this.at === from || this.source[from] === '!') throw new Unclear();
    if (operator.startsWith('<<')) {
      const end = this.source.slice(from, this.at);
      if (!/^(\w+|'\w+'|"\w+"|\\\w+)$/.test(end)) throw new Unclear();
      this.#documents.push({ end: word.text, isLiteral: !/^\w/.test(end), tabs: operator === '<<-' });
    } else (operator === '<' ? call.reads : call.writes).push(word);
  }

  #readDocuments() {
    for (const { end, isLiteral, tabs } of this.#documents.splice(0)) {
      for (;;) {
        // If the text has no end, some shells read what stands before it once more.
        if (this.at >= this.source.length) throw new Unclear();
        const line = this.match(/([^\n]*)(\n|$)/y)![1]!;
        if ((tabs ? line.replace(/^\t+/, '') : line) === end) break;
        if (!isLiteral && /`|\$[({[]|\\$/.test(line)) throw new Unclear();
      }
    }
  }

  #readWord(): Word {
    const word: Word = { text: '' };
    for (;;) {
      const char = this.peek();
      if (char === undefined || ' \t\n;&|()<>'.includes(char)) return word;
      this.at++;
      if (char === "'") {
        const end = this.source.indexOf("'", this.at);
        if (end < 0) throw new Unclear();
        word.text += this.source.slice(this.at, end);
        this.at = end + 1;
      } else if (char === '"') this.#readQuoted(word);
      else if (char === '\\') {
        const escaped = this.take();
        if (escaped === undefined) throw new Unclear();
        if (escaped !== '\n') word.text += escaped;
      } else if (char === '$' && /['"]/.test(this.peek() ?? '')) throw new Unclear();
      else if (char === '$' || char === '`') this.#readExpansion(char, word, false);
      else {
        // Some shells make several words of `{a,b}`.
        if (char === '{' || char === '}') word.open = true;
        if ('*?['.includes(char)) word.globbed = true;
        word.text += char;
      }
    }
  }

  /** Reads the rest of a text in double quotes. */
  #readQuoted(word: Word) {
    for (;;) {
      const char = this.take();
      if (char === undefined) throw new Unclear();
      if (char === '"') return;
      if (char === '$' || char === '`') this.#readExpansion(char, word, true);
      else if (char === '\\' && '$`"\\\n'.includes(this.peek() ?? ' ')) {
        const escaped = this.take()!;
        if (escaped !== '\n') word.text += escaped;
      } else word.text += char;
    }
  }

  #readExpansion(char: '$' | '`', word: Word, isQuoted: boolean) {
    if (char === '`') {
      const inner = this.match(/([^`\\]*)`/y);
      if (!inner) throw new Unclear();
      this.calls.push(...new ShReader(inner[1]!, this.#home).read());
      word.open = true;
    } else if (this.match(/\(\([\d\s+*/%-]*\)\)/y)) word.open = true;
    else if (this.match(/\(/y)) {
      this.#readBrackets();
      word.open = true;
    } else {
      const name = this.match(/(\w+)|\{(\w+)\}|[?$!#@*-]/y);
      // `$[…]` calculates, and may change variables.
      if (!name && /[{[]/.test(this.peek() ?? '')) throw new Unclear();
      // Some shells know variables such as `$中` and `$~x`.
      if (!name && /[^\s"|)]/.test(this.peek() ?? ' ')) word.open = true;
      else if (!name) word.text += '$';
      else if (isQuoted || (name[0].includes('HOME') && !SPLITS.test(this.#home)))
        addVariable(word, name[1] ?? name[2] ?? '');
      else word.open = true;
    }
  }
}
