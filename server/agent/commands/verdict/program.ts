/** The ways to call a program that need no question. Without any limits, that is every way. */
export interface Program {
  /**
   * The options that it may have; without a list all. `-a` stands alone and `-a=` has a value, `-a=x|y` one of these.
   * `-a<` names a file that it reads, and `-a>` one that it writes.
   */
  options?: string;
  /** What each of its other arguments must look like. They are taken for files that it reads otherwise. */
  operands?: RegExp;
  /** The same for the first of them, such as the script of `sed`. */
  first?: RegExp;
  /** The first of them names one of these, with arguments of its own. */
  commands?: Record<string, Program>;
  /**
   * It writes to the files that its other arguments name: all, or the first. `empty` are all, but it puts nothing into
   * them. `copy` and `move` end in the target.
   */
  writes?: 'all' | 'first' | 'empty' | 'copy' | 'move';
  /** It only prints its arguments, so that nothing in them matters. */
  prints?: true;
  /** It opens all files in a folder. */
  searches?: true;
  /** What follows may work in the folder that it names; without one, `home` is meant. */
  moves?: true | 'home';
  /** Whether its settings make it run other programs in one of these folders. */
  runsOthers?: (folders: readonly string[]) => boolean;
  /** The pipe may name the files that it opens, by objects of certain kinds only. Lines of text name none. */
  takes?: 'files' | 'files or lines';
  /** What it hands on through the pipe, if that is known. */
  gives?: 'files' | 'lines';
  /** Its options are written in any case, and never joined: a cmdlet. */
  anyCase?: true;
  /** Why the user is asked when it is called in any other way. */
  otherwise?: string;
}

export const NONE = /(?!)/;

/** One value for all names in a text. */
export const each = <T>(names: string, value: T): Record<string, T> =>
  Object.fromEntries(names.split(/\s+/).map((name) => [name, value]));
