/**
 * Plug-ins: code of others that runs in this page. Pages reach plug-ins through `OstrelMods`, and plug-ins the page
 * through `HostApi`.
 */
import { pluginHost } from '../../chat/services.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { whenLoaded } from '../../platform/store/index.ts';
import { dispatch, hasListeners, markAppReady, on } from './bus.ts';
import { guardMod, guardModAsync, MOD_FAULT_LIMIT } from './faults.ts';
import { firstModsLoaded } from './host.ts';
import { loadAll } from './loading/load-all.ts';
import { forgetMod, setEnabled } from './loading/load.ts';
import { dependentsOf } from './loading/prerequisites.ts';
import { register } from './loading/scripts.ts';
import { modBase } from './paths.ts';
import { collectPromptHints } from './prompt-hints.ts';
import { describeMod, findByKey, registry, type ModEntry } from './registry.ts';
import { findService } from './services.ts';
import { defineMessageActions } from './slots/message-actions.ts';
import { defineFrameSlots, defineSettingsTabs } from './slots/places.ts';
import {
  closeModSettings,
  defineSettingsWindow,
  hasModSettings,
  openModSettings,
  registerSettingsOpener,
  settingsOpenerIds,
  unregisterSettingsOpener,
} from './slots/settings-window.ts';
import { defineSlot, renderItemSlot, slotNames } from './slots/slots.ts';
import { migrateLegacyModStorage } from './storage.ts';
import { isOnHere, isSwitchKey, modsGloballyEnabled, setModsGloballyEnabled } from './switches.ts';

/** One plug-in as screens and other plug-ins see it. */
function listItem(entry: ModEntry) {
  // While a new package waits in `entry.update`, `entry.manifest` is still that of the running
  // one, so the row shows the version that runs and not the one that is installed.
  const { manifest, regName, state, error, missingDeps, faultCount } = entry;
  const { id, dir, name, version, description, hidden, after } = manifest;
  // `enabled` tells of the switch and `state` of the plug-in itself, and they may differ: one that
  // another device has switched off is 'ready' here with `enabled` false.
  return {
    id,
    dir,
    regName: regName ?? id,
    name,
    version,
    description,
    state,
    error,
    enabled: isOnHere(entry),
    hidden,
    after: [...after],
    missingDeps: missingDeps ?? [],
    autoDisabled: state === 'error',
    faultCount: faultCount ?? 0,
  };
}

export type ModListItem = ReturnType<typeof listItem>;

export const OstrelMods = {
  migrateLegacyStorage: migrateLegacyModStorage,
  service: findService,
  register,
  find(key: string) {
    const entry = findByKey(String(key ?? ''));
    return entry && describeMod(entry);
  },
  /**
   * The address of a plug-in's file. The path is taken as it is; plug-ins get a checked one from `assetUrl` of their
   * host API.
   */
  assetUrl: (key: string, path?: string): string =>
    modBase(findByKey(key)?.manifest.dir ?? String(key)) + String(path ?? '').replace(/^\/+/, ''),
  loadAll,
  // The rows are built anew at each call, so one that a caller keeps doesn't follow later changes.
  list: (): ModListItem[] => [...registry.values()].map(listItem),
  setEnabled: (id: string, on: boolean) => setEnabled(id, on),
  dependentsOf,
  reload: loadAll,
  forget: forgetMod,
  // Tells of the switch, not whether the plug-in runs. An id that isn't registered counts as off.
  isEnabled(id: string): boolean {
    const entry = registry.get(id);
    return entry !== undefined && isOnHere(entry);
  },
  isGloballyEnabled: modsGloballyEnabled,
  setGloballyEnabled: setModsGloballyEnabled,
  defineSlot,
  renderItemSlot,
  collectPromptHints,
  emit: dispatch,
  registerSettingsOpener,
  unregisterSettingsOpener,
  closeModSettings,
  openModSettings,
  hasModSettings,
  settingsOpeners: settingsOpenerIds,
  markAppReady,
  on,
  hasListeners,
  slotNames,
  // Does nothing for an unknown id, or for a plug-in that has no run.
  _disposeContributions: (id: string) => registry.get(id)?.run?.dispose(),
  _registry: registry,
  guard: guardMod,
  guardAsync: guardModAsync,
  // The errors counted since the plug-in's last start, and 0 for an unknown id. At `faultLimit` it
  // is switched off.
  faultCount: (id: string): number => registry.get(id)?.faultCount ?? 0,
  faultLimit: MOD_FAULT_LIMIT,
};

/**
 * Everything here is set up before the first plug-in's code runs, although the load is begun in
 * between: `loadFirst` stops at its first `await` until this function has returned.
 */
export function startMods() {
  pluginHost.provide({ service: findService, hasListeners, emit: dispatch, promptHints: collectPromptHints });
  // The tabs in the order in which the authors of plug-ins read their names.
  defineSettingsTabs();
  defineSettingsWindow();
  defineFrameSlots();
  defineMessageActions();
  void loadFirst();
  // A pass reads the switches anew. A plug-in switched on elsewhere starts here, while one
  // switched off elsewhere runs on in this page.
  whenChangedElsewhere(isSwitchKey, () => void loadAll());
}

async function loadFirst() {
  try {
    // `loadAll` waits for the store by itself. This wait is for the migration, which comes first
    // because plug-ins read their storage as soon as they start.
    await whenLoaded;
    migrateLegacyModStorage();
    await loadAll();
  } catch (error) {
    console.error('[Plugin] 加载流程异常', error);
  }
  // Outside the `try`, so that those who wait for the first load hear of its end also when it has
  // failed.
  firstModsLoaded.call();
}
