/** What is stored about plug-ins: the user's switches, and why the host has switched one off. */
import type { ModManifest } from '../../common/plugins/manifest.ts';
import {
  areModsEnabled,
  isModEnabledIn,
  MOD_ENABLED_KEY_PREFIX,
  MODS_ENABLED_KEY,
} from '../../common/plugins/switches.ts';
import { isRecord, parseJson } from '../base/json.ts';
import { Store } from '../platform/store/index.ts';

const MOD_FAILED_KEY_PREFIX = 'ostrel_plugin_failed_';

const read = (key: string) => Store.getItem(key);

/** All stored values that the plug-in host goes by. */
export const isSwitchKey = (key: string) => key.startsWith('ostrel_plugin');

export const modsGloballyEnabled = () => areModsEnabled(read);
export const setModsGloballyEnabled = (on: boolean) => Store.setItem(MODS_ENABLED_KEY, on ? '1' : '0');

export const isModEnabled = (plugin: Pick<ModManifest, 'id' | 'defaultEnabled'>) => isModEnabledIn(read, plugin);

export const setModEnabled = (id: string, on: boolean) => Store.setItem(MOD_ENABLED_KEY_PREFIX + id, on ? '1' : '0');

/** Kept apart from the switch, so that the user still learns after days that it wasn't them. */
interface ModFailureRecord {
  /** Milliseconds since 1970. */
  at: number;
  error: string;
}

export function readModFailure(id: string): ModFailureRecord | null {
  const record = parseJson(Store.getItem(MOD_FAILED_KEY_PREFIX + id) ?? '');
  return isRecord(record) && record.error ? (record as ModFailureRecord) : null;
}

export const writeModFailure = (id: string, error: string) =>
  Store.setItem(MOD_FAILED_KEY_PREFIX + id, JSON.stringify({ at: Date.now(), error } satisfies ModFailureRecord));

export function clearModFailure(id: string) {
  if (Store.getItem(MOD_FAILED_KEY_PREFIX + id) !== null) Store.removeItem(MOD_FAILED_KEY_PREFIX + id);
}

/** For a deleted plug-in: installed again, it begins as new. */
export function forgetSwitch(id: string) {
  Store.removeItem(MOD_ENABLED_KEY_PREFIX + id);
  clearModFailure(id);
}
