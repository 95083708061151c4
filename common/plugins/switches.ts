/** The user's settings for plug-ins as a whole, and their switches. Page and server find them in the store under these keys. */
import type { ModManifest } from './manifest.ts';

export const MODS_ENABLED_KEY = 'ostrel_plugins_enabled';
export const MOD_ENABLED_KEY_PREFIX = 'ostrel_plugin_';

/** Where the user's own plug-in store has its list, if they have entered one. */
export const MARKET_URL_KEY = 'ostrel_market_url';

type ReadValue = (key: string) => string | null;

export const areModsEnabled = (read: ReadValue) => read(MODS_ENABLED_KEY) !== '0';

/** Whether the plug-in itself is on, whatever the switch for all of them says. */
export function isModEnabledIn(read: ReadValue, { id, defaultEnabled }: Pick<ModManifest, 'id' | 'defaultEnabled'>) {
  const chosen = read(MOD_ENABLED_KEY_PREFIX + id);
  return chosen === null ? defaultEnabled === true : chosen === '1';
}
