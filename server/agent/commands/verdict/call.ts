import type { Program } from './program.ts';

/** One word of a command, without its quotes. `~`, `HERE` and `SOME_NUMBER` stand for what the shell puts in. */
export interface Word {
  text: string;
  /**
   * Set if the word stands for whatever `find` comes across in these folders, on these conditions: files alone, or also
   * links.
   */
  foundIn?: { folders: string[]; areFiles: boolean; conditions: (string | RegExp)[] };
  /** Whether part of the word is only known when the command runs. */
  open?: boolean;
  /**
   * Whether the word has a `*` or the like, and may turn into the names of several files, also of some that look like
   * options.
   */
  globbed?: boolean;
  /** In PowerShell, whether the word can't be an option, as it is in quotes or calculated. */
  isValue?: boolean;
  /** Whether the word names files that the command itself has found, in places that were judged there. */
  isJudged?: boolean;
}

/** One program that a command runs. */
export interface Call {
  /** The program and its arguments. */
  words: Word[];
  /** The files that the program's input is read from. */
  reads: Word[];
  /** The files that the program's output is written to. */
  writes: Word[];
  /** Files that the shell itself looks up, without opening them: for a pattern, or for `test`. */
  looksUp?: Word[];
  /** Whether other parts of the command run at the same time, as in a pipeline, or in turns with it. */
  isConcurrent?: true;
  /** What comes through PowerShell's pipe: objects there may name files. */
  input?: 'files' | 'lines' | 'objects' | 'anything';
}

/** What the verdict has to know of a shell. */
export interface Shell {
  /**
   * All programs that a command runs, in their order. Throws `Unclear` at whatever it doesn't know for sure. `tree`
   * is what PowerShell makes of its own commands.
   */
  read(command: string, home: string, documents: readonly string[], tree?: string): Call[];
  /** The name that a program has in lists, however the command spells it. */
  nameOf(name: string): string;
  /** The harmless ways to call the program that this name runs; with `first` for an argument, if that matters. */
  program(name: string, first?: Word): Program | undefined;
}

/** Why the user is asked about a command that can't be taken apart. */
export class Unclear extends Error {
  constructor(message = '写法复杂，无法确定它会做什么') {
    super(message);
  }
}

/** The entry for a call in a list where names such as `git --version` stand for the calls that begin so. */
export const programIn = (programs: Record<string, Program>, name: string, first?: Word): Program | undefined =>
  [`${name} ${first?.open ? '' : first?.text}`, name]
    .filter((key) => Object.hasOwn(programs, key))
    .map((key) => programs[key])[0];

export const newCall = (): Call => ({ words: [], reads: [], writes: [] });

/** The current folder. Like `~` for the user's home folder, it begins a path; no command can contain it. */
export const HERE = '\0';

/** In the name of a file, a number that is only known when the command runs. */
export const SOME_NUMBER = '\x01';
