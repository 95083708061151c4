import { readdirSync, readlinkSync, realpathSync, type Stats, statSync } from 'node:fs';
import { type PlatformPath, posix, win32 } from 'node:path';
import type { Folders } from '../../free-places.ts';
import { HERE, Unclear } from './call.ts';

/** The number of places that are looked up on the disk before a command counts as unclear: the server waits for it. */
const MOST_PLACES = 5000;

export const PATTERN = /[*?[]/;

/** A name as Macs compare it: `é` may be two characters, and `ſ` is an `s`. */
const folded = (name: string) => name.normalize('NFD').toUpperCase().toLowerCase();

/** Which paths the words of a command may mean, and where these lead. */
export class Paths {
  readonly isWindows: boolean;
  /** How the command's system writes paths. */
  readonly syntax: PlatformPath;
  /** The folders where a command may be after `cd`: nobody knows which of them have worked. */
  readonly folders: string[];
  readonly #home: string;
  /** The paths that words lead to, kept until the next `cd`. */
  readonly #meanings = new Map<string, string[]>();
  #seen = 0;

  constructor({ platform, home, workspace }: Pick<Folders, 'platform' | 'home' | 'workspace'>) {
    this.isWindows = platform === 'win32';
    this.syntax = this.isWindows ? win32 : posix;
    this.folders = [workspace];
    this.#home = home;
  }

  /** Notes a `cd`: all that follows may work in that folder. */
  enter(word: string) {
    const paths = this.pathsOf(word).flatMap((path) => this.spellings(path));
    this.folders.push(...paths.filter((path) => !this.folders.includes(path)));
    this.#meanings.clear();
  }

  /** All files and folders that a word may lead to. */
  realPathsOf(word: string): string[] {
    const known = this.#meanings.get(word);
    if (known) return known;
    const paths = this.pathsOf(word).flatMap((path) => this.matchesOf(path));
    const found = [...new Set(paths.flatMap((path) => this.spellings(path)))];
    this.#meanings.set(word, found);
    return found;
  }

  /** All paths that a word may mean. In quotes, or in another shell, `~` is a name like any other. */
  pathsOf(word: string): string[] {
    const plain = word.replace(HERE, '.');
    const path = plain.replace(/^~(?=[\\/]|$)/, () => this.#home);
    return [...new Set([path, plain].flatMap((way) => this.folders.map((folder) => this.#join(folder, way))))];
  }

  #join(folder: string, way: string): string {
    const { parse, isAbsolute, sep } = this.syntax;
    // `\Users` lies on the drive where the command is.
    if (this.isWindows && /^[\\/]/.test(way)) return parse(folder).root.slice(0, -1) + way;
    // Joined as text, since `link/..` is the folder above the link's target.
    return isAbsolute(way) ? way : folder + sep + way;
  }

  /**
   * The files and folders that a path with `*` and the like may stand for. Without `files`, the pattern itself stands
   * in each folder for what it finds there. `from` is the place of the next name.
   */
  matchesOf(path: string, files = false, from = 0): string[] {
    const { sep } = this.syntax;
    const names = this.namesIn(path);
    const at = names.findIndex((name, index) => index >= from && PATTERN.test(name));
    if (at < 0) return [path];
    const folder = this.realPath(names.slice(0, at).join(sep) + sep);
    // The shell would look into all folders of the root. Some of them ask another computer: `/net/secret.example.com`.
    if (folder === '/' && at < names.length - 1) throw new Unclear();
    const found = this.entriesOf(folder).filter(
      (entry) => (files || !entry.isFile()) && this.fits(names[at]!, entry.name),
    );
    // A name that isn't UTF-8 can't be looked up.
    if (found.some(({ name }) => name.includes('\ufffd'))) throw new Unclear();
    // In zsh, `**/` stands for any number of folders, or none.
    const isDeep = names[at] === '**' && at < names.length - 1;
    const paths = found.flatMap((entry) => {
      const way = isDeep && entry.isDirectory() ? names.toSpliced(at, 0, entry.name) : names.with(at, entry.name);
      return this.matchesOf(way.join(sep), files, at + 1);
    });
    if (isDeep) paths.push(...this.matchesOf(names.toSpliced(at, 1).join(sep), files, at));
    return files ? paths : [path, ...paths];
  }

  /** Whether a pattern may stand for a name. Shells leave out hidden files, but PowerShell doesn't. */
  fits(pattern: string, name: string): boolean {
    if (!this.isWindows && name.startsWith('.') && /^[*?]/.test(pattern)) return false;
    const plain = folded(pattern);
    const [start, end] = [/^[^*?[]*/.exec(plain)![0], /[^*?\]]*$/.exec(plain)![0]];
    const full = folded(name);
    return start === plain ? full === plain : full.startsWith(start) && full.endsWith(end);
  }

  /** The names in a path, by the system's rules: in sh, a backslash is part of a name. */
  namesIn(path: string): string[] {
    return path.split(this.isWindows ? /[\\/]/ : '/');
  }

  /** What lies in a folder now; nothing if there is none. */
  entriesOf(folder: string) {
    const isFolder = statSync(folder, { throwIfNoEntry: false })?.isDirectory();
    const entries = isFolder ? readdirSync(folder, { withFileTypes: true }) : [];
    this.#count(entries.length);
    return entries;
  }

  /** Where a file or a link itself lies, whatever links and new folders the path leads through. */
  placeOf(path: string): string {
    const { dirname, basename, join } = this.syntax;
    return join(this.realPath(dirname(path)), basename(path));
  }

  /** The path itself, and where it leads through links. */
  spellings(path: string): string[] {
    return [...new Set([this.syntax.resolve(path), this.realPath(path)])];
  }

  /** Where a path leads. A folder that isn't there yet counts as an ordinary one, since the command may make it. */
  realPath(path: string): string {
    const { dirname, basename, join } = this.syntax;
    this.#count(1);
    try {
      return realpathSync.native(path);
    } catch (error) {
      // Links in a circle lead nowhere.
      if ((error as NodeJS.ErrnoException).code === 'ELOOP') return path;
      const parent = dirname(path);
      return parent === path ? path : this.#targetOf(join(this.realPath(parent), basename(path)));
    }
  }

  /** Where a link leads. Even if its target is missing, writing to the link would make a file there. */
  #targetOf(path: string): string {
    let target: string;
    try {
      target = readlinkSync(path);
    } catch {
      return path;
    }
    return this.realPath(this.syntax.resolve(this.syntax.dirname(path), target));
  }

  #count(places: number) {
    this.#seen += places;
    if (this.#seen > MOST_PLACES) throw new Unclear();
  }

  /**
   * What tells whether two paths name the same: the name, however the system lets it be spelled; and for whatever is
   * there, its number, which a mount doesn't change.
   */
  keysOf(path: string): string[] {
    const plain = folded(path);
    const keys = [this.isWindows ? plain.replace(/(?<![. ])[. ]+(?=\\|$)/g, '') : plain];
    try {
      const found = statSync(path, { bigint: true, throwIfNoEntry: false });
      if (found) keys.push(`${found.dev}:${found.ino}`);
    } catch {
      // What can't be looked at can't be read either.
    }
    return keys;
  }
}

/** The parts of a word that may be paths: `--file=x`, `-fx`, `-Path:x`, `a,b`. */
export const partsOf = (word: string) => [
  ...new Set([
    ...word.split(/[=,]/),
    word,
    ...(/^[-/]/.test(word) ? [word.slice(2), word.replace(/^[-/]\w+:/, '')] : []),
  ]),
];

/** Whether a file has a second name, by a hard link. */
export const isShared = (found: Stats | undefined) => Boolean(found?.isFile() && found.nlink > 1);
