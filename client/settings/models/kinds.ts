/** The five kinds of models. All differences between them are in this table. */
import type { ProviderList } from '../../../common/service-settings.ts';
import { chatUrl, type ServiceId, SERVICES } from '../../../common/services.ts';
import type { Gap, ProviderRef } from '../../base/gap.ts';
import { HAS_COMPUTER } from '../../platform/edition.ts';
import { auxiliaryGap } from '../../providers/auxiliary/targets.ts';
import { chatGap } from '../../providers/call-chat.ts';
import { chatProviders, chatProviderToSettings } from '../../providers/models/pairs.ts';
import { fittedTemplate } from '../../providers/speech/compatible.ts';
import { asrTarget } from '../../providers/speech/input.ts';
import { ttsGap } from '../../providers/speech/output-settings.ts';
import { state } from '../../state/app-state.ts';
import { CHAT_API_FORMATS, chatFormatOf } from '../../state/config/formats.ts';
import {
  ASR_PROTOCOL_PRESETS,
  EMBEDDING_PROTOCOL_PRESETS,
  RERANK_PROTOCOL_PRESETS,
  TTS_PROTOCOL_PRESETS,
  type ProtocolPreset,
} from '../../state/config/presets.ts';
import type { ProviderProfile } from '../../state/records.ts';

/** A service that the wizard offers. */
export interface ServicePreset {
  id: string;
  name: string;
  url: string;
  model: string;
  models: readonly string[];
  /** The wire format of a chat service, or the template of any other. */
  protocol: string;
  /** Whether the address can't be changed. */
  fixed?: boolean;
  hint?: string;
  /** The program on the user's own computer that offers it. */
  program?: string;
  /** What the user should set up there. */
  note?: string;
}

interface KindRow {
  name: string;
  description: string;
  /** The settings' list of providers. */
  list: ProviderList;
  /** The setting that holds the id of the provider in use. Chat has `defaultChatModel` instead. */
  inUse:
    | 'defaultAsrProviderId'
    | 'defaultTtsProviderId'
    | 'defaultEmbeddingProviderId'
    | 'defaultRerankProviderId'
    | null;
  /** A part of the ids of the kind's providers. */
  idTag: string;
  services: readonly ServicePreset[];
  /** What an address of the user's own must speak, if not every usual interface will do. */
  ownAddressNote?: string;
  /** The templates of new providers. A chat provider has a wire format instead. */
  templates: readonly ProtocolPreset[];
  protocolName(provider: ProviderProfile): string;
  /** What the provider lacks to answer; null if it is ready. */
  gap(provider: ProviderProfile): Gap | null;
  /** Whether an emptied field gets the template's value back. */
  refills: boolean;
  /** A text below the question whether to delete a provider, and another one for the provider in use. */
  deletionNote: string;
  deletionNoteInUse?: string;
  /** Whether another provider takes over when the one in use is deleted. */
  replaces: boolean;
  /** The option of using no provider. Kinds without it always use one. */
  noneLabel?: string;
}

const KEY_DELETED_NOTE = '它的 API Key 也会一并清掉。';

const nameOf = (templates: readonly ProtocolPreset[], fallback: string) => (provider: ProviderProfile) =>
  templates.find(({ id }) => id === provider.apiFormat)?.name ?? fallback;

const services = (templates: readonly ProtocolPreset[]): ServicePreset[] =>
  templates.map(({ id, name, baseUrl, model, hint, editableBaseUrl }) => {
    return {
      id,
      name,
      url: baseUrl,
      model,
      models: model ? [model] : [],
      protocol: id,
      fixed: editableBaseUrl === false,
      hint,
    };
  });

const chatService = (
  service: ServiceId,
  models: readonly string[],
  others: Partial<ServicePreset> = {},
): ServicePreset => ({
  id: service,
  name: SERVICES[service].name,
  url: chatUrl(service),
  model: models[0]!,
  models,
  protocol: 'openai-compatible',
  ...others,
});

const ownProgram = (id: string, program: string, url: string, note: string): ServicePreset => ({
  id,
  name: `${program}（本机）`,
  url,
  model: '',
  models: [],
  protocol: 'openai-compatible',
  hint: '模型在你的电脑上，不用 Key',
  program,
  note,
});

/** Programs with which users run models on their own computer. Which models there are, they say themselves. */
const OWN_PROGRAMS: readonly ServicePreset[] = [
  ownProgram(
    'ollama',
    'Ollama',
    'http://127.0.0.1:11434/v1',
    'Ollama 默认一次读得太少，装不下她的设定：请在它的设置里把「Context length」调到 16k 或更大。',
  ),
  ownProgram(
    'lmstudio',
    'LM Studio',
    'http://127.0.0.1:1234/v1',
    '在 LM Studio 里加载模型时，请把「Context Length」调到 16384 或更大，不然装不下她的设定。',
  ),
];

