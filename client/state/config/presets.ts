/** Presets for new providers of speech, embedding and rerank. */
import { ASR_TEMPLATES, type SpeechTemplate, TTS_TEMPLATES } from '../../../common/service-settings.ts';
import { ADDRESSES, chatUrl } from '../../../common/services.ts';

/**
 * Taken from the template, since the preset of a service with a fixed URL has an empty base URL.
 */
export const MINIMAX_TTS_HTTP = TTS_TEMPLATES.minimax.url;
export const DASHSCOPE_SYNC_URL = TTS_TEMPLATES.dashscope.url;

export interface ProtocolPreset {
  id: string;
  name: string;
  /** The base URL with its version, such as "/v1". Empty for a service with a fixed URL. */
  baseUrl: string;
  model: string;
  voice?: string;
  /**
   * Presets made from templates have it set to true or false. Those for embedding and rerank leave
   * it out, so undefined doesn't mean a fixed URL.
   */
  editableBaseUrl?: boolean;
  hint: string;
}

type PresetTexts = Omit<ProtocolPreset, 'id' | 'baseUrl' | 'editableBaseUrl'>;

/** Presets for the templates of the table that page and server share, which knows their addresses. */
const presetsAt = <Id extends string>(
  templates: Readonly<Record<Id, SpeechTemplate>>,
  texts: Readonly<Record<NoInfer<Id>, PresetTexts>>,
): readonly ProtocolPreset[] =>
  Object.entries<SpeechTemplate>(templates).map(([id, { url, isFixed = false }]) => {
    // A template without `isFixed` counts as editable and keeps its URL. The cast is needed
    // because `Object.entries` types its keys as plain strings.
    return { id, baseUrl: isFixed ? '' : url, editableBaseUrl: !isFixed, ...texts[id as Id] };
  });

/**
 * The ids come from the templates alone, because of `NoInfer`: a template without texts here
 * doesn't compile. The order of the presets is that of the templates, too.
 */
export const TTS_PROTOCOL_PRESETS = presetsAt(TTS_TEMPLATES, {
  mimo: {
    name: 'MiMo TTS（小米）',
    model: 'mimo-v2.5-tts',
    voice: 'mimo_default',
    hint: 'OpenAI 兼容聊天端点承载语音生成，认证头是 api-key；凭据与 MiMo 语音输入各自独立。',
  },
  minimax: {
    name: 'MiniMax（克隆音色）',
    model: 'speech-2.8-hd',
    voice: '',
    hint: '端点固定为 MiniMax 官方 t2a_v2，只需填 Key、模型与克隆音色 ID。',
  },
  dashscope: {
    name: '阿里千问 Qwen-TTS',
    model: 'qwen3-tts-flash',
    voice: 'Cherry',
    hint: '端点固定为 DashScope 多模态生成接口。',
  },
  'openai-tts': {
    name: 'OpenAI 兼容 TTS',
    model: 'tts-1',
    voice: 'alloy',
    hint: '任何提供 /audio/speech 的服务都选这个。',
  },
});

/**
 * An id is unique only within its list: "mimo" is also among the presets for speech output.
 */
export const ASR_PROTOCOL_PRESETS = presetsAt(ASR_TEMPLATES, {
  aliyun: {
    name: '阿里百炼',
    model: 'qwen3-asr-flash',
    hint: '这里的 Key 与语音输出的 DashScope Key 各自独立。',
  },
  mimo: {
    name: '小米 MiMo',
    model: 'mimo-v2.5-asr',
    hint: '凭据与 MiMo 语音输出各自独立。',
  },
});

/**
 * Freezing protects the list, but not the preset objects in it.
 */
export const EMBEDDING_PROTOCOL_PRESETS: readonly ProtocolPreset[] = Object.freeze([
  {
    id: 'openai-compatible',
    name: 'OpenAI 兼容 /embeddings',
    baseUrl: chatUrl('siliconflow'),
    model: 'bge-m3',
    hint: '任何提供 /embeddings 的服务都选这个，接口地址要写到版本段。',
  },
]);

export const RERANK_PROTOCOL_PRESETS: readonly ProtocolPreset[] = Object.freeze([
  {
    id: 'rerank',
    name: '通用 /rerank',
    baseUrl: `${ADDRESSES.jina}/v1`,
    model: 'jina-reranker-v2-base-multilingual',
    hint: 'Jina、Cohere、硅基流动都是这种接口，接口地址要写到版本段。',
  },
]);
