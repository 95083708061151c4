/** What an installed plug-in says about itself in its `manifest.json`. */
import { isRecord, parseJson } from '../json.ts';
import { asPluginId, idFromFolder } from './ids.ts';

export interface ModManifest {
  /** The plug-in's id, under which everything about it is stored. */
  id: string;
  /** The plug-in's folder in `mods/`, which may have another name. */
  dir: string;
  name: string;
  version: string;
  description: string;
  /** The script that runs last. */
  entry: string;
  scripts: string[];
  styles: string[];
  /** Whether the plug-in is on as long as the user hasn't chosen. */
  defaultEnabled: boolean;
  /** The plug-ins that this one needs, each by its id, its folder or the name that it registers. */
  after: string[];
  /** Whether only other plug-ins use this one. */
  hidden: boolean;
  hasManifest: boolean;
  /**
   * The optional groups of the host API that the plug-in asks for. Authors also write nonsense here, which they are
   * told.
   */
  capabilities?: unknown;
  /** The time of the installation. Differs each time, also for the same version. */
  installedAt?: number;
}

/** The manifest in the bytes of its file. Null when it can't be read; an empty file is a manifest that says nothing. */
export function parseManifest(bytes: Uint8Array): Record<string, any> | null {
  const text = new TextDecoder().decode(bytes);
  const json = text === '' ? {} : parseJson(text);
  return isRecord(json) ? json : null;
}

/** Completes a manifest. `json` is the parsed one, null when there is none. */
export function manifestOf(json: unknown, dir: string): ModManifest {
  const given = isRecord(json) ? json : {};
  const ownId = asPluginId(given.id);
  return {
    id: ownId ?? idFromFolder(dir),
    dir,
    // An id made of a Chinese folder's name would tell the user nothing.
    name: textOr(given.name, ownId ?? dir),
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

const isPlain = (value: unknown) => value === null || typeof value !== 'object';

/** A value as a text, or else `otherwise`. Not every list or record can be made a text. */
const textOr = (value: unknown, otherwise: string) => (isPlain(value) && String(value || '').trim()) || otherwise;

/** Leaves out what lies deeper in a value: that can be more than the server could write into its list. */
function shallow(value: unknown) {
  if (Array.isArray(value)) return value.filter(isPlain);
  return isPlain(value) ? value : {};
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string' && item.trim() !== '') : [];