const CHAT_SERVICES: readonly ServicePreset[] = [
  chatService('deepseek', ['deepseek-chat', 'deepseek-reasoner']),
  chatService('siliconflow', ['Qwen/Qwen2.5-72B-Instruct', 'deepseek-ai/DeepSeek-V3'], { id: 'silicon' }),
  chatService('openai', ['gpt-4.1', 'gpt-4.1-mini', 'o4-mini'], { model: 'gpt-4.1-mini' }),
  chatService('anthropic', ['claude-sonnet-4-5', 'claude-haiku-4-5'], { protocol: 'anthropic' }),
  // Without a paid plan, there is no Pro.
  chatService('gemini', ['gemini-flash-latest', 'gemini-2.5-flash', 'gemini-2.5-pro']),
  // Users know the service by its models.
  chatService('dashscope', ['qwen-plus', 'qwen-max', 'qwen-turbo'], { id: 'qwen', name: '通义千问' }),
  chatService('mimo', ['mimo-v2.5']),
  // On a phone, these addresses are the phone's own.
  ...(HAS_COMPUTER ? OWN_PROGRAMS : []),
];

/** The kinds in the order in which all screens show them. */
const MODEL_KINDS = {
  chat: {
    name: '对话',
    description: '默认模型、失败回退、图片转述与多套提供商',
    list: 'chatProviders',
    inUse: null,
    idTag: '',
    services: CHAT_SERVICES,
    templates: [],
    protocolName: ({ apiFormat }) => CHAT_API_FORMATS[chatFormatOf(apiFormat)].label,
    gap: (provider) => chatGap(chatProviderToSettings(provider, '')),
    refills: false,
    deletionNote: '它的 API Key 与勾选的模型也会一并清掉。',
    replaces: true,
  },
  asr: {
    name: '语音转文字',
    description: '把说的话转成文字',
    list: 'asrProviders',
    inUse: 'defaultAsrProviderId',
    idTag: 'asr',
    services: services(ASR_PROTOCOL_PRESETS),
    ownAddressNote: '只支持百炼和 MiMo 的接口',
    templates: ASR_PROTOCOL_PRESETS,
    protocolName: nameOf(ASR_PROTOCOL_PRESETS, 'ASR'),
    gap: (provider) => (asrTarget(provider).key ? null : 'key'),
    refills: true,
    deletionNote: KEY_DELETED_NOTE,
    deletionNoteInUse: '它的 API Key 也会一并清掉；删除后云端语音转文字随之关闭。',
    replaces: false,
    noneLabel: '不使用云端识别',
  },
  tts: {
    name: '文字转语音',
    description: '朗读用哪家服务、什么音色',
    list: 'ttsProviders',
    inUse: 'defaultTtsProviderId',
    idTag: 'tts',
    services: services(TTS_PROTOCOL_PRESETS.map((template) => fittedTemplate(template))),
    templates: TTS_PROTOCOL_PRESETS,
    protocolName: nameOf(TTS_PROTOCOL_PRESETS, 'TTS'),
    gap: ttsGap,
    refills: true,
    deletionNote: KEY_DELETED_NOTE,
    replaces: true,
  },
  embedding: {
    name: '嵌入',
    description: '文本 → 向量（检索与记忆用）',
    list: 'embeddingProviders',
    inUse: 'defaultEmbeddingProviderId',
    idTag: 'emb',
    services: services(EMBEDDING_PROTOCOL_PRESETS),
    templates: EMBEDDING_PROTOCOL_PRESETS,
    protocolName: () => 'OpenAI 兼容 /embeddings',
    gap: auxiliaryGap,
    refills: false,
    deletionNote: KEY_DELETED_NOTE,
    replaces: true,
    noneLabel: '未启用（只按关键词召回）',
  },
  rerank: {
    name: '重排序',
    description: '按相关度给候选文档排序',
    list: 'rerankProviders',
    inUse: 'defaultRerankProviderId',
    idTag: 'rrk',
    services: services(RERANK_PROTOCOL_PRESETS),
    templates: RERANK_PROTOCOL_PRESETS,
    protocolName: () => '通用 /rerank',
    gap: auxiliaryGap,
    refills: false,
    deletionNote: KEY_DELETED_NOTE,
    replaces: true,
    noneLabel: '未启用（保持召回顺序）',
  },
} as const satisfies Readonly<Record<ProviderRef['kind'], KindRow>>;

export type ModelKind = ProviderRef['kind'];

export const KINDS = Object.keys(MODEL_KINDS) as ModelKind[];

/** A row, without the literal types of the table. */
export const kindRow = (kind: ModelKind): KindRow => MODEL_KINDS[kind];

export const modelProviderList = (kind: ModelKind): ProviderProfile[] =>
  kind === 'chat' ? chatProviders() : state.settings[MODEL_KINDS[kind].list];

export const findProvider = (kind: ModelKind, id: string) =>
  modelProviderList(kind).find((provider) => provider.id === id) ?? null;

/** Whether a model's name comes from a preset, so that the user hasn't typed it. */
export const isPresetModel = (kind: ModelKind, model: string) =>
  kindRow(kind).services.some(({ models }) => models.includes(model)) ||
  (kind === 'chat' && Object.values(CHAT_API_FORMATS).some(({ defaultModel }) => defaultModel === model));

/** The template of a provider, with what fits its address. */
export function templateOf(
  kind: ModelKind,
  { apiFormat, baseUrl }: Pick<ProviderProfile, 'apiFormat' | 'baseUrl'>,
): ProtocolPreset | null {
  const template = kindRow(kind).templates.find(({ id }) => id === apiFormat);
  return template ? fittedTemplate(template, baseUrl) : null;
}
