/** On a phone, the operating system's key store holds the keys instead of the web secrets. */
import type { ImportMode } from '../../../common/protocol/backup.ts';
import { parseKeyMap, secretText } from '../../../common/secrets.ts';
import { API_SECRET_NAMES, type SecretName } from '../../../common/service-settings.ts';
import type { ByokSecretsPlugin } from '../../platform/phone/shell.ts';
import { Store } from '../../platform/store/index.ts';
import { state } from '../app-state.ts';
import { DEFAULT_SETTINGS } from './defaults.ts';
import {
  deleteWebSecrets,
  OLD_KEY_NAMES,
  pickSecrets,
  readWebSecretsObject,
  restoreObjectSecrets,
  secretHasValue,
  secretTexts,
  type SecretTexts,
} from './secrets.ts';

/** The keys of older versions, for which the settings have no field any more. */
const WITHOUT_FIELD: readonly SecretName[] = [...OLD_KEY_NAMES, 'visionApiKey'];

/** The names that every phone shell takes. An older one refuses the keys of services that have come since. */
const OF_ALL_SHELLS: readonly SecretName[] = [
  ...OLD_KEY_NAMES,
  'searchApiKey_tavily',
  'searchApiKey_custom',
  'chatProviderKeys',
];

export const isForAllShells = (name: SecretName) => OF_ALL_SHELLS.includes(name);

/**
 * The last known content of the key store. A save writes only what differs from it, and so doesn't
 * overwrite a key that could not be read, until the user enters a new one.
 */
let known: SecretTexts = secretTexts(DEFAULT_SETTINGS);

/** Providers whose key the user has deleted, perhaps before it could be read. */
export const deletedKeys = new Set<string>();

/** Keys that may be stored, but have not been read: the phone has failed to, or its key store hasn't come yet. */
let unread: readonly SecretName[] = API_SECRET_NAMES;

/** Where the browser notes how a backup is being imported, until its keys are in the key store. */
const IMPORT_MODE = 'ostrel_keys_import';

/** To be called with the mode before an import, and with null once no keys of it wait. */
export function noteKeysImport(mode: ImportMode | null) {
  try {
    if (mode) Store.rawStage.set(IMPORT_MODE, mode);
    else Store.rawStage.remove(IMPORT_MODE);
  } catch (error) {
    console.warn('[BYOK] 导入方式没能记下', error);
  }
}

/** Moves the keys of a backup to the key store, in place of others, if the app was ended before it could do so. */
async function finishKeysImport(phone: ByokSecretsPlugin) {
  const table = readWebSecretsObject();
  const mode = Object.keys(table).length > 0 && Store.rawStage.get(IMPORT_MODE);
  if (!mode) return;
  const left = await takeImportedSecrets(phone, table, mode as ImportMode);
  deleteWebSecrets(Object.keys(table).filter((name) => !(name in left)));
  noteKeysImport(null);
}

/**
 * Reads the keys into memory. `isComplete` tells whether all keys that the migrations need could be read, and `lost` which
 * the phone can no longer decrypt.
 */
export async function loadPhoneSecrets(phone: ByokSecretsPlugin) {
  const before = secretTexts(state.settings);
  await finishKeysImport(phone).catch((error) => console.warn('[BYOK] 备份 Key 写入 Keystore 失败', error));
  const { texts, lost, failed } = await readPhoneSecrets(phone);
  const table = secretTexts(readWebSecretsObject());
  const onlyInTable = pickSecrets(
    table,
    (name) => secretHasValue(name, table[name]) && !secretHasValue(name, texts[name]),
  );

  // Keys that the user has entered while this was reading are newer.
  const now = secretTexts(state.settings);
  const loaded = pickSecrets({ ...texts, ...onlyInTable }, (name) => now[name] === before[name]);
  Object.assign(state.settings, restoreObjectSecrets(loaded));

  unread = failed;
  known = {
    ...texts,
    ...pickSecrets(before, (name) => failed.includes(name)),
    // The next save erases lost keys without a field: each start would ask the user for them.
    ...pickSecrets(secretTexts(DEFAULT_SETTINGS), (name) => lost.includes(name) && !WITHOUT_FIELD.includes(name)),
  };
  await moveFromWebSecrets(phone, Object.keys(table) as SecretName[], onlyInTable);
  if (lost.length > 0) console.warn(`[BYOK] 以下密钥无法解密，需要重新填写：${lost.join('、')}`);
  // No migration needs a key that older shells don't know.
  return { isComplete: !unread.some(isForAllShells), lost };
}

