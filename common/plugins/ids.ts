/** The ids of plug-ins, and the folders that they are installed in. */
import { fnv1a } from '../fnv1a.ts';

/** Ids of this form can stand in addresses, selectors and keys. */
export const SAFE_ID = /^[A-Za-z0-9][\w.-]{0,63}$/;

/** No id begins like this: the key of the plug-in's switch would be the key of another one's failure. */
const FAILURE_PREFIX = 'failed_';

export const isPluginId = (id: string) => SAFE_ID.test(id) && !id.startsWith(FAILURE_PREFIX);

export function asPluginId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : '';
  return isPluginId(id) ? id : null;
}

/** The id of a plug-in that names none. Folders may have any name, also a Chinese one. */
export const idFromFolder = (dir: string) => (isPluginId(dir) ? dir : hashed(dir));

const hashed = (name: string) => `mod-${fnv1a(name)}`;

/** Windows keeps these names for devices, whatever follows their first dot. */
export const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;

/** Names that can't be a folder's: a package in `mods/` may be called so, and Windows drops the last dot of a name. */
const NO_FOLDER = /\.(zip)?$/i;

/** Where a plug-in is installed: in a folder named by its id, unless that can't be one on every system. */
export const folderFor = (id: string) => (NO_FOLDER.test(id) || DEVICE_NAME.test(id) ? hashed(id) : id);

/** Whether two ids differ in case only: some systems take them for one folder. */
export const isSameId = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
