/** The ways to call a program that need no question. */
export interface Program {
  /**
   * The options that it may have. `-a` stands alone and `-a=` has a value, `-a=x|y` one of these. `-a<` names a file that
   * it reads, and `-a>` one that it writes. `-#` is any number. Without a list, it has no options: it prints them.
   */
  options?: string;
  /** What its first other argument must look like, which names no file: the script of `sed`, the pattern of `grep`. */
  first?: RegExp;
  /** What the others must look like, if they name no files. In `texts`, nothing matters. */
  operands?: RegExp | 'texts';
  /** It writes to what its arguments name: all, or the first. `copy` and `move` end in the target. */
  writes?: 'files' | 'folders' | 'first' | 'copy' | 'move';
  /** It opens all files in a folder. */
  searches?: true;
  /** What follows works in the folder that it names, if it is there; without one, `home` is meant. */
  enters?: true | 'home';
  /** What follows may get the files in the folders that it names. */
  finds?: true;
  /** Why the user is asked when it is called in any other way. */
  otherwise?: string;
  /** Its options are written in any case, and never joined: a cmdlet. */
  anyCase?: true;
  /** For a cmdlet, what may come through the pipe. Objects can name files, lines of text can't. */
  takes?: 'files' | 'files or lines' | 'anything';
  /** What it hands on through the pipe, if that is known. */
  gives?: 'files' | 'lines';
}

export const NONE = /(?!)/;

/** An address, or a name without parts that could tell whoever owns the rest what she has read. */
export const HOST = /^(localhost|[\d.]+|(www\.)?[\w-]+\.[a-z]+)$/i;

/** One value for all names in a text. */
export const each = <T>(names: string, value: T): Record<string, T> =>
  Object.fromEntries(names.split(/\s+/).map((name) => [name, value]));
