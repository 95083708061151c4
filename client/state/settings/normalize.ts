import { AGENT_ACCESS_LEVELS } from '../agent-access.ts';
import {
  CHAT_API_FORMATS,
  chatFormatOf,
  LEGACY_API_FORMAT_ALIASES,
  LEGACY_BASE_URL_REWRITE,
} from '../config/formats.ts';
import { ASR_PROTOCOL_PRESETS, TTS_PROTOCOL_PRESETS } from '../config/presets.ts';
import { SEARCH_PROVIDERS } from '../config/search-providers.ts';
import { THINKING_EFFORTS } from '../config/thinking.ts';
import { DEFAULT_SETTINGS, freshSettings, type Settings } from './defaults.ts';
import { chatProviders, mcpServers, modelPair, modelPairs, providers } from './lists.ts';

/** A settings record as any version, device or import may have left it. */
export type StoredSettings = Readonly<Record<string, any>>;

/** Settings with a fixed choice. Anything else becomes the default. */
const CHOICES: Readonly<Record<string, readonly string[]>> = {
  apiProvider: ['byok'],
  ttsProvider: TTS_PROTOCOL_PRESETS.map(({ id }) => id),
  asrProvider: ASR_PROTOCOL_PRESETS.map(({ id }) => id),
  agentBackend: ['accessibility', 'module'],
  searchProvider: Object.keys(SEARCH_PROVIDERS),
  searchCustomAuth: ['bearer', 'raw', 'x-api-key', 'none'],
  tavilySearchDepth: ['basic', 'advanced'],
};

/** Texts and truth values by default, numbers once they are set. */
const OF_TWO_KINDS = ['optTemperature', 'optTopP', 'mimoCredsSplitMigrated', 'asrKeySplitMigrated'];

const RETIRED = ['providerMode', 'optTopK', 'agentPermission', 'agentApproval', 'tavilyApiKey'];

/** The complete, well-formed record that the client relies on. */
export function normalizeSettings(stored: StoredSettings): Settings {
  const members = Object.entries({ ...freshSettings(), ...stored }).filter(([name]) => !RETIRED.includes(name));
  const settings = Object.fromEntries(members.map(([name, value]) => [name, normalizeMember(name, value)])) as Settings;
  return {
    ...settings,
    ...chatConfiguration(settings),
    ...thinking(stored),
    agentAccess: accessLevel(stored),
    visionEnabled: typeof stored.visionEnabled === 'boolean' ? stored.visionEnabled : hasVisionTarget(settings),
    tavilyMaxResults: maxResults(settings.tavilyMaxResults),
    chatProviders: chatProviders(settings.chatProviders),
    defaultChatModel: modelPair(settings.defaultChatModel),
    fallbackChatModels: modelPairs(settings.fallbackChatModels),
    memoryModelPair: settings.memoryModelPair ? modelPair(settings.memoryModelPair) : null,
    ttsProviders: providers(settings.ttsProviders),
    asrProviders: providers(settings.asrProviders),
    embeddingProviders: providers(settings.embeddingProviders),
    rerankProviders: providers(settings.rerankProviders),
    mcpServers: mcpServers(settings.mcpServers),
    settingsVersion: settings.settingsVersion ?? 2,
  };
}

function normalizeMember(name: string, value: unknown): unknown {
  // The key of a search service that no longer exists.
  if (name.startsWith('searchApiKey_') && !Object.hasOwn(SEARCH_PROVIDERS, name.slice('searchApiKey_'.length)))
    return '';

  // Whatever a record names its members, such as "constructor".
  if (!Object.hasOwn(DEFAULT_SETTINGS, name)) return value;
  const fallback = (DEFAULT_SETTINGS as StoredSettings)[name];
  const choices = CHOICES[name];
  if (choices) return choices.includes(value as string) ? value : fallback;
  const keepsItsKind = ['string', 'boolean'].includes(typeof fallback) && !OF_TWO_KINDS.includes(name);
  return keepsItsKind && typeof value !== typeof fallback ? fallback : value;
}

/** The single configuration of older versions. It is never blank, so that a request always finds an address. */
function chatConfiguration({ apiFormat, baseUrl, model }: Settings) {
  const alias = LEGACY_API_FORMAT_ALIASES[apiFormat];
  const format = alias ?? chatFormatOf(apiFormat);
  const address = (alias && LEGACY_BASE_URL_REWRITE[baseUrl.trim()]) ?? baseUrl;
  const { defaultBaseUrl, defaultModel } = CHAT_API_FORMATS[format];
  return {
    apiFormat: format,
    baseUrl: address.trim() ? address : defaultBaseUrl,
    model: model.trim() ? model : defaultModel,
  };
}

/** Older versions knew only on and off; what was on is now "high". */
function thinking({ thinkingMode, thinkingEffort }: StoredSettings) {
  const stored = String(thinkingEffort ?? '')
    .trim()
    .toLowerCase();
  const effort = THINKING_EFFORTS.includes(stored) ? stored : 'high';
  const on = Boolean(thinkingMode) && effort !== 'off';
  return { thinkingMode: on, thinkingEffort: on ? effort : 'off' };
}

function accessLevel({ agentAccess = DEFAULT_SETTINGS.agentAccess, agentPermission }: StoredSettings): string {
  if (AGENT_ACCESS_LEVELS.includes(agentAccess)) return agentAccess;
  return agentPermission === 'computer' ? 'full' : 'strict';
}

function hasVisionTarget({ visionProviderId, visionBaseUrl, visionModel }: Settings): boolean {
  return Boolean((visionProviderId || visionBaseUrl.trim()) && visionModel.trim());
}

function maxResults(value: unknown): number {
  const count = Number.parseInt(String(value), 10);
  return Number.isNaN(count) ? DEFAULT_SETTINGS.tavilyMaxResults : Math.min(100, Math.max(1, count));
}
