/** The services that a page asks by itself, as values name them. */
import { ADDRESSES } from '../../common/services.ts';
import { asText, isRecord, parseJson } from '../../common/json.ts';
import { mcpServersOf } from '../../common/mcp.ts';
import { SECRETS_KEY, SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import { parseKeyMap, secretText } from '../../common/secrets.ts';
import type { Values } from '../store/values.ts';
import type { Secrets } from './format.ts';

type Settings = Record<string, any>;
type Texts = Pick<Values, 'texts'>;

const read = (values: Texts, key: string): Settings => parseJson(values.texts([key])[key] ?? '') ?? {};
export const settingsOf = (values: Texts) => read(values, SETTINGS_KEY);

export const PROVIDER_LISTS = [
  'chatProviders',
  'ttsProviders',
  'asrProviders',
  'embeddingProviders',
  'rerankProviders',
] as const;

interface Single {
  /** The keys that may go there: settings in an old form share some. */
  keys: readonly string[];
  /** Where an old form leads without an address. Pages make a provider of it once, and then forget it. */
  old?: string;
}

/** The settings that name the address of a service which isn't among the providers. */
export const SINGLE_SERVICES: Readonly<Record<string, Single>> = {
  visionBaseUrl: { keys: ['visionApiKey'] },
  searchCustomEndpoint: { keys: ['searchApiKey_custom'] },
  baseUrl: { keys: ['apiKey'], old: ADDRESSES.deepseek },
  mimoBaseUrl: { keys: ['mimoApiKey', 'mimoTtsApiKey'], old: ADDRESSES.mimo },
  mimoTtsBaseUrl: { keys: ['mimoTtsApiKey', 'mimoApiKey'], old: ADDRESSES.mimo },
  openaiTtsBaseUrl: { keys: ['openaiTtsApiKey'], old: ADDRESSES.openai },
  dashscopeAsrBaseUrl: { keys: ['asrApiKey', 'dashscopeApiKey'], old: ADDRESSES.dashscope },
};

/** The services whose address is no setting, by the names of their keys. */
const FIXED_SERVICES = {
  searchApiKey_tavily: ADDRESSES.tavily,
  minimaxApiKey: ADDRESSES.minimax,
  dashscopeApiKey: ADDRESSES.dashscope,
};

/** A provider's id as the page reads it. */
export const idOf = (provider: Settings) => asText(provider.id).trim();

/**
 * The keys by their names, and those of providers by the providers' ids. A blank key replaces none. The first versions
 * kept them among the settings.
 */
export function keysOf(values: Texts, fromPhone: Secrets = {}) {
  const [settings, stored] = [settingsOf(values), read(values, SECRETS_KEY)];
  const sources = [settings, fromPhone, stored];
  return {
    named: mergedOf([{ searchApiKey_tavily: settings.tavilyApiKey }, ...sources]),
    ofProviders: mergedOf(sources.map(({ chatProviderKeys }) => parseKeyMap(secretText(chatProviderKeys)))),
  };
}

function mergedOf(sources: readonly Settings[]): Record<string, string> {
  // Without a prototype, since an id may also be `constructor`.
  const merged = Object.create(null) as Record<string, string>;
  for (const [name, value] of sources.flatMap(Object.entries<unknown>)) {
    const key = secretText(value);
    if (key) merged[name] = key;
  }
  return merged;
}

export interface Service {
  url: URL;
  /** What the service knows the user by. Whose it is decides who can read there what was said. */
  key: unknown;
}

/** Whether a page would make providers of the single services that older versions had. */
export const isOldForm = ({ ttsProviderMigrated, asrProviderMigrated }: Settings) =>
  ttsProviderMigrated !== true || asrProviderMigrated !== true;

/** All services that a page with these values may ask. `fromPhone` are the keys in a phone's key store. */
export function servicesIn(values: Texts, fromPhone: Secrets): Service[] {
  const settings = settingsOf(values);
  const { named, ofProviders } = keysOf(values, fromPhone);
  const isOld = isOldForm(settings);
  const found: [address: unknown, key: unknown][] = [
    ...PROVIDER_LISTS.flatMap((list) =>
      (Array.isArray(settings[list]) ? settings[list] : [])
        .filter(isRecord)
        .map((provider): [string, unknown] => [addressOf(provider, list), ofProviders[idOf(provider)]]),
    ),
    ...Object.entries(SINGLE_SERVICES)
      .filter(([, { old }]) => isOld || !old)
      .flatMap(([name, { keys, old }]) => {
        const known = keys.filter((key) => named[key]);
        const address = asText(settings[name]).trim() || old;
        return (known.length > 0 ? known : keys).map((key): [unknown, unknown] => [address, named[key]]);
      }),
    ...Object.entries(FIXED_SERVICES).map(([key, address]): [string, unknown] => [address, named[key]]),
    ...mcpServersOf(settings.mcpServers)
      .filter(({ enabled, url }) => enabled && url)
      .map(({ url, headers }): [string, unknown] => [url, Object.entries(headers).toSorted()]),
  ];
  return found.flatMap(([address, key = '']) => {
    const url = URL.parse(asText(address).trim());
    return url && /^https?:$/.test(url.protocol) && (key || !isOfficial(url)) ? { url, key } : [];
  });
}

/** The makers' own addresses. Without a key, nobody answers there, and each new page has one of them. */
const OFFICIAL: ReadonlySet<string> = new Set(Object.values(ADDRESSES).map((address) => new URL(address).origin));

/** Whether an address is a maker's own, without a key in it. */
export const isOfficial = ({ origin, search, username, password }: URL) =>
  OFFICIAL.has(origin) && !(search || username || password);

/** Where a provider is asked. Those of speech have an address without naming one, and some are asked nowhere else. */
function addressOf({ apiFormat, baseUrl }: Settings, list: (typeof PROVIDER_LISTS)[number]): string {
  const [format, named] = [asText(apiFormat).trim(), asText(baseUrl).trim()];
  if (list === 'asrProviders') return named || (format === 'mimo' ? ADDRESSES.mimo : ADDRESSES.dashscope);
  if (list !== 'ttsProviders') return named;
  if (format === 'mimo') return named || ADDRESSES.mimo;
  if (format === 'openai-tts') return named || ADDRESSES.openai;
  return format === 'dashscope' ? ADDRESSES.dashscope : ADDRESSES.minimax;
}
