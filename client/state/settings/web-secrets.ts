/** The secret table: everywhere but in the phone shell the keys lie here, beside the person's other data. */
import { isRecord } from '../../base/json.ts';
import { readStored, writeStored } from '../stored.ts';
import type { SecretTexts } from './secret-names.ts';

export const WEB_SECRETS_KEY = 'didevurude_open_api_secrets';

/** Members under unknown names may be a newer version's; every write keeps them. */
export function readWebSecretsObject(): Record<string, unknown> {
  return readStored(WEB_SECRETS_KEY, isRecord, { absent: {}, unreadable: {} });
}

export function writeWebSecrets(texts: SecretTexts) {
  if (Object.keys(texts).length > 0) writeStored(WEB_SECRETS_KEY, { ...readWebSecretsObject(), ...texts });
}

export function dropWebSecrets(names: readonly string[]) {
  if (names.length === 0) return;
  const others = Object.entries(readWebSecretsObject()).filter(([name]) => !names.includes(name));
  writeStored(WEB_SECRETS_KEY, Object.fromEntries(others));
}
