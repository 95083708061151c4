/** The settings record and the user's API keys: loading, migrating and saving them. */
import { SECRETS_KEY, SETTINGS_KEY } from '../../../common/protocol/store-keys.ts';
import type { OldKeyName, SecretName } from '../../../common/service-settings.ts';
import { isRecord } from '../../base/json.ts';
import { port } from '../../base/port.ts';
import { repeat } from '../../base/repeat.ts';
import { wholePage } from '../../base/start.ts';
import { getNativeSecretsPlugin, MAY_HAVE_KEY_STORE } from '../../platform/edition.ts';
import { keysInUse } from '../../platform/log-forwarding/text.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { parts, Store } from '../../platform/store/index.ts';
import { state } from '../app-state.ts';
import { changes } from '../changes.ts';
import { readStored } from '../stored.ts';
import { DEFAULT_SETTINGS, type Settings } from './defaults.ts';
import { migrateEmbeddedLegacySecrets, migrateSettings } from './migrations.ts';
import { normalizeSettings } from './normalize.ts';
import {
  clearPhoneSecrets,
  deletedKeys,
  isForAllShells,
  loadPhoneSecrets,
  retryKeyMap,
  writePhoneSecrets,
} from './phone-secrets.ts';
import {
  allKeys,
  OLD_KEY_NAMES,
  oldKeyName,
  pickSecrets,
  readWebSecretsObject,
  restoreObjectSecrets,
  secretTexts,
  withoutSecrets,
  writeWebSecrets,
} from './secrets.ts';

export { API_SECRET_NAMES } from '../../../common/service-settings.ts';

/** The phone can no longer decrypt these keys: the user has to enter them again. */
export const secretsLost = port<[names: readonly SecretName[]]>('[BYOK] 丢失的密钥没能提示用户');

/** The phone has refused to keep what the user has changed in their keys: that holds only until the app ends. */
export const secretsRefused = port<[]>('[BYOK] 没存下的密钥没能提示用户');

whenChangedElsewhere([SETTINGS_KEY], loadSettings);
whenChangedElsewhere([SETTINGS_KEY, SECRETS_KEY], reloadApiSecretsFromStore);
keysInUse.provide(() => allKeys(state.settings));

/** Reads the stored record; without one, the record in memory stays. */
export function loadSettings() {
  const stored = readStored(SETTINGS_KEY, isRecord, { absent: null, unreadable: null });
  if (stored) writeWebSecrets(migrateEmbeddedLegacySecrets(stored, secretTexts(readWebSecretsObject())));
  // The keys in memory stay until the stored ones are read again: a save in between must not erase them.
  const keys = restoreObjectSecrets(secretTexts(state.settings));
  state.settings = normalizeSettings({ ...withoutSecrets(stored ?? state.settings), ...keys });
  changes.settings.call();
}

/** The only function that writes the stored record. */
export function persistSettings() {
  state.settings.defaultChatProviderId = state.settings.defaultChatModel.providerId;
  // The record is stored in parts: a cloned voice's sample has some megabytes, and mostly stays the same.
  parts.write(SETTINGS_KEY, withoutSecrets(state.settings));
  changes.settings.call();
}

/** The latest load of the keys. It is slow on a phone, and a save that overtook it would store empty keys. */
let nativeSecretsBackfill: Promise<unknown> = Promise.resolve();

/** Reads the keys into the settings record and runs the migrations that need them. */
export function loadApiSecrets(): Promise<void> {
  const load = doLoadApiSecrets();
  nativeSecretsBackfill = load.catch(() => {});
  return load;
}

/** How long the page looks for a key store that wasn't there at its start. */
const LATE_MS = 5000;

async function loadLateSecrets() {
  if (await repeat(() => getNativeSecretsPlugin() !== null, 100, LATE_MS)) await loadApiSecrets();
}

async function doLoadApiSecrets() {
  const phone = getNativeSecretsPlugin();
  if (!phone && MAY_HAVE_KEY_STORE) void loadLateSecrets();
  if (!phone) readWebApiSecretsIntoState();
  // Migrations copy keys, and run only once: they wait for a start at which all keys can be read.
  const { isComplete, lost } = phone ? await loadPhoneSecrets(phone) : { isComplete: true, lost: [] };
  if (isComplete) state.settings = migrateSettings(state.settings);
  // The settings, to which the notice leads, start later than the keys are read.
  if (lost.length > 0) void wholePage().then(() => secretsLost.call(lost));
  try {
    await saveApiSecrets(state.settings, { inline: true });
  } catch (error) {
    // The migrated record isn't stored either, so the next start migrates again.
    console.warn('[BYOK] 语音提供商迁移写入密钥库失败', error);
    changes.settings.call();
    return;
  }
  persistSettings();
}

