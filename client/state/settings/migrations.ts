/** Brings settings that an older version stored up to date. Older versions had one provider of each kind, in members of its own. */
import { parseKeyMap, secretText } from '../../../common/secrets.ts';
import { FIRST_PROVIDER_NAME } from '../../../common/service-settings.ts';
import { serviceAt } from '../../../common/services.ts';
import { connectionGap, firstReady } from '../../base/gap.ts';
import { newProviderId } from '../../base/ids.ts';
import { ASR_PROTOCOL_PRESETS, TTS_PROTOCOL_PRESETS, type ProtocolPreset } from '../config/presets.ts';
import type { ChatModelPair, ProviderProfile } from '../records.ts';
import { DEFAULT_SETTINGS, type Settings } from './defaults.ts';
import { correctFormat, type StoredSettings } from './normalize.ts';
import { oldKeyName, pickSecrets, secretHasValue, secretTexts, type SecretTexts } from './secrets.ts';

/**
 * Older versions stored keys with the settings. Returns those that still have to move to the web secrets;
 * where both have a key, the one in the web secrets (`table`) is newer.
 */
export function migrateEmbeddedLegacySecrets(stored: StoredSettings, table: SecretTexts): SecretTexts {
  const embedded = secretTexts(stored);
  embedded.searchApiKey_tavily ||= secretText(stored.tavilyApiKey);
  const moved = pickSecrets(embedded, (name) => secretHasValue(name, embedded[name]) && !table[name]);

  const known = parseKeyMap(table.chatProviderKeys);
  const added = Object.entries(parseKeyMap(embedded.chatProviderKeys)).filter(([id, key]) => key && !known[id]);
  if (added.length > 0) moved.chatProviderKeys = JSON.stringify({ ...known, ...Object.fromEntries(added) });
  return moved;
}

/**
 * Brings settings up to date. Each step is idempotent. The last one makes speech providers from the keys that the first
 * two have copied.
 */
export function migrateSettings(settings: Settings): Settings {
  const steps = [
    migrateLegacySharedMimoCredentials,
    migrateLegacySharedAsrKey,
    migrateLegacyChatProviderSettings,
    migrateLegacyTtsAsrProviders,
  ];
  return steps.reduce((migrated, migrate) => migrate(migrated), settings);
}

/**
 * Turns the single configuration of older versions into the first provider. This happens only once, since the user may
 * delete all providers later.
 */
function migrateLegacyChatProviderSettings({
  fallbackChatProviderIds,
  ...settings
}: Settings & { fallbackChatProviderIds?: unknown }): Settings {
  const hasProviders = settings.chatProviders.length > 0 || settings.ttsProviderMigrated;
  const { chatProviders, chatProviderKeys } = hasProviders ? settings : firstProvider(settings);
  const providers = chatProviders.map(withModelLists);
  const keys = { ...chatProviderKeys, ...sharedDashscopeKey(providers, chatProviderKeys, settings) };
  const fallbacks = settings.fallbackChatModels;
  return {
    ...settings,
    chatProviders: providers,
    chatProviderKeys: keys,
    defaultChatModel: defaultPair(providers, { ...settings, chatProviderKeys: keys }),
    fallbackChatModels: fallbacks.length > 0 ? fallbacks : oldFallbacks(providers, fallbackChatProviderIds),
  };
}

function firstProvider({ apiFormat, baseUrl, model, apiKey, chatProviderKeys }: Settings) {
  const id = newProviderId();
  const provider = { id, name: FIRST_PROVIDER_NAME, apiFormat, baseUrl: baseUrl.trim(), model: model.trim() };
  return { chatProviders: [correctFormat(provider)], chatProviderKeys: { ...chatProviderKeys, [id]: apiKey } };
}

/**
 * Older versions chatted at DashScope with the key of its speech services. The provider made from that configuration gets a
 * copy, unless the user has emptied its key: then it has no entry.
 */
function sharedDashscopeKey(
  providers: ProviderProfile[],
  keys: Record<string, string>,
  { baseUrl, dashscopeApiKey }: Settings,
): Record<string, string> {
  if (serviceAt(baseUrl) !== 'dashscope') return {};
  const made = providers.find((provider) => keys[provider.id] === '' && provider.baseUrl === baseUrl.trim());
  return made ? { [made.id]: dashscopeApiKey } : {};
}

/** Adds lists of models to a provider of an older version, which has a single model. */
function withModelLists(provider: ProviderProfile): ProviderProfile {
  const { model, models, selectedModels } = provider;
  return {
    ...provider,
    models: Array.isArray(models) ? models : [],
    selectedModels: Array.isArray(selectedModels) ? selectedModels : [model].filter(Boolean),
  };
}

function defaultPair(
  providers: ProviderProfile[],
  { defaultChatModel, defaultChatProviderId, chatProviderKeys }: Settings,
): ChatModelPair {
  if (defaultChatModel.model && providers.some(({ id }) => id === defaultChatModel.providerId)) return defaultChatModel;
  const oldDefault = providers.find(({ id }) => id === defaultChatProviderId);
  const replacement = firstReady(providers.filter(firstModel), ({ id, baseUrl }) =>
    connectionGap(Object.hasOwn(chatProviderKeys, id) ? chatProviderKeys[id]! : '', baseUrl),
  );
  return firstModel(oldDefault) ?? firstModel(replacement) ?? { providerId: '', model: '' };
}

function oldFallbacks(providers: ProviderProfile[], ids: unknown): ChatModelPair[] {
  return Array.isArray(ids)
    ? ids.flatMap((id) => firstModel(providers.find((provider) => provider.id === id)) ?? [])
    : [];
}

