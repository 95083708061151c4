/** Keeps the user's keys from an address that only a backup names. */
import { asText, isRecord, parseJson, recordIn } from '../../common/json.ts';
import { SECRETS_KEY, SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import type { Values } from '../store/values.ts';
import type { Secrets } from './format.ts';

const PROVIDERS = ['chatProviders', 'ttsProviders', 'asrProviders', 'embeddingProviders', 'rerankProviders'];

/**
 * The addresses of services that aren't providers, and the keys that may go there: settings in an old form share some.
 */
const OTHERS = {
  baseUrl: ['apiKey'],
  visionBaseUrl: ['visionApiKey'],
  searchCustomEndpoint: ['searchApiKey_custom'],
  mimoBaseUrl: ['mimoApiKey', 'mimoTtsApiKey'],
  mimoTtsBaseUrl: ['mimoTtsApiKey', 'mimoApiKey'],
  openaiTtsBaseUrl: ['openaiTtsApiKey'],
  dashscopeAsrBaseUrl: ['asrApiKey', 'dashscopeApiKey'],
};

/** A provider's id as the page reads it. */
const idOf = (provider: Record<string, unknown>) => asText(provider.id).trim();

type Texts = Pick<Values, 'texts'>;
const read = (values: Texts, key: string): Record<string, any> => parseJson(values.texts([key])[key] ?? '') ?? {};
const settingsOf = (values: Texts) => read(values, SETTINGS_KEY);

/** The keys by their names, and those of providers by the providers' ids. A blank key replaces none. */
function keysOf(values: Texts, fromPhone: Secrets = {}) {
  const stored = read(values, SECRETS_KEY);
  const filled = (keys: Record<string, unknown> | null) =>
    Object.fromEntries(Object.entries(keys ?? {}).filter(([, key]) => isRecord(key) || asText(key).trim()));
  return {
    named: { ...fromPhone, ...filled(stored) },
    ofProviders: { ...recordIn(fromPhone.chatProviderKeys), ...filled(recordIn(stored.chatProviderKeys)) },
  };
}

/**
 * Notes this computer's addresses; to be called before an import. What it returns is called afterwards, and puts back
 * the addresses of services whose keys aren't the backup's.
 */
export function holdAddresses(ours: Values, backup: Texts, fromPhone: Secrets) {
  const [before, theirs] = [settingsOf(ours), keysOf(backup)];

  return () => {
    const [settings, keys] = [settingsOf(ours), keysOf(ours, fromPhone)];
    const isOurs = (kind: keyof typeof keys, name: string) =>
      Boolean(keys[kind][name]) && keys[kind][name] !== theirs[kind][name];

    for (const [address, names] of Object.entries(OTHERS))
      if (names.some((name) => isOurs('named', name))) settings[address] = before[address];
    for (const list of PROVIDERS) {
      const known: unknown[] = Array.isArray(before[list]) ? before[list] : [];
      const own = new Map(known.filter(isRecord).map((provider) => [idOf(provider), provider.baseUrl]));
      if (Array.isArray(settings[list]))
        settings[list] = settings[list].map((provider) =>
          isRecord(provider) && isOurs('ofProviders', idOf(provider))
            ? { ...provider, baseUrl: own.get(idOf(provider)) ?? '' }
            : provider,
        );
    }
    if (Object.keys(settings).length > 0) ours.write({ data: { [SETTINGS_KEY]: JSON.stringify(settings) } });
  };
}
