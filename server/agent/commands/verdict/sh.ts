import { PLAIN_LOCALE } from '../../../programs/environment.ts';
import { type Call, newCall, programIn, type Shell, Unclear } from './call.ts';
import { filesOfBuiltin } from './sh/builtins.ts';
import { startedCalls } from './sh/find.ts';
import { isNumber, type Output, outputOf, type ShWord } from './sh/output.ts';
import { PROGRAMS } from './sh/programs.ts';
import { NUMBER, TEXT, VARIABLE, WordReader } from './sh/words.ts';

/** Reads commands of the POSIX shell. What only some shells know, such as `$'…'` and `<(…)`, counts as unclear. */
export const SH: Shell = {
  read: (command, home) => new ShReader(command, home, { variables: new Map(), reread: 0, loops: 0 }).read(),
  nameOf: (name) => name,
  program: (name, first) => programIn(PROGRAMS, name, first),
};

/** A backslash at the end of a line, in the middle of something, be it a word or an operator such as `$(`. */
const BROKEN = /(^|[^\\ \t])(\\\\)*\\\n/;
const REDIRECTION = /\d?(<<-|<<|<&|>&|>>|>\||<>|<|>)/y;
/**
 * Variables with harmless values, none of which leads to a file of somebody's own; and `IFS` for `read` alone. In
 * quotes, this would be the name of a program.
 */
const ASSIGNMENT = new RegExp(
  `((LANG|LC_[A-Z]+)=${PLAIN_LOCALE}|TZ=(?<quote>["']?)\\w[\\w/+-]*\\k<quote>)(?=[ \\t\\n;&|)]|$)|IFS=('[^']*'|[,:]?)(?=[ \\t]+read[ \\t])`,
  'y',
);
const OWN_ASSIGNMENT = new RegExp(`(${VARIABLE})=`, 'y');
const LOOP = new RegExp(`[ \\t]+(${VARIABLE})[ \\t]+in(?=[ \\t])`, 'y');
const KEYWORD = /(if|then|elif|else|fi|for|while|do|done|[{}!])(?=[ \t\n;&|()<>]|$)/y;
/** How many characters are read once more, as they stand in loops. */
const MOST_REREAD = 100_000;

class ShReader extends WordReader {
  /** What the command was found to run so far. */
  readonly #calls: Call[] = [];
  /** The texts that `<<` has announced, which begin on the next line. */
  readonly #documents: { end: string; isLiteral: boolean; tabs: boolean }[] = [];
  /** Calls whose input is a file or a text, and not what the pipeline hands on. */
  readonly #withOwnInput = new Set<Call>();
  /** How many brackets are open. */
  #depth = 0;
  /** How often errors go where all other output goes. They may quote any text. */
  #mergedErrors = 0;

  read(): Call[] {
    this.#readWhole();
    return this.#calls;
  }

