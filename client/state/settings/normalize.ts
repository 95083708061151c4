import { accessIn } from '../../../common/agent-access.ts';
import { mcpServersOf } from '../../../common/mcp.ts';
import { asText, isRecord } from '../../base/json.ts';
import {
  CHAT_API_FORMATS,
  chatFormatOf,
  LEGACY_API_FORMAT_ALIASES,
  LEGACY_BASE_URL_REWRITE,
} from '../config/formats.ts';
import { ASR_PROTOCOL_PRESETS, TTS_PROTOCOL_PRESETS } from '../config/presets.ts';
import { SEARCH_PROVIDER_IDS } from '../config/search-providers.ts';
import type { ChatModelPair, ProviderProfile } from '../records.ts';
import { DEFAULT_SETTINGS, freshSettings, THINKING_EFFORTS, type Settings } from './defaults.ts';

/** A settings record of any version, from the store, another device or an import. */
export type StoredSettings = Readonly<Record<string, any>>;

/** The valid values of some settings. Anything else becomes the default. */
const CHOICES: Readonly<Record<string, readonly string[]>> = {
  apiProvider: ['byok'],
  ttsProvider: TTS_PROTOCOL_PRESETS.map(({ id }) => id),
  asrProvider: ASR_PROTOCOL_PRESETS.map(({ id }) => id),
  agentBackend: ['accessibility', 'module'],
  searchProvider: SEARCH_PROVIDER_IDS,
  searchCustomAuth: ['bearer', 'raw', 'x-api-key', 'none'],
  tavilySearchDepth: ['basic', 'advanced'],
};

/** The numbers that the user can choose, from the least to the greatest. */
const RANGES = {
  memoryEvery: { min: 3, max: 50, integer: true },
  ttsSpeed: { min: 0.5, max: 2, integer: false },
  ttsVolume: { min: 0, max: 2, integer: false },
  tavilyMaxResults: { min: 1, max: 100, integer: true },
};
type NumberSetting = keyof typeof RANGES;

/** Settings whose default is a string or a boolean, while a chosen value is a number. */
const OF_TWO_TYPES = ['optTemperature', 'optTopP', 'mimoCredsSplitMigrated', 'asrKeySplitMigrated'];

const RETIRED = ['providerMode', 'optTopK', 'agentPermission', 'agentApproval', 'tavilyApiKey'];

/** Fills in what is missing and replaces what is invalid, so that everything else can rely on the type. */
export function normalizeSettings(stored: StoredSettings): Settings {
  const members = Object.entries({ ...freshSettings(), ...stored }).filter(([name]) => !RETIRED.includes(name));
  const settings = Object.fromEntries(members.map(([name, value]) => [name, normalizeMember(name, value)])) as Settings;
  return {
    ...settings,
    ...chatConfiguration(settings),
    ...thinking(stored),
    agentAccess: accessIn(stored),
    visionEnabled: typeof stored.visionEnabled === 'boolean' ? stored.visionEnabled : hasVisionTarget(settings),
    chatProviders: chatProviders(settings.chatProviders),
    defaultChatModel: modelPair(settings.defaultChatModel),
    fallbackChatModels: modelPairs(settings.fallbackChatModels),
    memoryModelPair: settings.memoryModelPair ? modelPair(settings.memoryModelPair) : null,
    ttsProviders: providers(settings.ttsProviders),
    asrProviders: providers(settings.asrProviders),
    embeddingProviders: providers(settings.embeddingProviders),
    rerankProviders: providers(settings.rerankProviders),
    mcpServers: mcpServersOf(settings.mcpServers),
    settingsVersion: settings.settingsVersion ?? 2,
  };
}

