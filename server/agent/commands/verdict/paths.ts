import { existsSync, readdirSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import type { Folders } from '../../free-places.ts';
import { HERE, Unclear } from './shell.ts';

/** So many places are looked up on the disk before a command counts as unclear: the server waits for it. */
const MOST_PLACES = 5000;

export const PATTERN = /[*?[]/;

export type Paths = ReturnType<typeof openPaths>;

/** Which paths the words of a command may mean, and where these lead. */
export function openPaths(ground: Pick<Folders, 'platform' | 'home' | 'workspace'>) {
  const isWindows = ground.platform === 'win32';
  const { resolve, dirname, basename, join, sep, isAbsolute, parse } = isWindows ? win32 : posix;
  /** Where a command may be after `cd`: nobody knows which of them have worked. */
  const folders = [ground.workspace];
  /** What words lead to, until the next `cd`. */
  const meanings = new Map<string, string[]>();
  let seen = 0;

  /** The path itself, and where it leads through links. */
  const spellings = (path: string): string[] => [...new Set([resolve(path), realPath(path)])];

  function realPath(path: string): string {
    count(1);
    try {
      return realpathSync.native(path);
    } catch (error) {
      // Links in a circle lead nowhere.
      if ((error as NodeJS.ErrnoException).code === 'ELOOP') return path;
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

  /** All paths that a word may mean. In quotes, or in another shell, `~` is a name like any other. */
  function pathsOf(word: string): string[] {
    const plain = word.replace(HERE, '.');
    const path = plain.replace(/^~(?=[\\/]|$)/, () => ground.home);
    const join = (folder: string, way: string) => {
      // `\Users` lies on the drive where the command is.
      if (isWindows && /^[\\/]/.test(way)) return parse(folder).root.slice(0, -1) + way;
      // Joined as text: `link/..` is the folder above the link's target.
      return isAbsolute(way) ? way : folder + sep + way;
    };
    return [...new Set([path, plain].flatMap((way) => folders.map((folder) => join(folder, way))))];
  }

  /**
   * What a path with `*` and the like stands for. Without `files`, the pattern itself stands in each folder for those that
   * it finds there. `from` is the name that comes next.
   */
  function matchesOf(path: string, files = false, from = 0): string[] {
    const names = path.split(/[\\/]/);
    const at = names.findIndex((name, index) => index >= from && PATTERN.test(name));
    if (at < 0) return [path];
    const found = entriesOf(names.slice(0, at).join(sep) + sep).filter(
      (entry) => (files || !entry.isFile()) && fits(names[at]!, entry.name),
    );
    // Not in UTF-8: it can't be looked up by this name.
    if (found.some(({ name }) => name.includes('\ufffd'))) throw new Unclear();
    const paths = found.flatMap(({ name }) => matchesOf(names.with(at, name).join(sep), files, at + 1));
    return files ? paths : [path, ...paths];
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

  /** Whether a pattern may stand for a name. Shells leave out hidden ones, but PowerShell doesn't. */
  function fits(pattern: string, name: string): boolean {
    if (!isWindows && name.startsWith('.') && /^[*?]/.test(pattern)) return false;
    const plain = pattern.toLowerCase();
    const [start, end] = [/^[^*?[]*/.exec(plain)![0], /[^*?\]]*$/.exec(plain)![0]];
    const full = name.toLowerCase();
    return start === plain ? full === plain : full.startsWith(start) && full.endsWith(end);
  }

  /** A name, however the system lets it be spelled; and for whatever is there, its number, which a mount doesn't change. */
  function keysOf(path: string): string[] {
    const plain = path.normalize('NFC').toLowerCase();
    const keys = [isWindows ? plain.replace(/[. ]+(?=\\|$)/g, '') : plain];
    try {
      const found = statSync(path, { bigint: true, throwIfNoEntry: false });
      if (found) keys.push(`${found.dev}:${found.ino}`);
    } catch {
      // What can't be looked at can't be read either.
    }
    return keys;
  }

  /** All files and folders that a word may lead to. */
  function realPathsOf(word: string): string[] {
    const known = meanings.get(word);
    if (known) return known;
    const paths = pathsOf(word).flatMap((path) => matchesOf(path));
    const found = [...new Set(paths.flatMap(spellings))];
    meanings.set(word, found);
    return found;
  }
  /** What follows may work there. */
  function enter(word: string) {
    const paths = pathsOf(word).flatMap(spellings);
    folders.push(...paths.filter((path) => !folders.includes(path)));
    meanings.clear();
  }

  return { folders, enter, pathsOf, realPathsOf, matchesOf, entriesOf, fits, spellings, realPath, keysOf };
}
