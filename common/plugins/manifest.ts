/** What an installed plug-in says about itself in its `manifest.json`. */
import { fnv1a } from '../fnv1a.ts';
import { isRecord, parseJson } from '../json.ts';

export interface ModManifest {
  /** Names the plug-in wherever something is stored about it. */
  id: string;
  /** Its folder in `mods/`, which may have another name. */
  dir: string;
  name: string;
  version: string;
  description: string;
  /** The script that runs last. */
  entry: string;
  scripts: string[];
  styles: string[];
  /** Whether it is on as long as the user hasn't chosen. */
  defaultEnabled: boolean;
  /** The plug-ins that it needs, each by its id, its folder or the name that it registers. */
  after: string[];
  /** Only other plug-ins use it. */
  hidden: boolean;
  hasManifest: boolean;
  /** The optional groups of the host API that it asks for. Authors also write nonsense here, which they are told. */
  capabilities?: unknown;
  /** Differs after each installation, also of the same version. */
  installedAt?: number;
}

/** Of the file's bytes. Null when it can't be read; an empty file is a manifest that says nothing. */
export function parseManifest(bytes: Uint8Array): Record<string, any> | null {
  const text = new TextDecoder().decode(bytes);
  const json = text === '' ? {} : parseJson(text);
  return isRecord(json) ? json : null;
}

/** `json` is the parsed manifest, null when there is none. */
export function manifestOf(json: unknown, dir: string): ModManifest {
  const given = isRecord(json) ? json : {};
  const id = asPluginId(given.id) ?? idFromFolder(dir);
  return {
    id,
    dir,
    name: textOr(given.name, id),
    version: textOr(given.version, ''),
    description: textOr(given.description, ''),
    entry: textOr(given.entry, 'index.js'),
    scripts: texts(given.scripts),
    styles: texts(given.styles),
    defaultEnabled: given.defaultEnabled === true,
    after: texts(given.after),
    hidden: given.hidden === true,
    hasManifest: isRecord(json),
    capabilities: shallow(given.capabilities),
  };
}

/** Ids of this form can stand in addresses, selectors and keys. */
export const SAFE_ID = /^[A-Za-z0-9][\w.-]{0,63}$/;

/** With it, the key of a plug-in's switch would be the key of another one's failure. */
const FAILURE_PREFIX = 'failed_';

export const isPluginId = (id: string) => SAFE_ID.test(id) && !id.startsWith(FAILURE_PREFIX);

export function asPluginId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : '';
  return isPluginId(id) ? id : null;
}

/** Folders may have any name, also a Chinese one. */
const idFromFolder = (dir: string) => (isPluginId(dir) ? dir : hashed(dir));

const hashed = (name: string) => `mod-${fnv1a(name)}`;

/** Windows keeps these names for devices, whatever follows their first dot. */
export const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;

/** A package in `mods/` may be called so, and Windows drops the last dot of a name. */
const NO_FOLDER = /\.(zip)?$/i;

/** Where a plug-in is installed: in a folder named by its id, unless that can't be one on every system. */
export const folderFor = (id: string) => (NO_FOLDER.test(id) || DEVICE_NAME.test(id) ? hashed(id) : id);

/** Some systems take them for one folder. */
export const isSameId = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

const isPlain = (value: unknown) => value === null || typeof value !== 'object';

/** Not every list or record can be made a text. */
const textOr = (value: unknown, otherwise: string) => (isPlain(value) && String(value || '').trim()) || otherwise;

/** Without what lies deeper: that can be more than the server could write into its list. */
function shallow(value: unknown) {
  if (Array.isArray(value)) return value.filter(isPlain);
  return isPlain(value) ? value : {};
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string' && item.trim() !== '') : [];