async function readPhoneSecrets(phone: ByokSecretsPlugin) {
  const texts: SecretTexts = {};
  const lost: SecretName[] = [];
  const failed: SecretName[] = [];
  const read = async (name: SecretName) => {
    try {
      texts[name] = secretText((await phone.getSecret({ name })).value);
    } catch (error) {
      const isLost = (error as { code?: unknown }).code === 'SECRET_UNREADABLE';
      (isLost ? lost : failed).push(name);
      if (!isLost) console.warn(`[BYOK] 无法读取 ${name}，保留现有值`, error);
    }
  };
  await Promise.all(API_SECRET_NAMES.map(read));
  return { texts, lost, failed };
}

/**
 * Moves keys that an import or an older version left in the web secrets to the key store. A copy left behind
 * would restore a key that the user deletes later. Only keys that the phone refuses stay.
 */
async function moveFromWebSecrets(phone: ByokSecretsPlugin, names: SecretName[], onlyInTable: SecretTexts) {
  const missing = pickSecrets(onlyInTable, (name) => !unread.includes(name));
  const refusals = await writePhoneSecrets(phone, missing);
  const count = Object.keys(missing).length - refusals.length;
  if (count > 0) console.log(`[BYOK] 已把 Store 密钥表里的 Key 回填进 Keystore（${count} 项）`);
  if (refusals.length > 0)
    console.warn('[BYOK] 密钥回填 Keystore 失败（下次启动重试，Store 那份仍在）', refusals[0]?.error);

  const staying = [...unread, ...refusals.map(({ name }) => name)];
  deleteWebSecrets(names.filter((name) => !staying.includes(name)));
  // These keys count as known, even refused ones: otherwise the next save would try them again, and fail.
  Object.assign(known, onlyInTable);
}

/**
 * Reads the providers' keys again, if that failed before. Called before a save, which would otherwise
 * replace them all with the one that the user has entered since.
 */
export async function retryKeyMap(phone: ByokSecretsPlugin) {
  if (!unread.includes('chatProviderKeys')) return;
  const { value } = await phone.getSecret({ name: 'chatProviderKeys' });
  const stored = Object.entries(parseKeyMap(value)).filter(([id]) => !deletedKeys.has(id));
  state.settings.chatProviderKeys = { ...Object.fromEntries(stored), ...state.settings.chatProviderKeys };
  noteKnown('chatProviderKeys', secretText(value));
}

function noteKnown(name: SecretName, text: string) {
  known[name] = text;
  unread = unread.filter((other) => other !== name);
}

/** The last write. Each write waits for the one before it, so that a slow, older one can't overwrite a newer key. */
let lastWrite: Promise<unknown> = Promise.resolve();

/** Writes every key that it can, and resolves to the failures. `isLoss`: a key is concerned, and no mere empty entry. */
export async function writePhoneSecrets(phone: ByokSecretsPlugin, texts: SecretTexts) {
  const before = lastWrite;
  const refusals: { name: SecretName; error: unknown; isLoss: boolean }[] = [];
  const write = async (name: SecretName) => {
    const value = texts[name] ?? '';
    // A deleted key would come back at the next start.
    const isLoss = [value, known[name]].some((text) => secretHasValue(name, text));
    // The key is noted before the write ends, since the next save may start earlier.
    noteKnown(name, value);
    try {
      await before;
      await phone.setSecret({ name, value });
    } catch (error) {
      delete known[name];
      refusals.push({ name, error, isLoss });
    }
  };
  const changed = API_SECRET_NAMES.filter((name) => name in texts && texts[name] !== known[name]);
  lastWrite = Promise.all([before, ...changed.map(write)]);
  await lastWrite;
  return refusals;
}

/**
 * Puts the keys of a backup into the key store, and returns what of their table must stay: what the phone has refused. In a
 * merge, providers that the backup doesn't know keep theirs.
 */
export async function takeImportedSecrets(phone: ByokSecretsPlugin, table: Record<string, unknown>, mode: ImportMode) {
  const texts = secretTexts(table);
  if (mode === 'merge' && secretHasValue('chatProviderKeys', texts.chatProviderKeys)) {
    const own = parseKeyMap(secretText((await phone.getSecret({ name: 'chatProviderKeys' })).value));
    const theirs = Object.entries(parseKeyMap(texts.chatProviderKeys)).filter(([, key]) => key);
    texts.chatProviderKeys = JSON.stringify({ ...own, ...Object.fromEntries(theirs) });
  }
  const imported = pickSecrets(texts, (name) => secretHasValue(name, texts[name]));
  const refusals = await writePhoneSecrets(phone, imported);
  const refused = refusals.map(({ name }): string => name);
  console.log(`[BYOK] 备份里的 Key 已写入 Keystore（${Object.keys(imported).length - refused.length} 项）`);
  if (refused.length > 0) console.warn(`[BYOK] 备份 Key 写入 Keystore 失败（下次启动重试）：${refused.join('、')}`);
  return Object.fromEntries(Object.entries(table).filter(([name]) => !(name in texts) || refused.includes(name)));
}

export async function clearPhoneSecrets(phone: ByokSecretsPlugin) {
  await phone.clearSecrets();
  known = {};
}
