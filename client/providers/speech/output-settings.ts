/** The provider that speaks, with its key, model and voice. */
import { type TtsTemplate, ttsTemplateOf } from '../../../common/service-settings.ts';
import { firstReady, type Gap } from '../../base/gap.ts';
import { lookupTable } from '../../base/json.ts';
import { service } from '../../base/service.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { DEFAULT_SETTINGS, type Settings } from '../../state/settings/defaults.ts';
import { getProviderSecret } from '../../state/settings/index.ts';

export const MIMO_VOICE_DESIGN = 'mimo-v2.5-tts-voicedesign';
export const MIMO_VOICE_CLONE = 'mimo-v2.5-tts-voiceclone';

interface CloneSampleService {
  /** Puts the sample that comes with the product into the settings, if the user has none. Never rejects. */
  ensureBuiltinMimoCloneSample(): Promise<unknown>;
}

export const cloneSample = service<CloneSampleService>();

type TextSetting = { [Name in keyof Settings]-?: Settings[Name] extends string ? Name : never }[keyof Settings];

/** The names of the settings from which requests read a provider's values. */
interface SettingNames {
  key: TextSetting;
  baseUrl?: TextSetting;
  model: TextSetting;
  voice: TextSetting;
  voiceDesignPrompt?: TextSetting;
}

const SETTING_NAMES: Readonly<Record<TtsTemplate, SettingNames>> = {
  mimo: {
    key: 'mimoTtsApiKey',
    baseUrl: 'mimoTtsBaseUrl',
    model: 'mimoTtsModel',
    voice: 'mimoTtsVoice',
    voiceDesignPrompt: 'mimoTtsVoiceDesignPrompt',
  },
  'openai-tts': {
    key: 'openaiTtsApiKey',
    baseUrl: 'openaiTtsBaseUrl',
    model: 'openaiTtsModel',
    voice: 'openaiTtsVoice',
  },
  minimax: { key: 'minimaxApiKey', model: 'minimaxModel', voice: 'minimaxVoice' },
  dashscope: { key: 'dashscopeApiKey', model: 'dashscopeTtsModel', voice: 'dashscopeTtsVoice' },
};

export const formatOf = ({ apiFormat }: ProviderProfile) => ttsTemplateOf(apiFormat);

/**
 * The provider in use. Speech output can't be switched off: without a valid choice, the first complete provider speaks.
 */
export function activeTtsProvider(): ProviderProfile | null {
  const { ttsProviders, defaultTtsProviderId } = state.settings;
  return ttsProviders.find(({ id }) => id === defaultTtsProviderId) ?? firstReady(ttsProviders, ttsGap);
}

/**
 * The settings with this provider's values in them, for one request. This copy contains the provider's key and is never
 * saved.
 */
export function ttsProviderSettings(provider: ProviderProfile): Settings {
  const settings = { ...state.settings };
  const values = { ...provider, key: getProviderSecret(provider.id) };
  const names = Object.entries(SETTING_NAMES[formatOf(provider)]) as [keyof SettingNames, TextSetting][];
  for (const [field, name] of names) settings[name] = values[field]?.trim() || DEFAULT_SETTINGS[name];
  return settings;
}

/** A setting, or its default when it is blank. */
export function settingOrDefault(settings: Settings, name: TextSetting): string {
  return settings[name].trim() || DEFAULT_SETTINGS[name];
}

/** Whether a provider has everything it needs to speak. */
export function isTtsConfigured(): boolean {
  const provider = activeTtsProvider();
  return provider !== null && ttsGap(provider) === null;
}

/** Whether the volume is 0. Only MiniMax has a volume, and refuses this one, so it isn't asked. */
export function isTurnedDown(): boolean {
  const provider = activeTtsProvider();
  return provider !== null && formatOf(provider) === 'minimax' && state.settings.ttsVolume === 0;
}

/** The required setting that a speech provider lacks; null when it is complete. */
export function ttsGap(provider: ProviderProfile): Gap | null {
  const settings = ttsProviderSettings(provider);
  const format = formatOf(provider);
  if (!settings[SETTING_NAMES[format].key].trim()) return 'key';
  const voice = VOICES[format === 'mimo' ? settingOrDefault(settings, 'mimoTtsModel') : format];
  return !voice || settings[voice.setting].trim() ? null : voice.gap;
}

/** The setting that a voice needs, by format or by MiMo model. All others have a default voice. */
const VOICES = lookupTable<{ gap: Gap; setting: TextSetting }>({
  minimax: { gap: 'voice', setting: 'minimaxVoice' },
  dashscope: { gap: 'voice', setting: 'dashscopeTtsVoice' },
  [MIMO_VOICE_DESIGN]: { gap: 'voiceDesignPrompt', setting: 'mimoTtsVoiceDesignPrompt' },
  [MIMO_VOICE_CLONE]: { gap: 'cloneSample', setting: 'mimoTtsCloneSample' },
});
