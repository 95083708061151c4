import type { McpServerConfig } from '../../../common/mcp.ts';
import { ADDRESS_SETTINGS, SINGLE_KEYS, type SingleKey } from '../../../common/service-settings.ts';
import { DEFAULT_SEARCH_PROVIDER } from '../config/search-providers.ts';
import type { ChatModelPair, ProviderProfile } from '../records.ts';

/** How hard a chat model may be asked to think. */
export const THINKING_EFFORTS: readonly string[] = Object.freeze(['off', 'low', 'high', 'max']);

const noKeys = Object.fromEntries(Object.keys(SINGLE_KEYS).map((name) => [name, ''])) as Record<SingleKey, string>;

const defaults = {
  // The keys and addresses of services that aren't among the providers
  ...noKeys,
  ...ADDRESS_SETTINGS,

  // Chat models
  chatProviders: [] as ProviderProfile[],
  defaultChatModel: { providerId: '', model: '' } as ChatModelPair,
  fallbackChatModels: [] as ChatModelPair[],
  /** The keys of all kinds of providers, by the provider's id. */
  chatProviderKeys: {} as Record<string, string>,
  apiProvider: 'byok',
  // The single configuration of older versions, migrated into a provider.
  apiFormat: 'openai-compatible',
  model: 'deepseek-chat',
  thinkingEffort: 'off',
  /** Whether the model thinks. True exactly when the effort isn't "off". */
  thinkingMode: false,
  thirdPerson: false,
  /** An empty string leaves the parameter to the provider. */
  optTemperature: '' as number | '',
  optTopP: '' as number | '',
  replyDisplayMode: 'text-first',
  ttsLang: 'japanese',

  // Memory
  autoMemory: false,
  memoryEvery: 15,
  memoryModelPair: null as ChatModelPair | null,

  // Pictures
  visionEnabled: false,
  visionProviderId: '',
  visionModel: '',
  /**
   * Whether the chat model accepts pictures; null when unknown. `chatModelVisionKey` names the model that this was
   * found out for.
   */
  chatModelVision: null as boolean | null,
  chatModelVisionKey: '',

  // Recall
  embeddingProviders: [] as ProviderProfile[],
  defaultEmbeddingProviderId: '',
  rerankProviders: [] as ProviderProfile[],
  defaultRerankProviderId: '',

  // Speech
  ttsProviders: [] as ProviderProfile[],
  defaultTtsProviderId: '',
  asrProviders: [] as ProviderProfile[],
  defaultAsrProviderId: '',
  ttsSpeed: 1.0,
  ttsVolume: 1.5,
  mimoTtsCloneSample: '',
  mimoTtsCloneSampleName: '',

  // Speech settings of older versions, migrated into the lists above.
  ttsProvider: 'mimo',
  minimaxVoice: '',
  minimaxModel: 'speech-2.8-hd',
  mimoTtsModel: 'mimo-v2.5-tts',
  mimoTtsVoice: 'mimo_default',
  mimoTtsVoiceDesignPrompt: '',
  openaiTtsModel: 'tts-1',
  openaiTtsVoice: 'alloy',
  dashscopeTtsModel: 'qwen3-tts-flash',
  dashscopeTtsVoice: 'Cherry',
  asrProvider: '',
  dashscopeAsrModel: 'qwen3-asr-flash',
  mimoAsrModel: 'mimo-v2.5-asr',
  /** Whether everything that older versions stored has been migrated. */
  ttsProviderMigrated: false,
  asrProviderMigrated: false,
  mimoCredsSplitMigrated: false as false | number,
  asrKeySplitMigrated: false as false | number,

  // What the persona may do
  agentAccess: 'strict',
  agentPhoneEnabled: true,
  agentBackend: '',
  agentBrowserEnabled: false,
  agentFolderUri: '',
  agentFolderName: '',
  mcpServers: [] as McpServerConfig[],
  tavilySearchEnabled: false,
  searchProvider: DEFAULT_SEARCH_PROVIDER,
  searchCustomAuth: 'bearer',
  searchCustomAuthHeader: 'Authorization',
  searchCustomBody: '',
  searchCustomResultsPath: '',
  tavilyMaxResults: 5,
  tavilySearchDepth: 'basic',

  announcementAgreed: false,
};

/** All settings in one flat record. In memory it includes the API keys, which are stored separately. */
export type Settings = typeof defaults & {
  settingsVersion?: number;
  /** A copy of `defaultChatModel.providerId`, for older versions. */
  defaultChatProviderId?: string;
};

export const DEFAULT_SETTINGS: Readonly<Settings> = Object.freeze(defaults);

export function freshSettings(): Settings {
  return structuredClone(defaults);
}
