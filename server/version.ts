/*
 * Gives the program's version as `package.json` states it.
 */
import manifest from '../package.json' with { type: 'json' };

export const VERSION = manifest.version;
