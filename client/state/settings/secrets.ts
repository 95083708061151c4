/**
 * The user's API keys, called secrets. In memory they are members of the settings record. They are stored apart
 * from it, each as text: in the web secrets below, or in the phone's key store (`phone-secrets.ts`).
 */
import { keysOf } from '../../../common/mcp.ts';
import { SECRETS_KEY } from '../../../common/protocol/store-keys.ts';
import { parseKeyMap, secretText } from '../../../common/secrets.ts';
import { API_SECRET_NAMES, OLD_KEYS, type OldKeyName, type SecretName } from '../../../common/service-settings.ts';
import { isRecord } from '../../base/json.ts';
import { readStored, writeStored } from '../stored.ts';
import type { Settings } from './defaults.ts';

export type SecretTexts = Partial<Record<SecretName, string>>;

export const OLD_KEY_NAMES = Object.keys(OLD_KEYS) as OldKeyName[];

/** Where older versions kept the key of this provider. Except for speech, they had a single one. */
export const oldKeyName = (providerId: string): OldKeyName =>
  OLD_KEY_NAMES.find((name) => OLD_KEYS[name].provider === providerId) ?? 'apiKey';

/** The members of a record that are keys, as texts. Empty ones are included. */
export function secretTexts(record: object): SecretTexts {
  const found = Object.entries(record).filter(([name]) => isSecretName(name));
  return Object.fromEntries(found.map(([name, value]) => [name, secretText(value)]));
}

export function pickSecrets(texts: SecretTexts, wanted: (name: SecretName) => boolean): SecretTexts {
  return Object.fromEntries(Object.entries(texts).filter(([name]) => wanted(name as SecretName)));
}

/** Every single key, for the log to redact. */
export const allKeys = ({ chatProviderKeys, ...settings }: Settings) => [
  ...Object.values(chatProviderKeys),
  ...Object.values(secretTexts(settings)),
  ...settings.mcpServers.flatMap(keysOf),
];

/** The reverse of `secretTexts`: keys as members of the settings record. */
export function restoreObjectSecrets({ chatProviderKeys, ...keys }: SecretTexts): Partial<Settings> {
  return chatProviderKeys === undefined ? keys : { ...keys, chatProviderKeys: parseKeyMap(chatProviderKeys) };
}

/** Whether a text contains a key. An empty text doesn't, nor does a key map that has only empty ones. */
export function secretHasValue(name: SecretName, text = ''): boolean {
  return name === 'chatProviderKeys' ? Object.values(parseKeyMap(text)).some(Boolean) : text !== '';
}

/** A settings record without its keys, which are never stored with it. */
export function withoutSecrets(record: object): object {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !isSecretName(name)));
}

function isSecretName(name: string): boolean {
  return (API_SECRET_NAMES as readonly string[]).includes(name);
}

/** The stored keys. Some may have unknown names, from a newer version. Every write keeps them. */
export function readWebSecretsObject(): Record<string, unknown> {
  return readStored(SECRETS_KEY, isRecord, { absent: {}, unreadable: {} });
}

export function writeWebSecrets(texts: SecretTexts) {
  if (Object.keys(texts).length > 0) writeStored(SECRETS_KEY, { ...readWebSecretsObject(), ...texts });
}

export function deleteWebSecrets(names: readonly string[]) {
  if (names.length === 0) return;
  const others = Object.entries(readWebSecretsObject()).filter(([name]) => !names.includes(name));
  writeStored(SECRETS_KEY, Object.fromEntries(others));
}
