/** The user's switches for plug-ins, which are stored for all devices. */
import type { ModManifest } from '../../../common/plugins/manifest.ts';
import {
  areModsEnabled,
  isModEnabledIn,
  MOD_ENABLED_KEY_PREFIX,
  MODS_ENABLED_KEY,
} from '../../../common/plugins/switches.ts';
import { Store } from '../../platform/store/index.ts';
import { clearModFailure } from './failures.ts';
import type { ModEntry } from './registry.ts';

const read = (key: string) => Store.getItem(key);

/** Whether the plug-in host goes by this stored value. */
export const isSwitchKey = (key: string) => key.startsWith('ostrel_plugin');

export const modsGloballyEnabled = () => areModsEnabled(read);
export const setModsGloballyEnabled = (on: boolean) => Store.setItem(MODS_ENABLED_KEY, on ? '1' : '0');

export const isModEnabled = (plugin: Pick<ModManifest, 'id' | 'defaultEnabled'>) => isModEnabledIn(read, plugin);

export const setModEnabled = (id: string, on: boolean) => Store.setItem(MOD_ENABLED_KEY_PREFIX + id, on ? '1' : '0');

/** Whether a plug-in is to run in this browser. */
export const isOnHere = ({ manifest, failedHere }: ModEntry) => !failedHere && isModEnabled(manifest);

/** Forgets the switch of a deleted plug-in: installed again, it begins as new. */
export function forgetSwitch(id: string) {
  Store.removeItem(MOD_ENABLED_KEY_PREFIX + id);
  clearModFailure(id);
}