function normalizeMember(name: string, value: unknown): unknown {
  // The key of a search service that no longer exists.
  if (name.startsWith('searchApiKey_') && !SEARCH_PROVIDER_IDS.some((id) => name === `searchApiKey_${id}`)) return '';

  // Unknown settings may come from a newer version. (`in` would also find "constructor".)
  if (!Object.hasOwn(DEFAULT_SETTINGS, name)) return value;
  const fallback = (DEFAULT_SETTINGS as StoredSettings)[name];
  if (Object.hasOwn(RANGES, name)) return numberFor(name as NumberSetting, value);
  const choices = CHOICES[name];
  if (choices) return choices.includes(value as string) ? value : fallback;
  const mustMatchDefault = ['string', 'boolean'].includes(typeof fallback) && !OF_TWO_TYPES.includes(name);
  return mustMatchDefault && typeof value !== typeof fallback ? fallback : value;
}

/** The single configuration of older versions, which becomes a provider. It is never blank. */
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

/** The level of thinking. Older versions only had on and off; "on" is now "high". */
function thinking({ thinkingMode, thinkingEffort }: StoredSettings) {
  const stored = asText(thinkingEffort).trim().toLowerCase();
  const effort = THINKING_EFFORTS.includes(stored) ? stored : 'high';
  const on = Boolean(thinkingMode) && effort !== 'off';
  return { thinkingMode: on, thinkingEffort: on ? effort : 'off' };
}

function hasVisionTarget({ visionProviderId, visionBaseUrl, visionModel }: Settings): boolean {
  return Boolean((visionProviderId || visionBaseUrl.trim()) && visionModel.trim());
}

/** The nearest number that the user can choose. Where a text names none, or 0 stands for none, the default. */
export function numberFor(name: NumberSetting, value: unknown): number {
  const { min, max, integer } = RANGES[name];
  const number = Number.parseFloat(asText(value));
  if (Number.isNaN(number) || (number === 0 && min > 0)) return DEFAULT_SETTINGS[name];
  const nearest = Math.min(max, Math.max(min, number));
  return integer ? Math.trunc(nearest) : nearest;
}

/** Addresses of OpenAI-compatible providers. Older versions saved some of these providers as "anthropic". */
const COMPATIBLE_ADDRESS = /compatible-mode|\/chat\/completions|\/responses|v1beta\/openai|openrouter/i;

const text = (value: unknown) => asText(value).trim();
const records = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []);

/**
 * The valid providers in a list. Those without an id are dropped: the user can't select them, and they can't have a
 * key.
 */
function providers(list: unknown): ProviderProfile[] {
  return records(list)
    .map(provider)
    .filter(({ id }) => id);
}

function chatProviders(list: unknown): ProviderProfile[] {
  return records(list).map(provider).map(correctFormat);
}

export function correctFormat(profile: ProviderProfile): ProviderProfile {
  const isCompatible = profile.apiFormat === 'anthropic' && COMPATIBLE_ADDRESS.test(profile.baseUrl);
  return isCompatible ? { ...profile, apiFormat: 'openai-compatible' } : profile;
}

function provider(entry: Record<string, unknown>): ProviderProfile {
  const { id, name, apiFormat, baseUrl, model, models, selectedModels, voice, voiceDesignPrompt } = entry;
  return {
    ...entry,
    id: text(id),
    name: text(name),
    apiFormat: text(apiFormat),
    baseUrl: text(baseUrl),
    model: text(model),
    models: names(models),
    selectedModels: names(selectedModels),
    voice: typeof voice === 'string' ? voice : undefined,
    voiceDesignPrompt: typeof voiceDesignPrompt === 'string' ? voiceDesignPrompt : undefined,
  };
}

/** Missing where an older version had no such list, so that the migration makes one. */
const names = (list: unknown) => (Array.isArray(list) ? list.map(text).filter(Boolean) : undefined);

function modelPairs(list: unknown): ChatModelPair[] {
  return records(list).map(modelPair);
}

function modelPair(pair: Partial<ChatModelPair> | null): ChatModelPair {
  return { providerId: text(pair?.providerId), model: text(pair?.model) };
}
