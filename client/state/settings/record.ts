import { isRecord } from '../../base/json.ts';
import { state } from '../app-state.ts';
import { changes } from '../changes.ts';
import { readStored, writeStored } from '../stored.ts';
import { migrateEmbeddedLegacySecrets } from './migrate-embedded.ts';
import { normalizeSettings } from './normalize.ts';
import { restoreObjectSecrets, secretTexts, withoutSecrets } from './secret-names.ts';
import { readWebSecretsObject, writeWebSecrets } from './web-secrets.ts';

export const SETTINGS_KEY = 'ostrel_open_settings';

/** Reads the stored record; without one, the record in memory stays. */
export function loadSettings() {
  const stored = readStored(SETTINGS_KEY, isRecord, { absent: null, unreadable: null });
  if (stored) writeWebSecrets(migrateEmbeddedLegacySecrets(stored, secretTexts(readWebSecretsObject())));
  // The keys in memory stay until the secret store is read again: a save in between must not empty them.
  const keys = restoreObjectSecrets(secretTexts(state.settings));
  state.settings = normalizeSettings({ ...withoutSecrets(stored ?? state.settings), ...keys });
  changes.settings.call();
}

/** The one writer of the stored record. */
export function persistSettings() {
  state.settings.defaultChatProviderId = state.settings.defaultChatModel.providerId;
  writeStored(SETTINGS_KEY, withoutSecrets(state.settings));
  changes.settings.call();
}
