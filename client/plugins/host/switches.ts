/** What is stored about plug-ins: the user's switches on all devices, and what has failed in this browser. */
import type { ModManifest } from '../../../common/plugins/manifest.ts';
import {
  areModsEnabled,
  isModEnabledIn,
  MOD_ENABLED_KEY_PREFIX,
  MODS_ENABLED_KEY,
} from '../../../common/plugins/switches.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { Store } from '../../platform/store/index.ts';
import { readNote, writeNote } from './browser-notes.ts';
import { isSamePackage, type ModEntry, type ModPackage } from './registry.ts';

const MOD_FAILED_KEY_PREFIX = 'ostrel_plugin_failed_';

const read = (key: string) => Store.getItem(key);

/** All stored values that the plug-in host goes by. */
export const isSwitchKey = (key: string) => key.startsWith('ostrel_plugin');

export const modsGloballyEnabled = () => areModsEnabled(read);
export const setModsGloballyEnabled = (on: boolean) => Store.setItem(MODS_ENABLED_KEY, on ? '1' : '0');

export const isModEnabled = (plugin: Pick<ModManifest, 'id' | 'defaultEnabled'>) => isModEnabledIn(read, plugin);

export const setModEnabled = (id: string, on: boolean) => Store.setItem(MOD_ENABLED_KEY_PREFIX + id, on ? '1' : '0');

/** Whether it is to run in this browser. */
export const isOnHere = ({ manifest, failedHere }: ModEntry) => !failedHere && isModEnabled(manifest);

interface ModFailureRecord extends ModPackage {
  /** Milliseconds since 1970. */
  at: number;
  error: string;
}

/**
 * Why this package stays off in this browser. Other devices never learn of it: one on which the plug-in works, or is
 * needed, would switch it on again.
 */
export function readModFailure(plugin: ModPackage): string | null {
  const record = asRecord(readNote(MOD_FAILED_KEY_PREFIX + plugin.id));
  return record && isSamePackage(record, plugin) ? record.error : null;
}

export const writeModFailure = ({ id, dir, version, installedAt }: ModPackage, error: string) =>
  writeNote(MOD_FAILED_KEY_PREFIX + id, {
    id,
    dir,
    version,
    installedAt,
    at: Date.now(),
    error,
  } satisfies ModFailureRecord);

/** Earlier versions of this program have switched a plug-in off on all devices, and stored there why. */
export const readSharedFailure = (id: string): string | null =>
  asRecord(parseJson(Store.getItem(MOD_FAILED_KEY_PREFIX + id) ?? ''))?.error ?? null;

const asRecord = (stored: unknown) =>
  isRecord(stored) && stored.error ? (stored as unknown as ModFailureRecord) : null;

export function clearModFailure(id: string) {
  const key = MOD_FAILED_KEY_PREFIX + id;
  if (Store.getItem(key) !== null) Store.removeItem(key);
  writeNote(key, null);
}

/** For a deleted plug-in: installed again, it begins as new. */
export function forgetSwitch(id: string) {
  Store.removeItem(MOD_ENABLED_KEY_PREFIX + id);
  clearModFailure(id);
}
