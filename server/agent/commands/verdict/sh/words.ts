import { HERE, Unclear } from '../call.ts';
import { dayOf, isNumber, type Output, type ShWord } from './output.ts';

/** What all parts of a command share. */
export interface Scope {
  /** What the variables hold that the command itself has set. */
  readonly variables: Map<string, ShWord>;
  /** How many characters were read more than once, as they stand in loops. */
  reread: number;
  /** How many loops are around the place that is read. */
  loops: number;
  /** Whether the command may have another time zone than this server. */
  movesClock?: true;
}

/** Variables that a command may set: no shell and no program here goes by such a name. */
export const VARIABLE = '(?:[a-z][a-z\\d_]*|COUNT|DATE|DAYS|DIR|FILE|NOW|SUM|TARGET|TODAY|TOTAL)';
const IS_VARIABLE = new RegExp(`^${VARIABLE}$`);
const IN_CALCULATION = new RegExp(`\\$?(${VARIABLE}|RANDOM)(?![\\w[(])`, 'y');
/** What is known of variables that may hold any text, or any number. */
export const TEXT: ShWord = { text: '', open: true };
export const NUMBER: ShWord = { text: '', open: true, isOpenNumber: true };

/** Characters at which a shell may make several words of one, or names of files. */
const SPLITS = /[\s*?[\\{(]/;

/** Reads the words of a command for the POSIX shell from left to right, and the commands in them. */
export abstract class WordReader {
  protected readonly source: string;
  protected at = 0;
  protected readonly home: string;
  protected readonly scope: Scope;

  constructor(command: string, home: string, scope: Scope) {
    this.source = command;
    this.home = home;
    this.scope = scope;
  }

  /** The next character; undefined at the end. */
  protected peek(): string | undefined {
    return this.source[this.at];
  }

  /** Takes the next character; undefined at the end. */
  protected take(): string | undefined {
    return this.source[this.at++];
  }

  /** Takes what a sticky pattern finds here. */
  protected match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.source);
    if (found) this.at = pattern.lastIndex;
    return found;
  }

  /** Reads commands up to their closing bracket. */
  protected abstract readBrackets(): Output;
  /** Reads commands that stand between backticks. */
  protected abstract readInner(command: string): Output;

  protected readWord(): ShWord {
    const word: ShWord = { text: '' };
    let hasBraces = false;
    for (;;) {
      const char = this.peek();
      if (char === undefined || ' \t\n;&|()<>'.includes(char)) {
        // In some shells, `{x}>a.txt` sets a variable.
        if (hasBraces && /[<>]/.test(char ?? '')) throw new Unclear();
        if (word.text) word.isOpenNumber = false;
        return word;
      }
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
        if (char === '{' || char === '}') hasBraces = true;
        // Some shells make several words of `{a,b}`, but none of `{}`.
        if ((char === '{' && this.peek() !== '}') || (char === '}' && this.source[this.at - 2] !== '{'))
          word.open = true;
        if ('*?['.includes(char)) word.globbed = word.splits = word.isPattern = true;
        word.text += char;
      }
    }
  }

  /** Reads the rest of a text in double quotes. */
  #readQuoted(word: ShWord) {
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

  #readExpansion(char: '$' | '`', word: ShWord, isQuoted: boolean) {
    if (char === '`') {
      const inner = this.match(/([^`\\]*)`/y);
      if (!inner) throw new Unclear();
      return addOutput(word, this.readInner(inner[1]!), isQuoted);
    }
    if (this.match(/\(\(/y)) {
      this.#readCalculation();
      return addOutput(word, 'number', isQuoted);
    }
    if (this.match(/\(/y)) {
      const start = this.at;
      const output = this.readBrackets();
      const day = this.scope.movesClock ? undefined : dayOf(this.source.slice(start, this.at - 1));
      if (day === undefined) addOutput(word, output, isQuoted);
      else word.text += day;
      return;
    }

    const variable = this.match(/(\w+)|\{(\w+)\}|\{(\w+)(%%?|##?)[^{}()<>;&|$`'"\\\s]*\}|[?$!#@*-]/y);
    // `$[…]` calculates, and may change variables.
    if (!variable && /[{[]/.test(this.peek() ?? '')) throw new Unclear();
    if (!variable) {
      // Some shells know variables such as `$中` and `$~x`.
      if (/[^\s"|)]/.test(this.peek() ?? ' ')) addOutput(word, 'text', isQuoted);
      else word.text += '$';
      return;
    }
    const name = variable[1] ?? variable[2] ?? '';
    const value = this.scope.variables.get(name);
    if (value && !value.open && canStand(value, word, isQuoted)) {
      word.text += value.text;
      if (value.globbed) word.globbed = true;
    } else if (value || IS_VARIABLE.test(name || variable[3] || ''))
      addOutput(word, value?.isOpenNumber ? 'number' : 'text', isQuoted);
    else if (/^[?$!#]/.test(variable[0])) addOutput(word, 'number', isQuoted);
    else if (isQuoted || (name === 'HOME' && !SPLITS.test(this.home))) {
      addVariable(word, name);
      word.isOpenNumber = false;
    } else addOutput(word, 'plain', false);
  }

  /**
   * Reads on after `$((`. What a variable holds is calculated, too, and in some shells that runs commands. So only
   * numbers may stand here.
   */
  #readCalculation() {
    for (let depth = 0; depth >= 0;) {
      const variable = this.match(IN_CALCULATION)?.[1];
      if (variable) {
        if (variable !== 'RANDOM' && !isNumber(this.scope.variables.get(variable) ?? TEXT)) throw new Unclear();
      } else if (this.match(/\$\((?!\()/y)) {
        if (this.readBrackets() !== 'number') throw new Unclear();
      } else if (this.match(/\(/y)) depth++;
      else if (this.match(/\)/y)) depth--;
      else if (!this.match(/[\d \t\n+*/%-]+/y)) throw new Unclear();
    }
    if (this.take() !== ')') throw new Unclear();
  }
}

/** Notes that a word goes on with something that is only known when the command runs. */
function addOutput(word: ShWord, output: Output, isQuoted: boolean) {
  word.isOpenNumber = output === 'number' && !word.text && !word.open;
  word.open = true;
  if (isQuoted || output === 'number') return;
  word.splits = true;
  // The shell may find a pattern in it.
  if (output === 'text') word.isPattern = true;
}

const FOLDERS = new Map([
  ['HOME', '~'],
  ['PWD', HERE],
]);

/** Puts the value of a variable into a word, if it is known. */
function addVariable(word: ShWord, name: string) {
  const folder = FOLDERS.get(name);
  if (folder && !word.text) word.text = folder;
  else word.open = true;
}

/** Whether a variable's value can be put into a word as it is. */
const canStand = (value: ShWord, word: ShWord, isQuoted: boolean) =>
  (isQuoted || (value.text !== '' && !SPLITS.test(value.text))) && (!word.text || !/^[~/\0]/.test(value.text));
