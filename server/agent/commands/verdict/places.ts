import { existsSync, lstatSync, statSync } from 'node:fs';
import { type Folders, isFreePlace, isInside } from '../../free-places.ts';
import { HERE, SOME_NUMBER } from './call.ts';
import { OwnData } from './own-data.ts';
import { isShared, partsOf, Paths, PATTERN } from './paths.ts';
import { Secrets } from './secrets.ts';

/** The longest path that Linux opens. Without a limit, looking at a word could take minutes. */
const LONGEST_PATH = 4096;

/**
 * Places where every file has a second path, where a process shows what it knows, or where `awk` reaches a server. What
 * is left of `/proc` only tells of the computer.
 */
const OTHER_NAMES =
  /^\/(\.|inet|(dev(?!\/null$)|proc(?!\/(cpuinfo|meminfo|version|uptime|loadavg)$)|system\/volumes)(\/|$))/i;

/**
 * Where a mere look may ask another computer for a name, and so tell it: `/net/secret.example.com`. `..` may lead to the
 * root through a link.
 */
const REMOTE = /(^|\/\.\.)\/+(\.\/+)*(net|afs)\//i;

/** Brackets that mean a character without doubt. In some shells, `[a/]` may also hide the end of a name. */
const PLAIN_BRACKETS = /\[[!^]?[^[\]\\/!^][^[\]\\/]*\]/g;

/** The endings that a program's file may have on Windows, while commands name the program without one. */
const ENDINGS = ['', '.ps1', '.com', '.exe', '.bat', '.cmd', '.vbs', '.js', '.wsf', '.py'];

/** Judges what may come of it when a command uses the files that its words mean. */
export class Places {
  readonly data: OwnData;
  readonly #ground: Folders;
  readonly #paths: Paths;
  readonly #secrets: Secrets;
  /** The folders in which the command has looked for files to open. */
  readonly #searched: string[] = [];
  readonly #programs = new Map<string, string[]>();
  /** The names of all that the command has written so far, and of the folders among it. */
  readonly #written = new Set<string>();
  readonly #made = new Set<string>();
  /** Whether it has written files with numbers that aren't known. */
  #hasNumbers = false;