/** Reads the keys again after another device has changed the settings or the keys. */
function reloadApiSecretsFromStore() {
  // The server was away when this page started, and has now delivered a record of an older version.
  const isOld = !state.settings.ttsProviderMigrated;
  if (isOld || getNativeSecretsPlugin()) return void loadApiSecrets();
  // No migrations here: their save would overwrite what the user is changing on the other device.
  readWebApiSecretsIntoState();
  changes.settings.call();
}

function readWebApiSecretsIntoState() {
  const texts = { ...secretTexts(DEFAULT_SETTINGS), ...secretTexts(readWebSecretsObject()) };
  Object.assign(state.settings, restoreObjectSecrets(texts));
}

/** Whether the user knows that the phone refuses what they have changed. Each save tries that again. */
let isRefusalTold = false;

/**
 * Saves the keys that `secrets` has as members; the others stay as they are. Throws when the phone refuses one.
 * `inline` saves at once instead of waiting for the latest load, for the load's own save.
 */
export async function saveApiSecrets(
  secrets: Partial<Settings>,
  { inline = false }: { inline?: boolean } = {},
): Promise<void> {
  const phone = getNativeSecretsPlugin();
  // While this waits, the load may replace `state.settings`.
  const isLive = secrets === state.settings;
  if (phone && !inline) {
    await nativeSecretsBackfill;
    await retryKeyMap(phone).catch(() => {});
  }
  const texts = secretTexts(isLive ? state.settings : secrets);
  // Updated before the write: afterwards, this would undo what the user has typed meanwhile.
  Object.assign(state.settings, restoreObjectSecrets(texts));
  if (!phone) return writeWebSecrets(texts);
  const refusals = await writePhoneSecrets(phone, texts);
  // Keys that the phone refuses lie in the web secrets, from where a deleted one would come back. One whose name its
  // shell is too old to know goes there, too.
  const table = readWebSecretsObject();
  const unknown = refusals.map(({ name }) => name).filter((name) => !isForAllShells(name));
  writeWebSecrets(pickSecrets(texts, (name) => name in table || unknown.includes(name)));
  const lost = refusals.filter(({ name }) => !(name in table) && !unknown.includes(name));
  // What only a migration has changed, the next start does again.
  const isLoss = !inline && lost.some((refusal) => refusal.isLoss);
  if (isLoss && !isRefusalTold) secretsRefused.call();
  isRefusalTold = lost.length > 0 && (isRefusalTold || isLoss);
  if (lost[0]) throw lost[0].error;
}

/** Erases all keys, here and where they are kept. */
export async function clearStoredApiSecrets() {
  const phone = getNativeSecretsPlugin();
  if (phone) await clearPhoneSecrets(phone);
  Store.removeItem(SECRETS_KEY);
  Object.assign(state.settings, restoreObjectSecrets(secretTexts(DEFAULT_SETTINGS)));
}

/** The key of a provider of any kind, or an empty string. */
export function getProviderSecret(id: string): string {
  const keys = state.settings.chatProviderKeys;
  return Object.hasOwn(keys, id) ? keys[id]! : '';
}

/**
 * Changes the key in memory; `saveApiSecrets` stores it. An empty key removes the entry. What older versions have left of
 * the previous key goes, too.
 */
export function setProviderSecret(id: string, key: string) {
  const keys = state.settings.chatProviderKeys;
  const previous = getProviderSecret(id);
  const next = key.trim();
  if (next) keys[id] = next;
  else delete keys[id];
  if (!next) deletedKeys.add(id);
  if (!next || next !== previous) emptyOldCopies(previous);
}

/**
 * Erases the copies of a former key that older versions have left. Migration leaves copies of keys in their old places,
 * since older versions may read them. The key of speech input that wasn't in use isn't such a copy: it has never become
 * a provider's.
 */
function emptyOldCopies(previous: string) {
  const { settings } = state;
  const inputInUse = oldKeyName(`prov_asr_${settings.asrProvider}`);
  const isCopy = (name: OldKeyName) => name === inputInUse || !['asrApiKey', 'mimoApiKey'].includes(name);
  const keys = Object.values(settings.chatProviderKeys);
  const isLeftBehind = (name: OldKeyName) =>
    settings.ttsProviderMigrated && isCopy(name) && !keys.includes(settings[name]);
  for (const name of OLD_KEY_NAMES) if (settings[name] === previous || isLeftBehind(name)) settings[name] = '';
}
