/** The user's keys. In memory they are members of the settings record; they are stored apart from it, each as text. */
import { isRecord, parseJson } from '../../base/json.ts';
import type { Settings } from './defaults.ts';

export const API_SECRET_NAMES = Object.freeze([
  'apiKey',
  'minimaxApiKey',
  'dashscopeApiKey',
  'asrApiKey',
  'mimoApiKey',
  'mimoTtsApiKey',
  'openaiTtsApiKey',
  'searchApiKey_tavily',
  'searchApiKey_custom',
  'chatProviderKeys',
  'visionApiKey',
] as const);

export type SecretName = (typeof API_SECRET_NAMES)[number];
export type SecretTexts = Partial<Record<SecretName, string>>;

export function secretText(value: unknown): string {
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '').trim();
}

/** The keys among the members of a record, empty ones included. */
export function secretTexts(record: object): SecretTexts {
  const found = Object.entries(record).filter(([name]) => isSecretName(name));
  return Object.fromEntries(found.map(([name, value]) => [name, secretText(value)]));
}

export function pickSecrets(texts: SecretTexts, wanted: (name: SecretName) => boolean): SecretTexts {
  return Object.fromEntries(Object.entries(texts).filter(([name]) => wanted(name as SecretName)));
}

/** Each key by itself. */
export const allKeys = ({ chatProviderKeys, ...settings }: Settings) => [
  ...Object.values(chatProviderKeys),
  ...Object.values(secretTexts(settings)),
];

/** The keys in the form in which the settings record holds them. */
export function restoreObjectSecrets({ chatProviderKeys, ...keys }: SecretTexts): Partial<Settings> {
  return chatProviderKeys === undefined ? keys : { ...keys, chatProviderKeys: parseKeyMap(chatProviderKeys) };
}

export function parseKeyMap(text = ''): Record<string, string> {
  const map = parseJson(text);
  return isRecord(map) ? Object.fromEntries(Object.entries(map).map(([id, key]) => [id, secretText(key)])) : {};
}

/** A key map in which every key is empty counts as none. */
export function secretHasValue(name: SecretName, text = ''): boolean {
  return name === 'chatProviderKeys' ? Object.values(parseKeyMap(text)).some(Boolean) : text !== '';
}

/** The settings record as it may be stored. */
export function withoutSecrets(record: object): object {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !isSecretName(name)));
}

function isSecretName(name: string): boolean {
  return (API_SECRET_NAMES as readonly string[]).includes(name);
}
