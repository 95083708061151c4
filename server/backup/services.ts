/** The services that a page asks by itself, as values name them. */
import { asText, isRecord, parseJson } from '../../common/json.ts';
import { mcpServersOf } from '../../common/mcp.ts';
import { SECRETS_KEY, SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import { parseKeyMap, secretText } from '../../common/secrets.ts';
import {
  ADDRESS_SETTINGS,
  ASR_TEMPLATES,
  asrTemplateOf,
  OLD_KEYS,
  PROVIDER_LISTS,
  type ProviderList,
  SINGLE_KEYS,
  TTS_TEMPLATES,
  ttsTemplateOf,
} from '../../common/service-settings.ts';
import { SERVICES } from '../../common/services.ts';
import type { Values } from '../store/values.ts';
import type { Secrets } from './format.ts';

type Settings = Record<string, any>;
type Texts = Pick<Values, 'texts'>;

const read = (values: Texts, key: string): Settings => parseJson(values.texts([key])[key] ?? '') ?? {};
export const settingsOf = (values: Texts) => read(values, SETTINGS_KEY);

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
    ...Object.entries(SINGLE_KEYS).flatMap(([name, { address, addressIn = [] }]) => {
      // Once pages have made providers of old settings, they forget the addresses there.
      const read = isOld || !Object.hasOwn(OLD_KEYS, name) ? addressIn : [];
      const addresses = read.map((setting) => asText(settings[setting]).trim() || ADDRESS_SETTINGS[setting]);
      return [address, ...addresses].map((each): [unknown, unknown] => [each, named[name]]);
    }),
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
const OFFICIAL: ReadonlySet<string> = new Set(
  Object.values(SERVICES)
    .flatMap(({ address, sites = [] }) => [address, ...sites.map(({ baseUrl }) => baseUrl)])
    .map((address) => new URL(address).origin),
);

/** Whether an address is a maker's own, without a key in it. */
export const isOfficial = ({ origin, search, username, password }: URL) =>
  OFFICIAL.has(origin) && !(search || username || password);

/** Where a provider is asked. Those of speech have an address without naming one, and some are asked nowhere else. */
function addressOf({ apiFormat, baseUrl }: Settings, list: ProviderList): string {
  const [format, named] = [asText(apiFormat).trim(), asText(baseUrl).trim()];
  if (list !== 'ttsProviders' && list !== 'asrProviders') return named;
  const isOutput = list === 'ttsProviders';
  const { url, isFixed } = isOutput ? TTS_TEMPLATES[ttsTemplateOf(format)] : ASR_TEMPLATES[asrTemplateOf(format)];
  return isFixed ? url : named || url;
}
