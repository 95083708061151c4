/** Presets for new providers of speech, embedding and rerank. */
import { ADDRESSES } from '../../../common/services.ts';

export const MINIMAX_TTS_HTTP = `${ADDRESSES.minimax}/v1/t2a_v2`;
export const DASHSCOPE_SYNC_URL = `${ADDRESSES.dashscope}/api/v1/services/aigc/multimodal-generation/generation`;

export interface ProtocolPreset {
  id: string;
  name: string;
  /** The base URL with its version, such as "/v1". Empty for a service with a fixed URL. */
  baseUrl: string;
  model: string;
  voice?: string;
  editableBaseUrl?: boolean;
  hint: string;
}

export const TTS_PROTOCOL_PRESETS: readonly ProtocolPreset[] = Object.freeze([
  {
    id: 'mimo',
    name: 'MiMo TTS（小米）',
    baseUrl: ADDRESSES.mimo,
    model: 'mimo-v2.5-tts',
    voice: 'mimo_default',
    editableBaseUrl: true,
    hint: 'OpenAI 兼容聊天端点承载语音生成，认证头是 api-key；凭据与 MiMo 语音输入各自独立。',
  },
  {
    id: 'minimax',
    name: 'MiniMax（克隆音色）',
    baseUrl: '',
    model: 'speech-2.8-hd',
    voice: '',
    editableBaseUrl: false,
    hint: '端点固定为 MiniMax 官方 t2a_v2，只需填 Key、模型与克隆音色 ID。',
  },
  {
    id: 'dashscope',
    name: '阿里千问 Qwen-TTS',
    baseUrl: '',
    model: 'qwen3-tts-flash',
    voice: 'Cherry',
    editableBaseUrl: false,
    hint: '端点固定为 DashScope 多模态生成接口。',
  },
  {
    id: 'openai-tts',
    name: 'OpenAI 兼容 TTS',
    baseUrl: `${ADDRESSES.openai}/v1`,
    model: 'tts-1',
    voice: 'alloy',
    editableBaseUrl: true,
    hint: '任何提供 /audio/speech 的服务都选这个。',
  },
]);

export const ASR_PROTOCOL_PRESETS: readonly ProtocolPreset[] = Object.freeze([
  {
    id: 'aliyun',
    name: '阿里百炼',
    baseUrl: DASHSCOPE_SYNC_URL,
    model: 'qwen3-asr-flash',
    editableBaseUrl: true,
    hint: '这里的 Key 与语音输出的 DashScope Key 各自独立。',
  },
  {
    id: 'mimo',
    name: '小米 MiMo',
    baseUrl: ADDRESSES.mimo,
    model: 'mimo-v2.5-asr',
    editableBaseUrl: true,
    hint: '凭据与 MiMo 语音输出各自独立。',
  },
]);

export const EMBEDDING_PROTOCOL_PRESETS: readonly ProtocolPreset[] = Object.freeze([
  {
    id: 'openai-compatible',
    name: 'OpenAI 兼容 /embeddings',
    baseUrl: `${ADDRESSES.siliconflow}/v1`,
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
