import { existsSync } from 'node:fs';
import { isSecretByName, SECRET_PLACES } from '../../secret-files.ts';
import { Unclear } from './call.ts';
import type { Paths } from './paths.ts';
import { PlaceSet } from './place-set.ts';

/** The files on this computer that hold keys or passwords. */
export class Secrets {
  readonly #places: PlaceSet;

  constructor(home: string, paths: Paths) {
    const { join } = paths.syntax;
    const found = SECRET_PLACES.flatMap((place) => {
      // Few of the folders with a `*` are there, and it takes long to see where a missing one would lead.
      const isThere = !place.includes('*') || existsSync(join(home, place.replace(/\*.*/, '')));
      try {
        return isThere ? paths.matchesOf(join(home, place), true, paths.namesIn(home).length) : [];
      } catch (error) {
        if (error instanceof Unclear) throw error;
        // A folder that doesn't open for her, such as a browser's that once ran as root, hides its files from her as well.
        return [];
      }
    });
    this.#places = new PlaceSet(found, paths);
  }

  /** Whether a path leads to such a file, or to a folder that is kept for them. */
  has(path: string): boolean {
    return isSecretByName(path) ?? this.#places.has(path);
  }

  /** Whether a search through a folder comes across one that has its fixed place. */
  areBelow(path: string): boolean {
    return this.has(path) || this.#places.areBelow(path);
  }
}
