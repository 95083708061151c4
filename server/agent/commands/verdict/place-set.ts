import { existsSync } from 'node:fs';
import type { Paths } from './paths.ts';

/** Files and folders that many paths may lead to. */
export class PlaceSet {
  readonly #paths: Paths;
  readonly #keys: ReadonlySet<string>;
  readonly #keysAbove: ReadonlySet<string>;
  readonly #known = new Map<string, boolean>();

  constructor(places: readonly string[], paths: Paths) {
    const { dirname } = paths.syntax;
    const upwards = (path: string): string[] => (dirname(path) === path ? [path] : [path, ...upwards(dirname(path))]);
    const keysOf = (all: readonly string[]) => new Set([...new Set(all)].flatMap((path) => paths.keysOf(path)));
    // A path that leads nowhere is slow to follow, and there may be many.
    const spellings = places.flatMap((place) =>
      existsSync(place) ? paths.spellings(place) : [paths.syntax.resolve(place)],
    );
    this.#paths = paths;
    this.#keys = keysOf(spellings);
    this.#keysAbove = keysOf(spellings.flatMap(upwards));
  }

  /** Whether a path leads to one of them, or into it. */
  has(path: string): boolean {
    const known = this.#known.get(path);
    if (known !== undefined) return known;
    const parent = this.#paths.syntax.dirname(path);
    const isInside =
      this.#paths.keysOf(path).some((key) => this.#keys.has(key)) || (parent !== path && this.has(parent));
    this.#known.set(path, isInside);
    return isInside;
  }

  /** Whether a path leads to one of them, or to a folder above it. */
  areBelow(path: string): boolean {
    return this.#paths.keysOf(path).some((key) => this.#keysAbove.has(key));
  }
}
