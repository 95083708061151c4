/** Keeps the user's keys from an address that only a backup names. */
import { isRecord, parseJson } from '../../common/json.ts';
import { SECRETS_KEY, SETTINGS_KEY } from '../../common/protocol.ts';
import type { Values } from '../store/values.ts';

const PROVIDERS = ['chatProviders', 'ttsProviders', 'asrProviders', 'embeddingProviders', 'rerankProviders'];

/** The addresses that aren't a provider's, and the keys that go there. */
const OTHERS = {
  baseUrl: 'apiKey',
  visionBaseUrl: 'visionApiKey',
  searchCustomEndpoint: 'searchApiKey_custom',
  mimoBaseUrl: 'mimoApiKey',
  mimoTtsBaseUrl: 'mimoTtsApiKey',
  openaiTtsBaseUrl: 'openaiTtsApiKey',
  dashscopeAsrBaseUrl: 'asrApiKey',
};

type Texts = Pick<Values, 'texts'>;
const read = (values: Texts, key: string): Record<string, any> => parseJson(values.texts([key])[key] ?? '') ?? {};
const settingsOf = (values: Texts) => read(values, SETTINGS_KEY);

/** By the names of keys and the ids of providers. */
function keysOf(values: Texts): Record<string, unknown> {
  const secrets = read(values, SECRETS_KEY);
  return { ...parseJson(String(secrets.chatProviderKeys ?? '')), ...secrets };
}

/** To be called before a merge. Afterwards, what it returns puts back the addresses of services whose keys the backup lacks. */
export function holdAddresses(ours: Values, backup: Texts) {
  const [before, known, theirs] = [settingsOf(ours), keysOf(ours), keysOf(backup)];
  const isOnlyOurs = (key: string) => Boolean(known[key]) && !theirs[key];

  return () => {
    const settings = settingsOf(ours);
    for (const [address, key] of Object.entries(OTHERS)) if (isOnlyOurs(key)) settings[address] = before[address];
    for (const list of PROVIDERS) {
      const own = (id: unknown) => (Array.isArray(before[list]) ? before[list] : []).find((each) => each?.id === id);
      if (Array.isArray(settings[list]))
        settings[list] = settings[list].map((provider) =>
          isRecord(provider) && isOnlyOurs(String(provider.id))
            ? { ...provider, baseUrl: own(provider.id)?.baseUrl ?? '' }
            : provider,
        );
    }
    if (Object.keys(settings).length > 0) ours.write({ data: { [SETTINGS_KEY]: JSON.stringify(settings) } });
  };
}
