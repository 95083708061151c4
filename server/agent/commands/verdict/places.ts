import { existsSync, lstatSync, type Stats, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { type Folders, freePlace, isInside } from '../../free-places.ts';
import { openPaths, type Paths, PATTERN } from './paths.ts';
import { HERE } from './shell.ts';

/** Linux opens no longer path. Without an end, looking at a word could take minutes. */
const LONGEST_PATH = 4096;

/**
 * Where every file has a second path, a process shows what it knows, or `awk` reaches a server. What is left of `/proc`
 * tells of the computer.
 */
const OTHER_NAMES =
  /^\/(\.|inet|(dev(?!\/null$)|proc(?!\/(cpuinfo|meminfo|version|uptime|loadavg)$)|system\/volumes)(\/|$))/i;

/** The endings that a program's file may have on Windows, while commands name the program without one. */
const ENDINGS = ['', '.ps1', '.com', '.exe', '.bat', '.cmd', '.vbs', '.js', '.wsf', '.py'];

const isShared = (found: Stats | undefined) => Boolean(found?.isFile() && found.nlink > 1);

/** What may come of it when a command uses the files that its words mean. */
export function openPlaces(ground: Folders) {
  const isWindows = ground.platform === 'win32';
  const { dirname, basename, join, sep } = isWindows ? win32 : posix;
  const paths = openPaths(ground);
  const { folders, pathsOf, realPathsOf, matchesOf, entriesOf, fits, realPath } = paths;
  const { isInData, ...data } = openData(ground, paths);
  const programs = new Map<string, string[]>();
  /** The names of what the command has written so far, and of folders among that. */
  const written = new Set<string>();
  const made = new Set<string>();

  /** Whether writing there changes at most an ordinary file in the workspace, or adds one to the user's documents. */
  function isFreePath(path: string, kind: 'file' | 'folder'): boolean {
    written.add(basename(path));
    // `HKCU:\\…` is in the registry, and `a.txt:b` is hidden.
    if (isWindows && /^..+:/.test(path)) return false;
    // A move takes the place of a link, all else goes through it.
    return [join(realPath(dirname(path)), basename(path)), realPath(path)].every((place) => {
      if (isInData(place) || isInside(place, ground.programDir, ground.platform)) return false;
      const found = statSync(place, { throwIfNoEntry: false });
      // What is written there also changes the file by its other name.
      if (isShared(found)) return false;
      const where = freePlace(place, kind, ground);
      return where === 'workspace' || (where === 'documents' && (kind === 'folder' || !found));
    });
  }

  /**
   * A folder is never moved, nor a link: other paths would then lead elsewhere, also those of a command that is still
   * running.
   */
  function isMovable(path: string): boolean {
    const found = lstatSync(path, { throwIfNoEntry: false });
    return !found || (found.isFile() && isFreePath(path, 'file'));
  }

  function isNoNewFolder(word: string): boolean {
    const last = nameOf(word);
    return !/^\.*$/.test(last) && ![...made].some((name) => fits(last, name));
  }

  return {
    /** Where the system finds a program, and where that leads. */
    programFiles(name: string): string[] {
      if (!programs.has(name)) programs.set(name, findProgram(name, ground, paths));
      return programs.get(name)!;
    },
    /** Whether a program lies where the persona, or a download, may have put or changed it. */
    isReplaceable: (file: string) =>
      [ground.workspace, ground.home].some((folder) => isInside(file, folder, ground.platform)),
    /** Whether a word that begins with `*` or the like may turn into options. */
    findsOptions: (word: string) =>
      folders.some((folder) =>
        entriesOf(folder).some(({ name }) => name.startsWith('-') && fits(word.split('/')[0]!, name)),
      ),
    /** Whether a word names a file in a way that hides which one it is. */
    isOdd(word: string): boolean {
      if (word.length > LONGEST_PATH) return true;
      // In some shells, `.*` also means the folder above.
      if (/[*?[].*\.\.|(^|[\\/])\.\.?[*?[]/.test(word)) return true;
      // Another user's folder, or one beside this user's.
      if (`~${HERE}`.includes(word[0] ?? ' ') && /^.[^\\/]/s.test(word)) return true;
      if (!isWindows) return partsOf(word).some((part) => realPathsOf(part).some((path) => OTHER_NAMES.test(path)));
      // In place of a path, code that makes one for each file from the pipe; and what means nothing in a pattern.
      if (/\{\}|`/.test(word)) return true;
      // Other computers, drives with a folder of their own, streams (`a.txt:hidden`), and what is no file (`env:PATH`).
      return /^[\\/]{2}/.test(word) || word.replace(/^[a-z]:(?=[\\/])/i, '').includes(':');
    },
    ...data,
    /** False if nobody can tell which folder is meant. */
    enter(word: string): boolean {
      // The command may itself have made what a pattern finds.
      if (PATTERN.test(word)) return false;
      paths.enter(word);
      return true;
    },
    isFree(word: string, kind: 'file' | 'folder' = 'file'): boolean {
      if (word === '/dev/null') return true;
      // Several files, possibly.
      if (/[*?[,]/.test(word)) return false;
      // `mkdir -p .git/../a` makes both.
      if (kind === 'folder' && /[^.\\/][^\\/]*[\\/](.*[\\/])?\.\.([\\/]|$)/.test(word)) return false;
      if (kind === 'folder') word.split(/[\\/]/).forEach((name) => made.add(name));
      return pathsOf(word).every((path) => isFreePath(path, kind));
    },
    /** Whether copying or moving files to `target` needs no question. */
    isFreeFor(target: string, sources: string[], how: 'copy' | 'move'): boolean {
      if (/[*?[,]/.test(target) || sources.some((source) => source.includes(','))) return false;
      const files = sources.flatMap(pathsOf).flatMap((path) => matchesOf(path, true));
      const news = [...written].filter((name) => sources.some((source) => fits(nameOf(source), name)));
      const names = new Set([...files.map((file) => basename(file)), ...news]);
      // Where a name is free now, there may be a folder once the command comes to it. Whoever works in that would be
      // taken elsewhere with it.
      if (how === 'move' && !(folders.length === 1 && sources.every(isNoNewFolder) && files.every(isMovable)))
        return false;
      return pathsOf(target).every((path) => {
        // With a slash at its end, nothing but a folder will do.
        const isFolder = /[\\/]$/.test(path) || statSync(path, { throwIfNoEntry: false })?.isDirectory();
        const mayHold = isFolder || made.has(basename(path));
        return (
          (isFolder || isFreePath(path, 'file')) &&
          (!mayHold || [...names].every((name) => isFreePath(path + sep + name, 'file')))
        );
      });
    },
  };
}

export type Places = ReturnType<typeof openPlaces>;

/** The program's own data, which a command may reach by many names. */
function openData({ platform, dataDir }: Folders, { realPathsOf, entriesOf, spellings, keysOf }: Paths) {
  const { dirname, join } = platform === 'win32' ? win32 : posix;
  const upwards = (path: string): string[] => (dirname(path) === path ? [path] : [path, ...upwards(dirname(path))]);
  const keys = new Set(spellings(dataDir).flatMap(keysOf));
  const keysAbove = new Set(spellings(dataDir).flatMap(upwards).flatMap(keysOf));
  const known = new Map<string, boolean>();
  /** By a hard link, one of its files has a second name, which may lie anywhere. */
  const isLinked = entriesOf(dataDir).some(({ name }) =>
    isShared(statSync(join(dataDir, name), { throwIfNoEntry: false })),
  );
  /** Where the command has looked for files to open. */
  const searched: string[] = [];

  function isInData(path: string): boolean {
    if (!known.has(path)) {
      const parent = dirname(path);
      known.set(path, keysOf(path).some((key) => keys.has(key)) || (parent !== path && isInData(parent)));
    }
    return known.get(path)!;
  }

  return {
    isInData,
    reachesData: (word: string) => isLinked || partsOf(word).some((part) => realPathsOf(part).some(isInData)),
    /** Whether the data directory lies below a folder that is named, that was searched, or the current one. */
    holdsData: (words: string[]) =>
      isLinked ||
      [...words, ...searched, '.'].some((word) =>
        realPathsOf(word).some((path) => keysOf(path).some((key) => keysAbove.has(key))),
      ),
    find(words: string[]) {
      searched.push(...words);
    },
  };
}

function findProgram(name: string, { platform, programs, workspace }: Folders, { spellings }: Paths): string[] {
  const { resolve } = platform === 'win32' ? win32 : posix;
  const found = programs
    .flatMap((folder) => ENDINGS.map((ending) => resolve(workspace, folder, name + ending)))
    .find((file) => existsSync(file));
  return found === undefined ? [] : spellings(found);
}

/** The parts of a word that may be paths: `--file=x`, `-fx`, `-Path:x`, `a,b`. */
const partsOf = (word: string) => [
  ...new Set([
    ...word.split(/[=,]/),
    word,
    ...(/^[-/]/.test(word) ? [word.slice(2), word.replace(/^[-/]\w+:/, '')] : []),
  ]),
];

/** The last name in a path; empty behind a slash at the end, which `basename` passes over. */
const nameOf = (word: string) => word.split(/[\\/]/).at(-1)!;
