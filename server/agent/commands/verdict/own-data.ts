import { statSync } from 'node:fs';
import { isShared, partsOf, type Paths, PATTERN } from './paths.ts';
import { PlaceSet } from './place-set.ts';

/** The program's own data, which a command may reach by many names. */
export class OwnData {
  readonly #paths: Paths;
  readonly #names: readonly string[];
  readonly #places: PlaceSet;
  /** Whether one of the files has a second name by a hard link, which may lie anywhere. */
  readonly #isLinked: boolean;

  constructor(folder: string, paths: Paths) {
    const { resolve, sep, join } = paths.syntax;
    this.#paths = paths;
    this.#names = resolve(folder).split(sep);
    this.#places = new PlaceSet([folder], paths);
    this.#isLinked = paths
      .entriesOf(folder)
      .some(({ name }) => isShared(statSync(join(folder, name), { throwIfNoEntry: false })));
  }

  /** Whether a path leads to the data. */
  has(path: string): boolean {
    return this.#places.has(path);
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

  /** Whether the data directory lies below one of these folders. */
  isBelow(words: string[]): boolean {
    return (
      this.#isLinked ||
      words.some(
        (word) => this.#mayMean(word) || this.#paths.realPathsOf(word).some((path) => this.#places.areBelow(path)),
      )
    );
  }
}
