/** Where the user's keys come from and go to: the phone's key store where there is one, else the secret table. */
import { keysInUse } from '../../platform/log-forwarding/redaction.ts';
import { getNativeSecretsPlugin } from '../../platform/runtime.ts';
import { Store } from '../../platform/store/index.ts';
import { state } from '../app-state.ts';
import { changes } from '../changes.ts';
import { DEFAULT_SETTINGS, type Settings } from './defaults.ts';
import { migrateLegacyChatProviderSettings } from './migrate-chat.ts';
import {
  migrateLegacySharedAsrKey,
  migrateLegacySharedMimoCredentials,
  migrateLegacyTtsAsrProviders,
} from './migrate-speech.ts';
import { clearPhoneSecrets, loadPhoneSecrets, retryKeyMap, writePhoneSecrets } from './phone-secrets.ts';
import { persistSettings } from './record.ts';
import { allKeys, restoreObjectSecrets, secretTexts } from './secret-names.ts';
import { readWebSecretsObject, WEB_SECRETS_KEY, writeWebSecrets } from './web-secrets.ts';

keysInUse.provide(() => allKeys(state.settings));

/** In this order: the speech providers are made from the keys that the first two have copied. */
const MIGRATIONS = [
  migrateLegacySharedMimoCredentials,
  migrateLegacySharedAsrKey,
  migrateLegacyChatProviderSettings,
  migrateLegacyTtsAsrProviders,
];

/** The latest load. On the phone it takes a while, and a save must not overtake it with empty keys. */
let nativeSecretsBackfill: Promise<unknown> = Promise.resolve();

/** Brings the keys into the settings record and runs the migrations that need them. */
export function loadApiSecrets(): Promise<void> {
  const load = doLoadApiSecrets();
  nativeSecretsBackfill = load.catch(() => {});
  return load;
}

async function doLoadApiSecrets() {
  const phone = getNativeSecretsPlugin();
  if (!phone) readWebApiSecretsIntoState();
  // Each migration copies a key once, so it waits for a start at which the key can be read.
  const isComplete = !phone || (await loadPhoneSecrets(phone));
  if (isComplete) state.settings = MIGRATIONS.reduce((settings, migrate) => migrate(settings), state.settings);
  try {
    await saveApiSecrets(state.settings, { inline: true });
  } catch (error) {
    // The stored record stays as it was, so that the next start migrates again.
    console.warn('[BYOK] 语音提供商迁移写入密钥库失败', error);
    changes.settings.call();
    return;
  }
  persistSettings();
}

/** After another device has changed the settings or the keys. */
export function reloadApiSecretsFromStore() {
  // A record of an older version gets here when the server was away while this page started.
  const isOld = !state.settings.ttsProviderMigrated;
  if (isOld || getNativeSecretsPlugin()) return void loadApiSecrets();
  // Without migrations: they would write the record back over what is just being changed elsewhere.
  readWebApiSecretsIntoState();
  changes.settings.call();
}

function readWebApiSecretsIntoState() {
  const texts = { ...secretTexts(DEFAULT_SETTINGS), ...secretTexts(readWebSecretsObject()) };
  Object.assign(state.settings, restoreObjectSecrets(texts));
}

/**
 * Saves the keys that the record has as members; the others stay as they are. Fails when the phone
 * refuses one. `inline` is for a save that a load itself makes, or that can't wait for one.
 */
export async function saveApiSecrets(
  secrets: Partial<Settings>,
  { inline = false }: { inline?: boolean } = {},
): Promise<void> {
  const phone = getNativeSecretsPlugin();
  // The load that is waited for may replace the live record with a newer one.
  const isLive = secrets === state.settings;
  if (phone && !inline) {
    await nativeSecretsBackfill;
    await retryKeyMap(phone).catch(() => {});
  }
  const texts = secretTexts(isLive ? state.settings : secrets);
  // Into memory first: a key typed during the write must not be put back.
  Object.assign(state.settings, restoreObjectSecrets(texts));
  if (!phone) return writeWebSecrets(texts);
  const [refusal] = await writePhoneSecrets(phone, texts);
  if (refusal) throw refusal.error;
}

export async function clearStoredApiSecrets() {
  const phone = getNativeSecretsPlugin();
  if (phone) await clearPhoneSecrets(phone);
  Store.removeItem(WEB_SECRETS_KEY);
  Object.assign(state.settings, restoreObjectSecrets(secretTexts(DEFAULT_SETTINGS)));
}

/** The key of a provider of any kind, empty when it has none. */
export function getProviderSecret(id: string): string {
  const keys = state.settings.chatProviderKeys;
  return Object.hasOwn(keys, id) ? keys[id]! : '';
}

/** In memory only; an empty key removes the entry. `saveApiSecrets` makes it last. */
export function setProviderSecret(id: string, key: string) {
  const keys = state.settings.chatProviderKeys;
  if (key.trim()) keys[id] = key.trim();
  else delete keys[id];
}
