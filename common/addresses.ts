/** Addresses on the internet that the program knows by itself. */

/**
 * Where the plug-in store is published: under each base lie `store/index.json` and `store/packages/`.
 * An empty one isn't published yet.
 */
export const STORE = {
  /** The small store that comes with the page, so relative to it. */
  site: '.',
  /** The same files on a content delivery network, and on two other hosts of it. */
  cdn: '',
  mirrors: ['', ''],
};