  constructor(ground: Folders) {
    this.#ground = ground;
    this.#paths = new Paths(ground);
    this.data = new OwnData(ground.dataDir, this.#paths);
    this.#secrets = new Secrets(ground.home, this.#paths);
  }

  /** The files in which the system may find a program, and where links among them lead. */
  programFiles(name: string): string[] {
    const known = this.#programs.get(name);
    if (known) return known;
    const { programs, workspace } = this.#ground;
    const endings = this.#paths.isWindows ? ENDINGS : [''];
    const found = programs
      .flatMap((folder) => endings.map((ending) => this.#paths.syntax.resolve(workspace, folder, name + ending)))
      .find((file) => existsSync(file));
    const files = found === undefined ? [] : this.#paths.spellings(found);
    this.#programs.set(name, files);
    return files;
  }

  /** Whether a program lies where the persona, or a download, may have put or changed it. */
  isReplaceable(file: string): boolean {
    const { workspace, home, platform } = this.#ground;
    // Where Windows' installers put programs for one user, such as Python.
    const isInstalled = platform === 'win32' && isInside(file, `${home}\\AppData\\Local\\Programs`, platform);
    return isInside(file, workspace, platform) || (isInside(file, home, platform) && !isInstalled);
  }

  /** Whether a word that begins with `*` or the like may turn into options. */
  findsOptions(word: string): boolean {
    const isOption = ({ name }: { name: string }) =>
      name.startsWith('-') && this.#paths.fits(word.split('/')[0]!, name);
    return this.#paths.folders.some((folder) => this.#paths.entriesOf(folder).some(isOption));
  }

  /** Whether a word names a file in a way that hides which one it is. */
  isOdd(word: string): boolean {
    if (word.length > LONGEST_PATH) return true;
    // In some shells, `.*` also means the folder above, and `***` follows links.
    if (/\*{3}|[*?[].*\.\.|(^|[\\/])\.\.?[*?[]/.test(word)) return true;
    // The word may mean another user's folder, or one beside this user's.
    if (`~${HERE}`.includes(word[0] ?? ' ') && /^.[^\\/]/s.test(word)) return true;
    if (!this.#paths.isWindows) {
      if (/\[.*\//s.test(word.replace(PLAIN_BRACKETS, ''))) return true;
      return partsOf(word).some((part) => this.#isRemote(part) || this.#hasOtherName(part));
    }
    // In place of a path, these are code that makes one for each file from the pipe; or they mean nothing in a pattern.
    if (/\{\}|`/.test(word)) return true;
    // Other names of files, and those of devices.
    if (/~\d|(^|[\\/])(con(in\$|out\$)?|prn|aux|nul|com\d|lpt\d)(\.[^\\/]*)?$/i.test(word)) return true;
    // These may be other computers, drives with a folder of their own, streams (`a.txt:hidden`), or no files at all
    // (`env:PATH`).
    return /(^|,)[\\/]{2}/.test(word) || word.replace(/^[a-z]:(?=[\\/])/i, '').includes(':');
  }

  #isRemote(word: string): boolean {
    const { workspace, home, platform } = this.#ground;
    const isOwn = (path: string) => [workspace, home].some((folder) => isInside(path, folder, platform));
    return this.#paths.pathsOf(word).some((path) => REMOTE.test(path) && !isOwn(path));
  }

  #hasOtherName(word: string): boolean {
    const isOther = (path: string) => OTHER_NAMES.test(path);
    // Through `/proc/1/root/net`, looking up where the path leads would ask another computer.
    const texts = this.#paths.pathsOf(word).map((path) => this.#paths.syntax.resolve(path));
    return texts.some(isOther) || this.#paths.realPathsOf(word).some(isOther);
  }

  /** Whether there are links among the files that a word names, or in folders there. */
  holdsLinks(word: string): boolean {
    const isOrHoldsLink = (path: string): boolean => {
      const found = lstatSync(path, { throwIfNoEntry: false });
      const inside = found?.isDirectory() ? this.#paths.entriesOf(path) : [];
      return found?.isSymbolicLink() || inside.some(({ name }) => isOrHoldsLink(this.#paths.syntax.join(path, name)));
    };
    return this.#paths
      .pathsOf(word)
      .flatMap((path) => this.#paths.matchesOf(path, true))
      .some((path) => isOrHoldsLink(this.#paths.placeOf(path)));
  }

  /** Whether a word names files that hold keys or passwords. */
  holdsSecrets(word: string): boolean {
    const parts = [...new Set([word, ...word.split(',')])];
    const files = parts
      .filter((part) => PATTERN.test(part))
      .flatMap((part) => this.#paths.pathsOf(part))
      .flatMap((path) => this.#paths.matchesOf(path, true))
      .flatMap((path) => this.#paths.spellings(path));
    return [...parts.flatMap((part) => this.#paths.realPathsOf(part)), ...files].some((path) =>
      this.#secrets.has(path),
    );
  }

  /** What a command comes across that opens all files in these folders, or in those that it has searched. */
  findsBelow(words: string[]): 'data' | 'secrets' | undefined {
    const folders = [...words, ...this.#searched];
    if (this.data.isBelow(folders)) return 'data';
    const isAbove = (path: string) => this.#secrets.areBelow(path);
    return folders.some((word) => this.#paths.realPathsOf(word).some(isAbove)) ? 'secrets' : undefined;
  }

  /** Notes that the command looks in these folders for files to open. */
  noteSearch(words: string[]) {
    this.#searched.push(...words);
  }

  /** Notes a `cd`. False if nobody can tell which folder is meant. */
  enter(word: string): boolean {
    // The command may itself have made what a pattern finds.
    if (PATTERN.test(word)) return false;
    this.#paths.enter(word);
    return true;
  }

  /** Whether writing a file, or making a folder, needs no question. */
  isFree(word: string, kind: 'file' | 'folder' = 'file'): boolean {
    if (word === '/dev/null') return true;
    // The word may mean several files.
    if (/[*?[,]/.test(word)) return false;
    if (word.includes(SOME_NUMBER)) return kind === 'file' && this.#areNumberedFree(word);
    // `mkdir -p .git/../a` makes both folders.
    if (kind === 'folder' && /[^.\\/][^\\/]*[\\/](.*[\\/])?\.\.([\\/]|$)/.test(word)) return false;
    if (kind === 'folder') this.#paths.namesIn(word).forEach((name) => this.#made.add(name));
    return this.#paths.pathsOf(word).every((path) => this.#isFreePath(path, kind));
  }

  /** Whether it needs no question to write any file with a number in this name. */
  #areNumberedFree(word: string): boolean {
    this.#hasNumbers = true;
    const pattern = word.replaceAll(SOME_NUMBER, '*');
    const found = this.#paths.pathsOf(pattern).flatMap((path) => this.#paths.matchesOf(path, true));
    return [word.replaceAll(SOME_NUMBER, '1'), ...found].every((path) => this.isFree(path));
  }

  /** Whether copying or moving files to `target` needs no question. */
  isFreeFor(target: string, sources: string[], how: 'copy' | 'move'): boolean {
    if (this.#hasNumbers || /[*?[,]/.test(target) || sources.some((source) => source.includes(','))) return false;
    const { folders, syntax } = this.#paths;
    const files = sources
      .flatMap((word) => this.#paths.pathsOf(word))
      .flatMap((path) => this.#paths.matchesOf(path, true));
    const news = [...this.#written].filter((name) =>
      sources.some((source) => this.#paths.fits(this.#nameOf(source), name)),
    );
    const names = new Set([...files.map((file) => syntax.basename(file)), ...news]);
    // Where a name is free now, there may be a folder once the command comes to it. Other commands that work in that
    // folder would be taken elsewhere with it.
    const mayMove = () =>
      folders.length === 1 &&
      sources.every((word) => this.#isNoNewFolder(word)) &&
      files.every((path) => this.#isMovable(path));
    if (how === 'move' && !mayMove()) return false;
    return this.#paths.pathsOf(target).every((path) => {
      // With a slash at its end, a path can only mean a folder.
      const found = statSync(this.#paths.realPath(path), { throwIfNoEntry: false });
      const isFolder = this.#nameOf(path) === '' || found?.isDirectory();
      const mayHold = isFolder || this.#isMade(syntax.basename(path));
      return (
        (isFolder || this.#isFreePath(path, 'file')) &&
        (!mayHold || [...names].every((name) => this.#isFreePath(path + syntax.sep + name, 'file')))
      );
    });
  }

  /**
   * Whether writing to a path changes at most an ordinary file in the workspace, or adds one to the user's documents.
   */
  #isFreePath(path: string, kind: 'file' | 'folder'): boolean {
    this.#written.add(this.#paths.syntax.basename(path));
    // `HKCU:\\…` is in the registry, and `a.txt:b` is hidden.
    if (this.#paths.isWindows && /^..+:/.test(path)) return false;
    // A move takes the place of a link, all else goes through it.
    return [this.#paths.placeOf(path), this.#paths.realPath(path)].every((place) => {
      if (this.data.has(place) || isInside(place, this.#ground.programDir, this.#ground.platform)) return false;
      const found = statSync(place, { throwIfNoEntry: false });
      // A file with a second name would change under that, too.
      if (isShared(found)) return false;
      return isFreePlace(place, kind === 'file' && !found ? 'new' : kind, this.#ground);
    });
  }

  /**
   * Whether a file may be moved. A folder or a link never is: other paths would then lead elsewhere, also those of a
   * command that is still running.
   */
  #isMovable(path: string): boolean {
    const found = lstatSync(this.#paths.placeOf(path), { throwIfNoEntry: false });
    return (!found || found.isFile()) && this.#isFreePath(path, 'file');
  }

  #isNoNewFolder(word: string): boolean {
    const last = this.#nameOf(word);
    return !/^\.*$/.test(last) && !this.#isMade(last);
  }

  /** Whether a name, or what a pattern finds, may be a folder that the command has made. */
  #isMade(pattern: string): boolean {
    return [...this.#made].some((name) => this.#paths.fits(pattern, name));
  }

  /** The last name in a path; empty behind a slash at the end, which `basename` passes over. */
  #nameOf(word: string): string {
    return this.#paths.namesIn(word).at(-1)!;
  }
}
