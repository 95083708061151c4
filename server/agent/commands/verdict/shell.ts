import type { Program } from './program.ts';

/** One word of a command, without its quotes. */
export interface Word {
  text: string;
  /** Part of it is only known when the command runs. */
  open?: boolean;
  /** It has a `*` or the like, and may turn into the names of several files, also of some that look like options. */
  globbed?: boolean;
}

/** One program that a command runs. */
export interface Call {
  /** The program and its arguments. */
  words: Word[];
  /** Files that its input is read from. */
  reads: Word[];
  /** Files that its output is written to. */
  writes: Word[];
  /** What PowerShell's pipe hands it objects from; an empty call if that is no program. */
  input?: Call;
}

/** What the verdict has to know of a shell. Both spell the user's home folder `~`, and the current one `HERE`. */
export interface Shell {
  /** All programs that a command runs, in their order. Throws `Unclear` at whatever it doesn't know for sure. */
  read(command: string, home: string): Call[];
  /** What a program is called in lists, whatever way the command spells it. */
  nameOf(name: string): string;
  /** The harmless ways to call the program that this name runs. */
  program(name: string): Program | undefined;
}

/** Why the user is asked about a command that can't be taken apart. */
export class Unclear extends Error {
  constructor(message = '写法复杂，无法确定它会做什么') {
    super(message);
  }
}

export const newCall = (): Call => ({ words: [], reads: [], writes: [] });

/** A command that is read from left to right, and what it was found to run so far. */
export class Reader {
  protected readonly source: string;
  protected at = 0;
  protected readonly calls: Call[] = [];

  constructor(source: string) {
    this.source = source;
  }

  /** The next character; undefined at the end. */
  protected peek(): string | undefined {
    return this.source[this.at];
  }

  /** The same, and goes on behind it. */
  protected take(): string | undefined {
    return this.source[this.at++];
  }

  /** What a sticky pattern finds here, and goes on behind that. */
  protected match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.source);
    if (found) this.at = pattern.lastIndex;
    return found;
  }
}

/** What no command can contain. */
export const HERE = '\0';

const FOLDERS = new Map([
  ['HOME', '~'],
  ['PWD', HERE],
]);

/** Puts the value of a variable into a word, if it is known. */
export function addVariable(word: Word, name: string) {
  const folder = FOLDERS.get(name);
  if (folder && !word.text) word.text = folder;
  else word.open = true;
}
