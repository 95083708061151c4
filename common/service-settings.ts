/**
 * Which keys and addresses of services the settings hold, and which belong together. The defaults of these settings, what an
 * import asks the user about, what the log hides and what a phone's key store keeps all follow from here.
 */
import { ADDRESSES, chatUrl } from './services.ts';

/** The settings' lists of providers. The keys of all of them are in `chatProviderKeys`, by the provider's id. */
export const PROVIDER_LISTS = [
  'chatProviders',
  'ttsProviders',
  'asrProviders',
  'embeddingProviders',
  'rerankProviders',
] as const;

/** The name of the provider that a page makes while the user has set up none. */
export const FIRST_PROVIDER_NAME = '默认';

export type ProviderList = (typeof PROVIDER_LISTS)[number];

/** Where the providers of a speech template are asked. */
export interface SpeechTemplate {
  /** For those that name no address. */
  url: string;
  /** Whether all are asked there, whatever address they name. */
  isFixed?: boolean;
}

const DASHSCOPE_SPEECH = `${ADDRESSES.dashscope}/api/v1/services/aigc/multimodal-generation/generation`;

const speechOutput = {
  mimo: { url: ADDRESSES.mimo },
  minimax: { url: `${ADDRESSES.minimax}/v1/t2a_v2`, isFixed: true },
  dashscope: { url: DASHSCOPE_SPEECH, isFixed: true },
  'openai-tts': { url: chatUrl('openai') },
};

const speechInput = {
  aliyun: { url: DASHSCOPE_SPEECH },
  mimo: { url: ADDRESSES.mimo },
};

export type TtsTemplate = keyof typeof speechOutput;
type AsrTemplate = keyof typeof speechInput;

export const TTS_TEMPLATES: Readonly<Record<TtsTemplate, SpeechTemplate>> = speechOutput;
export const ASR_TEMPLATES: Readonly<Record<AsrTemplate, SpeechTemplate>> = speechInput;

/** The template of a provider of speech output. Any unknown one means MiniMax's. */
export const ttsTemplateOf = (id: string): TtsTemplate =>
  Object.hasOwn(TTS_TEMPLATES, id) ? (id as TtsTemplate) : 'minimax';

/** The template of a provider of speech input. Any unknown one means Alibaba's. */
export const asrTemplateOf = (id: string): AsrTemplate =>
  Object.hasOwn(ASR_TEMPLATES, id) ? (id as AsrTemplate) : 'aliyun';

const addressSettings = {
  searchCustomEndpoint: '',
  visionBaseUrl: '',
  // Of older versions
  baseUrl: chatUrl('deepseek'),
  mimoBaseUrl: ADDRESSES.mimo,
  mimoTtsBaseUrl: ADDRESSES.mimo,
  openaiTtsBaseUrl: chatUrl('openai'),
  dashscopeAsrBaseUrl: DASHSCOPE_SPEECH,
};

type AddressSetting = keyof typeof addressSettings;

/** The settings that hold the address of a service which isn't among the providers, with their defaults. */
export const ADDRESS_SETTINGS: Readonly<Record<AddressSetting, string>> = addressSettings;

/** Where a key is sent. */
interface KeyUse {
  /** An address that no setting can change. */
  address?: string;
  /** The settings that name the address. In old forms, two services share a key. */
  addressIn?: readonly AddressSetting[];
  /** The id of the provider that pages make of an old key. */
  provider?: string;
}

const oldKeys = {
  apiKey: { addressIn: ['baseUrl'] },
  minimaxApiKey: { address: ADDRESSES.minimax, provider: 'prov_tts_minimax' },
  dashscopeApiKey: {
    address: ADDRESSES.dashscope,
    addressIn: ['dashscopeAsrBaseUrl'],
    provider: 'prov_tts_dashscope',
  },
  asrApiKey: { addressIn: ['dashscopeAsrBaseUrl'], provider: 'prov_asr_aliyun' },
  mimoApiKey: { addressIn: ['mimoBaseUrl', 'mimoTtsBaseUrl'], provider: 'prov_asr_mimo' },
  mimoTtsApiKey: { addressIn: ['mimoTtsBaseUrl', 'mimoBaseUrl'], provider: 'prov_tts_mimo' },
  openaiTtsApiKey: { addressIn: ['openaiTtsBaseUrl'], provider: 'prov_tts_openai-tts' },
} satisfies Record<string, KeyUse>;

const keys = {
  ...oldKeys,
  // What follows "searchApiKey_" is the id of a web search service.
  searchApiKey_tavily: { address: ADDRESSES.tavily },
  searchApiKey_custom: { addressIn: ['searchCustomEndpoint'] },
  visionApiKey: { addressIn: ['visionBaseUrl'] },
} satisfies Record<string, KeyUse>;

export type OldKeyName = keyof typeof oldKeys;
export type SingleKey = keyof typeof keys;
export type SecretName = SingleKey | 'chatProviderKeys';

/** The keys of older versions. Pages make a provider of each once, and leave them for those versions to read. */
export const OLD_KEYS: Readonly<Record<OldKeyName, KeyUse>> = oldKeys;

/** The keys of all services that aren't among the providers. */
export const SINGLE_KEYS: Readonly<Record<SingleKey, KeyUse>> = keys;

/** The names under which the user's keys, called secrets, are stored. */
export const API_SECRET_NAMES: readonly SecretName[] = Object.freeze([
  ...(Object.keys(keys) as SingleKey[]),
  'chatProviderKeys',
]);
