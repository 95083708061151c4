/** The ways to call a program that need no question. */
export interface Program {
  /**
   * The options that the program may have. What stands behind a name says what its value is:
   *
   * - `-a` has none. `-#` is any number, as in `head -5`.
   * - `-a=` has any, `-a=x|y` one of these or a list like `x,y`. `--a[=]` has any or none, and never in the next word.
   * - `-a<` has a file that the program reads, `-a>` one that it writes.
   * - `-a*` has a pattern for names of files, `-a:` a text that no system takes for a file.
   * - `-a~` has what would otherwise be the `first` operand, `-a@` what would be one of the others.
   *
   * With `!` behind its name, as in `-a!` or `-a!=`, an option has to be there.
   *
   * Without a list, the program has no options: all arguments are operands.
   */
  options?: string;
  /**
   * What may stand in one word with an option. For most programs, that is other letters and the value: `-rnk2`. With
   * `letters`, the value always is the next word; with `nothing`, each option is a word of its own, too.
   */
  joins?: 'letters' | 'nothing';
  /**
   * What the first operand must look like if it names no file: the script of `sed`, the pattern of `grep`. With `texts`, it
   * may be anything.
   */
  first?: Pick<RegExp, 'test'> | 'texts';
  /** The same for the other operands. */
  operands?: RegExp | 'texts';
  /** What the operands must look like if they do name files. */
  fileNames?: RegExp;
  /** How many operands it may have at most. */
  mostOperands?: number;
  /** What the last operand must be, such as `-` where a program would otherwise write a file. */
  last?: string;

  /** The program tells of files without opening them. */
  onlyLists?: true;
  /**
   * The program opens all files in a folder, some only when they are called with `-r`, or all that come through
   * PowerShell's pipe.
   */
  opensFound?: true | '-r';
  /** The program also opens what links in a folder lead to. */
  followsLinks?: true;
  /** The program may hand on the files in the folders that it names, to others that open them. */
  finds?: true;
  /**
   * Which of the files in its arguments the program writes: all, or the first. `copy` and `move` end in the target,
   * `rename` in a new name. `items` are folders if an option's value is `directory`.
   */
  writes?: 'files' | 'folders' | 'items' | 'first' | 'copy' | 'move' | 'rename';
  /**
   * Like `cd`: what follows works in the folder that the program names, if it is there; without one, `home` is meant.
   */
  enters?: true | 'home';
  /** What else than files its paths may name, such as keys of the registry. */
  otherPaths?: RegExp;

  /** Why the user is asked when the program is called in any other way. */
  otherwise?: string;

  /** Set for all of `CMDLETS`: their options are written in any case, and never joined. */
  isCmdlet?: true;
  /**
   * For a cmdlet, what may come through the pipe. Objects can name files, lines of text can't, and those of the system name
   * its parts. One that takes files there also takes them as arguments.
   */
  pipeInput?: 'files' | 'files or lines' | 'objects' | 'anything';
  /**
   * What a cmdlet hands on through the pipe: `data` are texts and numbers that it reads, `input` is what it was given.
   * Without this, it gives objects of the system if it gets no files, and otherwise anything.
   */
  pipeOutput?: 'files' | 'lines' | 'data' | 'objects' | 'input';
  /**
   * The cmdlet's module is loaded when it is first used. Until then, a script of its name in a folder of PATH would run in
   * its place.
   */
  isAutoloaded?: true;
}

export const NONE = /(?!)/;
export const CALLED_WITH_NOTHING: Program = { options: '', operands: NONE };

const HOSTS =
  'localhost 127.0.0.1 192.168.0.1 192.168.1.1 8.8.8.8 1.1.1.1 114.114.114.114 223.5.5.5 ' +
  'example.com baidu.com qq.com bing.com google.com github.com';
/**
 * This computer, a router, and hosts that everybody tries the network with. Whoever owns another one could learn what she
 * has read: from the number of pings, or from which of their addresses they reach.
 */
export const HOST = new RegExp(`^(www\\.)?(${HOSTS.replaceAll('.', '\\.').replaceAll(' ', '|')})$`, 'i');

/** Why the user is asked about any other host. */
export const PINGS = '联系别的电脑，可能泄露信息';

/** Gives all names in a text the same value. Were its type left open, nobody would notice a misspelt property. */
export function each(names: string, value: Program): Record<string, Program>;
export function each(names: string, value: string): Record<string, string>;
export function each(names: string, value: Program | string) {
  return Object.fromEntries(names.split(/\s+/).map((name) => [name, value]));
}

/** Describes the calls of programs that begin with one of these arguments. */
export const calledWith = (names: string, firsts: string, program: Program): Record<string, Program> =>
  Object.fromEntries(
    names.split(' ').flatMap((name) => firsts.split(' ').map((first) => [`${name} ${first}`, program])),
  );
