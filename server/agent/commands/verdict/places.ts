import { existsSync, readdirSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { isInside as isInFolder, isProgramPlace } from '../../startup-places.ts';
import { Unclear } from './shell.ts';

/** The folders that a verdict goes by. */
export interface Ground {
  platform: NodeJS.Platform;
  home: string;
  /** For temporary files. */
  temporary: string;
  /** Where commands begin. */
  workspace: string;
  /** Out of her reach. */
  dataDir: string;
  /** Not to be changed. */
  programDir: string;
  /** The folders that programs are found in, as the variable PATH has them. */
  path: string;
}

/** So many places are looked up on the disk before a command counts as unclear: the server waits for it. */
const MOST_PLACES = 5000;

/** Linux opens no longer path. Without an end, looking at a word could take minutes. */
const LONGEST_PATH = 4096;

/** On macOS, `/.vol` has every file by its number. */
const OTHER_NAMES = /^\/(\.vol\/|dev\/(?!null$)|proc\/(self|thread-self|\d|.*[*?[]))/;

/** Which a program's file may have on Windows, without being called by it. */
const ENDINGS = ['', '.ps1', '.com', '.exe', '.bat', '.cmd', '.vbs', '.js', '.wsf', '.py'];

/** Which files the words of a command may mean. */
export function openPlaces(ground: Ground) {
  const isWindows = ground.platform === 'win32';
  const { resolve, dirname, basename, join, sep, delimiter, isAbsolute, relative } = isWindows ? win32 : posix;
  /** Where a command may be after `cd`: nobody knows which of them have worked. */
  const folders = [ground.workspace];
  let seen = 0;
  const dataDirs = spellings(ground.dataDir);

  /** The path itself, and where it leads through links. */
  function spellings(path: string): string[] {
    return [...new Set([resolve(path), realPath(path)])];
  }

  function realPath(path: string): string {
    count(1);
    try {
      return realpathSync.native(path);
    } catch {
      const parent = dirname(path);
      return parent === path ? path : targetOf(join(realPath(parent), basename(path)));
    }
  }

  /** A link whose target is missing would still lead there when it is written to. */
  function targetOf(path: string): string {
    let target: string;
    try {
      target = readlinkSync(path);
    } catch {
      return path;
    }
    return realPath(resolve(dirname(path), target));
  }

  /** All files that a word may mean as a path. */
  function pathsOf(word: string): string[] {
    const path = word.replace(/^~\+(?=[\\/]|$)/, '.').replace(/^~(?=[\\/]|$)/, () => ground.home);
    // Joined as text: `link/..` is the folder above the link's target.
    const paths = isAbsolute(path) ? [path] : folders.map((folder) => folder + sep + path);
    return [...paths, ...paths.flatMap((each) => linksIn(each.split(/[\\/]/)))].flatMap(spellings);
  }

  /** The links that a path with `*` and the like leads to, or through. `folder` is the part that is already found. */
  function linksIn(names: string[], folder: string[] = []): string[] {
    const at = names.findIndex((name) => /[*?[]/.test(name));
    if (at < 0) return [];
    const above = [...folder, ...names.slice(0, at)];
    const rest = names.slice(at + 1);
    return entriesOf(above.join(sep) + sep).flatMap((entry) => {
      if (!fits(names[at]!, entry.name)) return [];
      const found = [...above, entry.name];
      const further = entry.isFile() ? [] : linksIn(rest, found);
      return entry.isSymbolicLink() ? [[...found, ...rest].join(sep), ...further] : further;
    });
  }

  function entriesOf(folder: string) {
    const entries = existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [];
    count(entries.length);
    return entries;
  }

  function count(places: number) {
    seen += places;
    if (seen > MOST_PLACES) throw new Unclear();
  }

  const namesIn = (path: string) => path.split(/[\\/]/).filter(Boolean);

  /** Whether a path, possibly with `*` and `?`, leads into the data directory, or to a folder that holds it. */
  function meets(path: string, where: 'inside' | 'above'): boolean {
    const names = namesIn(path);
    return dataDirs.map(namesIn).some((data) => {
      const length = Math.min(names.length, data.length);
      const isLong = names.length >= data.length;
      return isLong === (where === 'inside') && data.slice(0, length).every((name, i) => fits(names[i]!, name));
    });
  }

  /** Windows drops dots and blanks at the end of a name. Some systems don't tell capital letters from small ones. */
  function fits(pattern: string, name: string): boolean {
    const plain = (isWindows ? pattern.replace(/[. ]+$/, '') : pattern).toLowerCase();
    const [start, end] = [/^[^*?[]*/.exec(plain)![0], /[^*?\]]*$/.exec(plain)![0]];
    const full = name.toLowerCase();
    return start === plain ? full === plain : full.startsWith(start) && full.endsWith(end);
  }

  /** The parts of a word that may be paths: `--file=x`, `-fx`, `-Path:x`, `a,b`. */
  const partsOf = (word: string) => [
    ...new Set([
      ...word.split(/[=,]/),
      word,
      ...(/^[-/]/.test(word) ? [word.slice(2), word.replace(/^[-/]\w+:/, '')] : []),
    ]),
  ];

  const isInside = (path: string, folder: string) => isInFolder(path, folder, ground.platform);

  /** Whether the system would find a program where she may have put it, or changed it. */
  function isReplaceable(program: string): boolean {
    const found = ground.path
      .split(delimiter)
      .flatMap((folder) => ENDINGS.map((ending) => resolve(ground.workspace, folder, program + ending)))
      .find((file) => existsSync(file));
    const own = [ground.workspace, ground.home, ground.temporary].flatMap(spellings);
    return found !== undefined && spellings(found).some((file) => own.some((folder) => isInside(file, folder)));
  }
  const replaceable = new Map<string, boolean>();

  return {
    isReplaceable(program: string): boolean {
      if (!replaceable.has(program)) replaceable.set(program, isReplaceable(program));
      return replaceable.get(program)!;
    },
    folders: folders as readonly string[],
    /** A file that is named in a way that hides which one it is. */
    isOdd(word: string): boolean {
      if (word.length > LONGEST_PATH) return true;
      // In some shells, `.*` also means the folder above.
      if (/[*?[].*\.\.|(^|[\\/])\.\.?[*?[]/.test(word) || /^~(?!\+?([\\/]|$))/.test(word)) return true;
      // Where a process is, and what it has open: for the command, that is something else than for this server.
      if (!isWindows) return partsOf(word).some((part) => pathsOf(part).some((path) => OTHER_NAMES.test(path)));
      // In place of a path, code that makes one for each file from the pipe. And `findstr` takes a list of files.
      if (/\{\}|^[-/]f:/i.test(word)) return true;
      // Other computers, drives with a folder of their own, and streams (`a.txt:hidden`).
      const path = word.replace(/^[-/]\w+:/, '');
      return /^[\\/]{2}|::|^[a-z]:(?![\\/]|$)|^[a-z]:?[^:]*[\\/][^:]*:|^(?!env|hklm|hkcu)[a-z]{2,}:/i.test(path);
    },
    reachesData: (word: string) => partsOf(word).some((part) => pathsOf(part).some((path) => meets(path, 'inside'))),
    /** Whether the data directory lies below the folder that is named, or the current one. */
    holdsData: (words: string[]) => [...words, '.'].some((word) => pathsOf(word).some((path) => meets(path, 'above'))),
    enter(word: string) {
      folders.push(...pathsOf(word).filter((path) => !folders.includes(path)));
    },
    /** Whether writing there changes at most an ordinary file in the workspace, or adds one elsewhere. */
    isFree(word: string): boolean {
      if (word === '/dev/null') return true;
      // Several files in PowerShell.
      if (word.includes(',')) return false;
      return pathsOf(word).every((path) => {
        // `HKCU:\\…` is in the registry, and `a.txt:b` is hidden.
        if (isWindows && /^..+:/.test(path)) return false;
        if (meets(path, 'inside') || spellings(ground.programDir).some((folder) => isInside(path, folder)))
          return false;
        const base = [ground.workspace, ground.home, ground.temporary]
          .flatMap(spellings)
          .find((folder) => isInside(path, folder));
        // Hidden files are settings, and many of them name programs to run.
        if (!base || namesIn(relative(base, path)).some((name) => name.startsWith('.'))) return false;
        const isOwn = spellings(ground.workspace).includes(base);
        return isOwn || !(/[*?[]/.test(path) || existsSync(path) || isProgramPlace(path, ground));
      });
    },
    /** The file that results from copying `source` to `target`. */
    copyOf: (source: string, target: string) =>
      pathsOf(target).some((path) => statSync(path, { throwIfNoEntry: false })?.isDirectory())
        ? target + sep + basename(source)
        : target,
  };
}

export type Places = ReturnType<typeof openPlaces>;
