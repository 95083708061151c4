/** Who speaks, and with which key, model and voice. */
import { firstReady, type Gap } from '../../base/gap.ts';
import { lookupTable } from '../../base/json.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { DEFAULT_SETTINGS, type Settings } from '../../state/settings/defaults.ts';
import { getProviderSecret } from '../../state/settings/index.ts';

export const MIMO_VOICE_DESIGN = 'mimo-v2.5-tts-voicedesign';
export const MIMO_VOICE_CLONE = 'mimo-v2.5-tts-voiceclone';

type TextSetting = { [Name in keyof Settings]-?: Settings[Name] extends string ? Name : never }[keyof Settings];

/** The settings in which a request finds what it needs to know about its provider. */
interface Places {
  key: TextSetting;
  baseUrl?: TextSetting;
  model: TextSetting;
  voice: TextSetting;
  voiceDesignPrompt?: TextSetting;
}

const MINIMAX: Places = { key: 'minimaxApiKey', model: 'minimaxModel', voice: 'minimaxVoice' };

const PLACES = lookupTable<Places>({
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
  minimax: MINIMAX,
  dashscope: { key: 'dashscopeApiKey', model: 'dashscopeTtsModel', voice: 'dashscopeTtsVoice' },
});

/** Speech output is never switched off: without a valid choice, the first provider that can does the speaking. */
export function activeTtsProvider(): ProviderProfile | null {
  const { ttsProviders, defaultTtsProviderId } = state.settings;
  return (
    ttsProviders.find(({ id }) => id === defaultTtsProviderId) ??
    firstReady(ttsProviders, (provider) => ttsGap(provider))
  );
}

/** The settings as a request to this provider reads them. They hold its key and are never saved. */
export function ttsProviderSettings(provider: ProviderProfile | null, base: Settings = state.settings): Settings {
  const settings = { ...base };
  if (!provider) return settings;
  const values = { ...provider, key: getProviderSecret(provider.id) };
  const places = Object.entries(PLACES[provider.apiFormat] ?? {}) as [keyof Places, TextSetting][];
  for (const [field, name] of places) settings[name] = values[field]?.trim() || DEFAULT_SETTINGS[name];
  return settings;
}

/** A text of the settings, or where it is blank what new settings have there. */
export function filled(settings: Settings, name: TextSetting): string {
  return settings[name].trim() || DEFAULT_SETTINGS[name];
}

/** Whether the active provider has all that it can't speak without. */
export function isTtsConfigured(base: Settings = state.settings): boolean {
  const provider = activeTtsProvider();
  return provider !== null && ttsGap(provider, base) === null;
}

/** What this provider can't speak without; null when it has all. */
export function ttsGap(provider: ProviderProfile, base?: Settings): Gap | null {
  const settings = ttsProviderSettings(provider, base);
  const places = PLACES[provider.apiFormat] ?? MINIMAX;
  if (!settings[places.key].trim()) return 'key';
  const voice = (provider.apiFormat === 'mimo' && MIMO_VOICES[settings.mimoTtsModel]) || 'voice';
  const place = voice === 'cloneSample' ? 'mimoTtsCloneSample' : places[voice]!;
  return settings[place].trim() ? null : voice;
}

/** What gives these models their voice. */
const MIMO_VOICES = lookupTable<'voiceDesignPrompt' | 'cloneSample'>({
  [MIMO_VOICE_DESIGN]: 'voiceDesignPrompt',
  [MIMO_VOICE_CLONE]: 'cloneSample',
});
