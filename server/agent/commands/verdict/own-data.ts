import { statSync } from 'node:fs';
import { isShared, partsOf, type Paths, PATTERN } from './paths.ts';

/** The program's own data, which a command may reach by many names. */
export class OwnData {
  readonly #paths: Paths;
  readonly #names: readonly string[];
  readonly #keys: ReadonlySet<string>;
  readonly #keysAbove: ReadonlySet<string>;
  /** Whether one of the files has a second name by a hard link, which may lie anywhere. */
  readonly #isLinked: boolean;
  readonly #known = new Map<string, boolean>();
  /** The folders in which the command has looked for files to open. */
  readonly #searched: string[] = [];

  constructor(folder: string, paths: Paths) {
    const { dirname, join } = paths.syntax;
    const upwards = (path: string): string[] => (dirname(path) === path ? [path] : [path, ...upwards(dirname(path))]);
    const keysOf = (path: string) => paths.keysOf(path);
    this.#paths = paths;
    this.#names = paths.syntax.resolve(folder).split(paths.syntax.sep);
    this.#keys = new Set(paths.spellings(folder).flatMap(keysOf));
    this.#keysAbove = new Set(paths.spellings(folder).flatMap(upwards).flatMap(keysOf));
    this.#isLinked = paths
      .entriesOf(folder)
      .some(({ name }) => isShared(statSync(join(folder, name), { throwIfNoEntry: false })));
  }

  /** Whether a path leads to the data. */
  has(path: string): boolean {
    const known = this.#known.get(path);
    if (known !== undefined) return known;
    const parent = this.#paths.syntax.dirname(path);
    const isOurs = this.#paths.keysOf(path).some((key) => this.#keys.has(key)) || (parent !== path && this.has(parent));
    this.#known.set(path, isOurs);
    return isOurs;
  }

  isReachedBy(word: string): boolean {
    const isReached = (part: string) =>
      this.#mayMean(part, this.#names.length) || this.#paths.realPathsOf(part).some((path) => this.has(path));
    return this.#isLinked || partsOf(word).some(isReached);
  }

  /** Whether a pattern fits the data directory, or one above it, as far as both have names: at least `length` ones. */
  #mayMean(pattern: string, length = 0): boolean {
    const { resolve, sep } = this.#paths.syntax;
    if (!PATTERN.test(pattern)) return false;
    return this.#paths.pathsOf(pattern).some((path) => {
      const names = resolve(path).split(sep);
      return (
        names.length >= length &&
        this.#names.every((name, at) => at >= names.length || this.#paths.fits(names[at]!, name))
      );
    });
  }

  /** Whether the data directory lies below a folder that is named, that was searched, or the current one. */
  isBelow(words: string[]): boolean {
    const isAbove = (path: string) => this.#paths.keysOf(path).some((key) => this.#keysAbove.has(key));
    return (
      this.#isLinked ||
      [...words, ...this.#searched, '.'].some(
        (word) => this.#mayMean(word) || this.#paths.realPathsOf(word).some(isAbove),
      )
    );
  }

  /** Notes that the command looks in these folders for files to open. */
  noteSearch(words: string[]) {
    this.#searched.push(...words);
  }
}