  #readWhole(): Output {
    if (BROKEN.test(this.source)) throw new Unclear();
    const { output } = this.#readList('');
    return this.#mergedErrors > 0 ? 'text' : output;
  }

  protected readInner(command: string): Output {
    const inner = new ShReader(command, this.home, this.scope);
    inner.#depth = 1;
    const output = inner.#readWhole();
    this.#calls.push(...inner.#calls);
    return output;
  }

  /** With two brackets, some shells calculate, and may change variables. */
  protected readBrackets(): Output {
    if (this.peek() === '(') throw new Unclear();
    const before = this.#mergedErrors;
    this.#depth++;
    const { output } = this.#readList(')');
    this.#depth--;
    return this.#mergedErrors > before ? 'text' : output;
  }

  /** Reads commands, up to the bracket or one of the words that may end them; '' is the end of the text. */
  #readList(...ends: string[]): { end: string; output: Output } {
    if (this.#documents.length > 0) throw new Unclear();
    let call = newCall();
    /** Where the calls of this part of a pipeline begin, with those in its brackets; and the part before it. */
    let start = this.#calls.length;
    let before: Call[] = [];
    const printing: Call[] = [];
    /** Whether all that was read so far does run, in this very shell. */
    let isCertain = ends.includes('') && this.#depth === 0;
    const next = (separator = '') => {
      if (call.words.length > 0) this.#calls.push(...this.#complete(call, before));
      // Behind brackets and loops: their files are opened before they begin.
      else if (call.reads.length + call.writes.length > 0) this.#calls.splice(start, 0, call);
      call = newCall();
      const part = this.#calls.slice(start);
      // A pipe at the end of a line goes on in the next.
      if (part.length === 0) return;
      if (before.length > 0 || separator === '|') part.forEach((other) => (other.isConcurrent = true));
      if (separator !== '|') printing.push(...part);
      start = this.#calls.length;
      before = separator === '|' ? part : [];
    };
    for (;;) {
      const from = this.at;
      const char = this.peek();
      const isFirst = call.words.length + call.reads.length + call.writes.length === 0;
      const keyword = this.#readKeyword(isFirst);
      if (keyword !== undefined) {
        if (!ends.includes(keyword)) {
          this.#readCompound(keyword);
          continue;
        }
        if (this.#documents.length > 0) throw new Unclear();
        next();
        return { end: keyword, output: outputOf(printing) };
      }
      // Some shells look for the end of `$(…)` before they know of comments and texts in it.
      if (this.#depth > 0 && this.match(/#|\d*<</y)) throw new Unclear();
      // Some shells take only one digit for a part of the operator, or `<1-9>` for a pattern.
      if (this.match(/\d\d+[<>]|\d?<\d*-\d*>/y)) throw new Unclear();
      const redirection = this.match(REDIRECTION);
      if (redirection) this.#readRedirection(redirection[1]!, call);
      else if (call.words.length === 0 && this.match(ASSIGNMENT)) {
        if (this.source.startsWith('TZ', from)) this.scope.movesClock = true;
      } else if (isFirst && this.match(OWN_ASSIGNMENT))
        this.#readAssignment(this.source.slice(from, this.at - 1), isCertain);
      else if (this.match(/[ \t]+|\\\n/y)) continue;
      else if (char === '#') this.match(/[^\n]*/y);
      else if (this.match(/&&|\|\||[;|\n]/y)) {
        next(this.source.slice(from, this.at));
        if (char === '&' || char === '|') isCertain = false;
        if (char === '\n') this.#readDocuments();
      } else if (char === '&') throw new Unclear('在后台运行，那时文件可能已经变了');
      else if (char === '(') {
        // After a word, a bracket would define a function, or belong to a pattern.
        if (!isFirst) throw new Unclear();
        this.at++;
        this.readBrackets();
      } else this.#addWord(call);
    }
  }

  /** Takes what may end commands, or begin some that hold others: a bracket, a word, or the end of the text, as ''. */
  #readKeyword(isFirst: boolean): string | undefined {
    if (this.peek() === undefined) return '';
    return this.match(/\)/y)?.[0] ?? (isFirst ? this.match(KEYWORD)?.[0] : undefined);
  }

  #addWord(call: Call) {
    const word = this.readWord();
    call.words.push(word);
    // Whatever the program does with it, the shell looks for files that fit a pattern.
    if (word.isPattern && word.text !== '[') (call.looksUp ??= []).push(word);
  }

  /** The programs that a call starts. */
  #complete(call: Call, before: Call[]): Call[] {
    (call.looksUp ??= []).push(...filesOfBuiltin(call.words));
    const [name, ...args] = call.words.map((word) => word.text);
    if (name === 'read') args.forEach((arg) => this.#assign(arg, TEXT));
    // Who knows where the next round would begin?
    if (name === 'cd' && this.scope.loops > 0) throw new Unclear();
    return startedCalls(call, this.#withOwnInput.has(call) ? [] : before);
  }

  /** Reads what begins with a keyword. All of it is judged, as if every condition held. */
  #readCompound(keyword: string) {
    if (keyword === '{') this.#readList('}');
    else if (keyword === 'if') {
      let end = 'elif';
      while (end === 'elif') {
        this.#readList('then');
        end = this.#readList('elif', 'else', 'fi').end;
      }
      if (end === 'else') this.#readList('fi');
    } else if (keyword === 'while') {
      this.#repeat([1, 2], () => {
        this.#readList('do');
        this.#readList('done');
      });
    } else if (keyword === 'for') this.#readFor();
    else if (keyword !== '!') throw new Unclear();
  }

  /** Reads the body of `for` anew for each word, as if that stood in the place of the variable. */
  #readFor() {
    const name = this.match(LOOP)?.[1];
    if (!name) throw new Unclear();
    const list = { ...newCall(), words: [{ text: ':' }] };
    while (!this.match(/[ \t]*[;\n][ \t\n]*do(?=[ \t\n])/y)) {
      this.match(/[ \t]+/y);
      const from = this.at;
      if (this.peek() !== '#') this.#addWord(list);
      if (this.at === from) throw new Unclear();
    }
    this.#calls.push(list);
    const words = list.words.slice(1).map(valueOf);
    const earlier = this.scope.variables.get(name);
    // One that stands for several files may find in a later round what the command has made in the first.
    const rounds = words.flatMap((word) => (word.open || word.globbed ? [word, word] : [word]));
    this.#repeat(rounds.length > 0 ? rounds : [TEXT], (word) => {
      this.scope.variables.set(name, word);
      this.#readList('done');
    });
    // Nobody knows whether the loop has run at all.
    const areNumbers = [earlier ?? NUMBER, ...words].every(isNumber);
    this.scope.variables.set(name, areNumbers ? NUMBER : TEXT);
  }

  #repeat<T>(rounds: T[], read: (round: T) => void) {
    const start = this.at;
    this.scope.loops++;
    for (const round of rounds) {
      this.at = start;
      read(round);
      this.scope.reread += this.at - start;
      if (this.scope.reread > MOST_REREAD) throw new Unclear();
    }
    this.scope.loops--;
  }

  #readAssignment(name: string, isCertain: boolean) {
    const value = this.readWord();
    // In front of a program, the variable would be set for that alone.
    if (!this.match(/[ \t]*(?=[;|&\n)]|$)/y)) throw new Unclear();
    const isKnown = isCertain && !value.open && this.peek() !== '|' && !this.scope.variables.has(name);
    if (isNumber(value)) this.#assign(name, NUMBER);
    else this.#assign(name, isKnown ? { text: value.text, globbed: value.globbed } : TEXT);
  }

  /** Notes what a variable holds. Nobody knows which assignment comes last, so all have to agree. */
  #assign(name: string, value: ShWord) {
    const known = this.scope.variables.get(name);
    if (known && known !== value) throw new Unclear();
    this.scope.variables.set(name, value);
  }

  #readRedirection(operator: string, call: Call) {
    if (operator.startsWith('<')) this.#withOwnInput.add(call);
    if (operator.endsWith('&')) {
      this.#mergedErrors++;
      // Where a file is named, some shells look for commands in it twice, also between quotes.
      if (!this.match(/(\d|-)(?=[ \t\n;&|)<>]|$)/y)) throw new Unclear();
      return;
    }
    this.match(/[ \t]*/y);
    const from = this.at;
    const word = this.readWord();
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
}

/** What the variable of a loop holds, for a word of its list. */
const valueOf = (word: ShWord): ShWord =>
  !word.open ? word : isNumber(word) || /^\{\d+\.\.\d+\}$/.test(word.text) ? NUMBER : TEXT;
