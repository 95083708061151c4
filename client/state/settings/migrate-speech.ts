/** Older versions had one speech service of each kind in single members, and some of their keys were shared. */
import { ASR_PROTOCOL_PRESETS, TTS_PROTOCOL_PRESETS, type ProtocolPreset } from '../config/presets.ts';
import type { ProviderProfile } from '../records.ts';
import { DEFAULT_SETTINGS, type Settings } from './defaults.ts';

const MIMO_CREDS_MIGRATION_VERSION = 2;
const ASR_KEY_MIGRATION_VERSION = 1;

/** Speech output gets its own copy of the key and address that it shared with speech input. */
export function migrateLegacySharedMimoCredentials(settings: Settings): Settings {
  if (settings.mimoCredsSplitMigrated === MIMO_CREDS_MIGRATION_VERSION) return settings;
  const { mimoTtsApiKey, mimoTtsBaseUrl, mimoApiKey, mimoBaseUrl } = settings;
  // Records from before the split have no address here and show the default, where the shared key may not be valid.
  const hasOwnAddress = mimoTtsBaseUrl.trim() && (mimoTtsApiKey || mimoTtsBaseUrl !== DEFAULT_SETTINGS.mimoTtsBaseUrl);
  return {
    ...settings,
    mimoTtsApiKey: mimoTtsApiKey || mimoApiKey,
    mimoTtsBaseUrl: hasOwnAddress ? mimoTtsBaseUrl : mimoBaseUrl,
    mimoCredsSplitMigrated: MIMO_CREDS_MIGRATION_VERSION,
  };
}

export function migrateLegacySharedAsrKey(settings: Settings): Settings {
  if (settings.asrKeySplitMigrated === ASR_KEY_MIGRATION_VERSION) return settings;
  const asrApiKey = settings.asrApiKey || settings.dashscopeApiKey;
  return { ...settings, asrApiKey, asrKeySplitMigrated: ASR_KEY_MIGRATION_VERSION };
}

/** Every speech output with a key becomes a provider; of the speech inputs only the one in use. */
export function migrateLegacyTtsAsrProviders(settings: Settings): Settings {
  return migrateSpeechInput(migrateSpeechOutput(settings));
}

function migrateSpeechOutput(settings: Settings): Settings {
  if (settings.ttsProviderMigrated) return settings;
  const { providers, keys } = adopt('tts', TTS_PROTOCOL_PRESETS, settings.ttsProviders, {
    mimo: {
      key: settings.mimoTtsApiKey,
      baseUrl: settings.mimoTtsBaseUrl,
      model: settings.mimoTtsModel,
      voice: settings.mimoTtsVoice,
      voiceDesignPrompt: settings.mimoTtsVoiceDesignPrompt.trim(),
    },
    'openai-tts': {
      key: settings.openaiTtsApiKey,
      baseUrl: settings.openaiTtsBaseUrl,
      model: settings.openaiTtsModel,
      voice: settings.openaiTtsVoice,
    },
    minimax: { key: settings.minimaxApiKey, model: settings.minimaxModel, voice: settings.minimaxVoice },
    dashscope: { key: settings.dashscopeApiKey, model: settings.dashscopeTtsModel, voice: settings.dashscopeTtsVoice },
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
    aliyun: { key: settings.asrApiKey, baseUrl: settings.dashscopeAsrBaseUrl, model: settings.dashscopeAsrModel },
    mimo: { key: settings.mimoApiKey, baseUrl: settings.mimoBaseUrl, model: settings.mimoAsrModel },
  };
  const inUse = settings.asrProvider;
  const { providers, keys } = adopt('asr', ASR_PROTOCOL_PRESETS, settings.asrProviders, { [inUse]: services[inUse] });
  return {
    ...settings,
    asrProviders: providers,
    defaultAsrProviderId: services[inUse]?.key ? providerId('asr', inUse) : settings.defaultAsrProviderId,
    chatProviderKeys: { ...settings.chatProviderKeys, ...keys },
    asrProviderMigrated: true,
  };
}

/** What the single members said, by the template that the service belongs to. */
type OldServices = Record<string, OldService | undefined>;

interface OldService {
  key: string;
  baseUrl?: string;
  model: string;
  voice?: string;
  voiceDesignPrompt?: string;
}

const providerId = (kind: 'tts' | 'asr', presetId: string) => `prov_${kind}_${presetId}`;

/** The providers with an entry for each service that has a key and no entry yet, and the keys of the new ones. */
function adopt(
  kind: 'tts' | 'asr',
  presets: readonly ProtocolPreset[],
  providers: ProviderProfile[],
  services: OldServices,
) {
  const added: ProviderProfile[] = [];
  const keys: Record<string, string> = {};
  for (const preset of presets) {
    const service = services[preset.id];
    const id = providerId(kind, preset.id);
    if (!service?.key || providers.some((provider) => provider.id === id)) continue;
    keys[id] = service.key;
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
