import type { StoredSettings } from './normalize.ts';
import { parseKeyMap, pickSecrets, secretHasValue, secretText, secretTexts, type SecretTexts } from './secret-names.ts';

/** The keys that a record of an older version still carries and the secret table lacks. What the table has is newer. */
export function migrateEmbeddedLegacySecrets(stored: StoredSettings, table: SecretTexts): SecretTexts {
  const embedded = secretTexts(stored);
  embedded.searchApiKey_tavily ||= secretText(stored.tavilyApiKey);
  const moved = pickSecrets(embedded, (name) => secretHasValue(name, embedded[name]) && !table[name]);

  const known = parseKeyMap(table.chatProviderKeys);
  const added = Object.entries(parseKeyMap(embedded.chatProviderKeys)).filter(([id, key]) => key && !known[id]);
  if (added.length > 0) moved.chatProviderKeys = JSON.stringify({ ...known, ...Object.fromEntries(added) });
  return moved;
}