function firstModel(provider: ProviderProfile | null | undefined): ChatModelPair | null {
  const model = provider?.selectedModels?.[0] || provider?.model;
  return provider && model ? { providerId: provider.id, model } : null;
}

const MIMO_CREDS_MIGRATION_VERSION = 2;
const ASR_KEY_MIGRATION_VERSION = 1;

/** Gives speech output its own copy of the key and address that it once shared with speech input. */
function migrateLegacySharedMimoCredentials(settings: Settings): Settings {
  if (settings.mimoCredsSplitMigrated === MIMO_CREDS_MIGRATION_VERSION) return settings;
  const { mimoTtsApiKey, mimoTtsBaseUrl, mimoApiKey, mimoBaseUrl } = settings;
  // In older records this address is merely the default, for which the shared key may not be valid.
  const hasOwnAddress = mimoTtsBaseUrl.trim() && (mimoTtsApiKey || mimoTtsBaseUrl !== DEFAULT_SETTINGS.mimoTtsBaseUrl);
  return {
    ...settings,
    mimoTtsApiKey: mimoTtsApiKey || mimoApiKey,
    mimoTtsBaseUrl: hasOwnAddress ? mimoTtsBaseUrl : mimoBaseUrl,
    mimoCredsSplitMigrated: MIMO_CREDS_MIGRATION_VERSION,
  };
}

function migrateLegacySharedAsrKey(settings: Settings): Settings {
  if (settings.asrKeySplitMigrated === ASR_KEY_MIGRATION_VERSION) return settings;
  const asrApiKey = settings.asrApiKey || settings.dashscopeApiKey;
  return { ...settings, asrApiKey, asrKeySplitMigrated: ASR_KEY_MIGRATION_VERSION };
}

/**
 * Turns every speech output that has a key into a provider. Of the speech inputs, only the selected one becomes one.
 */
function migrateLegacyTtsAsrProviders(settings: Settings): Settings {
  return migrateSpeechInput(migrateSpeechOutput(settings));
}

function migrateSpeechOutput(settings: Settings): Settings {
  if (settings.ttsProviderMigrated) return settings;
  const { providers, keys } = addProviders('tts', TTS_PROTOCOL_PRESETS, settings, {
    mimo: {
      baseUrl: settings.mimoTtsBaseUrl,
      model: settings.mimoTtsModel,
      voice: settings.mimoTtsVoice,
      voiceDesignPrompt: settings.mimoTtsVoiceDesignPrompt.trim(),
    },
    'openai-tts': {
      baseUrl: settings.openaiTtsBaseUrl,
      model: settings.openaiTtsModel,
      voice: settings.openaiTtsVoice,
    },
    minimax: { model: settings.minimaxModel, voice: settings.minimaxVoice },
    dashscope: { model: settings.dashscopeTtsModel, voice: settings.dashscopeTtsVoice },
  });
  const inUse = providers.find(({ apiFormat }) => apiFormat === settings.ttsProvider) ?? providers[0];
  return {
    ...settings,
    ttsProviders: providers,
    defaultTtsProviderId: inUse?.id ?? '',
    chatProviderKeys: { ...settings.chatProviderKeys, ...keys },
    ttsProviderMigrated: true,
  };
}

function migrateSpeechInput(settings: Settings): Settings {
  if (settings.asrProviderMigrated) return settings;
  const services: OldServices = {
    aliyun: { baseUrl: settings.dashscopeAsrBaseUrl, model: settings.dashscopeAsrModel },
    mimo: { baseUrl: settings.mimoBaseUrl, model: settings.mimoAsrModel },
  };
  const inUse = settings.asrProvider;
  const { providers, keys } = addProviders('asr', ASR_PROTOCOL_PRESETS, settings, { [inUse]: services[inUse] });
  const id = providerId('asr', inUse);
  return {
    ...settings,
    asrProviders: providers,
    defaultAsrProviderId: providers.some((provider) => provider.id === id) ? id : settings.defaultAsrProviderId,
    chatProviderKeys: { ...settings.chatProviderKeys, ...keys },
    asrProviderMigrated: true,
  };
}

/** The services of an older version, by the id of the preset that each belongs to. */
type OldServices = Record<string, OldService | undefined>;

interface OldService {
  baseUrl?: string;
  model: string;
  voice?: string;
  voiceDesignPrompt?: string;
}

const providerId = (kind: 'tts' | 'asr', presetId: string) => `prov_${kind}_${presetId}`;

/** Adds a provider for each service that has a key and no provider yet. Returns all providers, and the keys of the new ones. */
function addProviders(
  kind: 'tts' | 'asr',
  presets: readonly ProtocolPreset[],
  settings: Settings,
  services: OldServices,
) {
  const providers = settings[`${kind}Providers`];
  const added: ProviderProfile[] = [];
  const keys: Record<string, string> = {};
  for (const preset of presets) {
    const service = services[preset.id];
    const id = providerId(kind, preset.id);
    const key = settings[oldKeyName(id)];
    if (!service || !key || providers.some((provider) => provider.id === id)) continue;
    keys[id] = key;
    added.push({
      id,
      name: preset.name,
      apiFormat: preset.id,
      baseUrl: service.baseUrl?.trim() || preset.baseUrl,
      model: service.model.trim() || preset.model,
      ...(kind === 'tts' && {
        voice: service.voice?.trim() || preset.voice,
        voiceDesignPrompt: service.voiceDesignPrompt ?? '',
      }),
    });
  }
  return { providers: [...providers, ...added], keys };
}
