/** The phone's own key store, which takes the place of the secret table there. */
import { port } from '../../base/port.ts';
import type { ByokSecretsPlugin } from '../../platform/runtime.ts';
import { state } from '../app-state.ts';
import { DEFAULT_SETTINGS } from './defaults.ts';
import {
  API_SECRET_NAMES,
  parseKeyMap,
  pickSecrets,
  restoreObjectSecrets,
  secretHasValue,
  secretText,
  secretTexts,
  type SecretName,
  type SecretTexts,
} from './secret-names.ts';
import { dropWebSecrets, readWebSecretsObject } from './web-secrets.ts';

/** The phone can no longer decrypt these keys: the user has to enter them again. */
export const secretsLost = port<[names: readonly SecretName[]]>('[BYOK] 丢失的密钥没能提示用户');

/** The keys that a screen asks for. The others are left from older versions. */
const ENTERED_BY_USER: readonly SecretName[] = ['searchApiKey_tavily', 'searchApiKey_custom', 'chatProviderKeys'];

/**
 * What the key store holds, as far as the page knows. A save writes only what differs, so a value
 * that could not be read is safe from it until the user has entered another.
 */
let held: SecretTexts = {};

/** Names whose value is there but could not be read. */
let unread: SecretName[] = [];

/** Brings the keys into memory. Completes with true when every key that migrations copy could be read. */
export async function loadPhoneSecrets(phone: ByokSecretsPlugin): Promise<boolean> {
  const before = secretTexts(state.settings);
  const { texts, lost, failed } = await readPhoneSecrets(phone);
  const table = secretTexts(readWebSecretsObject());
  const onlyInTable = pickSecrets(
    table,
    (name) => secretHasValue(name, table[name]) && !secretHasValue(name, texts[name]),
  );

  // What the user has entered meanwhile is newer.
  const now = secretTexts(state.settings);
  const loaded = pickSecrets({ ...texts, ...onlyInTable }, (name) => now[name] === before[name]);
  Object.assign(state.settings, restoreObjectSecrets(loaded));

  unread = failed;
  held = {
    ...texts,
    ...pickSecrets(before, (name) => failed.includes(name)),
    // The other lost keys are emptied by the next save: no screen has them, and every start would ask for them.
    ...pickSecrets(secretTexts(DEFAULT_SETTINGS), (name) => lost.includes(name) && ENTERED_BY_USER.includes(name)),
  };
  await moveFromTable(phone, Object.keys(table) as SecretName[], onlyInTable);
  if (lost.length > 0) {
    console.warn(`[BYOK] 以下密钥无法解密，需要重新填写：${lost.join('、')}`);
    secretsLost.call(lost);
  }
  // Shells of older versions refuse the youngest name, which no migration needs.
  return unread.every((name) => name === 'visionApiKey');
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
 * Takes over what an import or an older record has left in the secret table, and empties the table:
 * a second copy would bring back a key that the user clears later. What the phone refuses stays there.
 */
async function moveFromTable(phone: ByokSecretsPlugin, names: SecretName[], onlyInTable: SecretTexts) {
  const missing = pickSecrets(onlyInTable, (name) => !unread.includes(name));
  const refusals = await writePhoneSecrets(phone, missing);
  const count = Object.keys(missing).length - refusals.length;
  if (count > 0) console.log(`[BYOK] 已把 Store 密钥表里的 Key 回填进 Keystore（${count} 项）`);
  if (refusals.length > 0)
    console.warn('[BYOK] 密钥回填 Keystore 失败（下次启动重试，Store 那份仍在）', refusals[0]?.error);

  const staying = [...unread, ...refusals.map(({ name }) => name)];
  dropWebSecrets(names.filter((name) => !staying.includes(name)));
  // Also what stayed in the table: the next save would fail over it again.
  Object.assign(held, onlyInTable);
}

/**
 * A second try before a save: a key that was entered for one provider, while the key map could
 * not be read, joins those of the others instead of replacing them.
 */
export async function retryKeyMap(phone: ByokSecretsPlugin) {
  if (!unread.includes('chatProviderKeys')) return;
  const { value } = await phone.getSecret({ name: 'chatProviderKeys' });
  state.settings.chatProviderKeys = { ...parseKeyMap(value), ...state.settings.chatProviderKeys };
  noteHeld('chatProviderKeys', secretText(value));
}

function noteHeld(name: SecretName, text: string) {
  held[name] = text;
  unread = unread.filter((other) => other !== name);
}

/** The latest write. The phone may take its time with one key, and an older value must not end last. */
let lastWrite: Promise<unknown> = Promise.resolve();

/** One refused name doesn't cost the others. Completes with the refusals. */
export async function writePhoneSecrets(phone: ByokSecretsPlugin, texts: SecretTexts) {
  const before = lastWrite;
  const refusals: { name: SecretName; error: unknown }[] = [];
  const write = async (name: SecretName) => {
    const value = texts[name] ?? '';
    // Noted before the write has ended, since the next save may come first.
    noteHeld(name, value);
    try {
      await before;
      await phone.setSecret({ name, value });
    } catch (error) {
      delete held[name];
      refusals.push({ name, error });
    }
  };
  const changed = API_SECRET_NAMES.filter((name) => name in texts && texts[name] !== held[name]);
  lastWrite = Promise.all([before, ...changed.map(write)]);
  await lastWrite;
  return refusals;
}

export async function clearPhoneSecrets(phone: ByokSecretsPlugin) {
  await phone.clearSecrets();
  held = {};
}
