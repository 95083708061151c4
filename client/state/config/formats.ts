import { ADDRESSES, chatUrl } from '../../../common/services.ts';
import { lookupTable } from '../../base/json.ts';

export const DEEPSEEK_DIRECT_BASE_URL = chatUrl('deepseek');

/** The wire formats of chat requests. */
export const CHAT_API_FORMATS = Object.freeze({
  'openai-compatible': {
    label: 'OpenAI 兼容',
    defaultBaseUrl: DEEPSEEK_DIRECT_BASE_URL,
    defaultModel: 'deepseek-chat',
  },
  'openai-responses': { label: 'OpenAI 官方', defaultBaseUrl: chatUrl('openai'), defaultModel: 'gpt-4.1-mini' },
  anthropic: {
    label: 'Anthropic Claude',
    defaultBaseUrl: ADDRESSES.anthropic,
    defaultModel: 'claude-sonnet-4-20250514',
  },
});

export type ChatApiFormat = keyof typeof CHAT_API_FORMATS;

export const DEFAULT_CHAT_FORMAT: ChatApiFormat = 'openai-compatible';

export function isChatFormat(value: unknown): value is ChatApiFormat {
  return typeof value === 'string' && Object.hasOwn(CHAT_API_FORMATS, value);
}

/** The value as a wire format. Any other value becomes the format that most services support. */
export const chatFormatOf = (value: unknown): ChatApiFormat => (isChatFormat(value) ? value : DEFAULT_CHAT_FORMAT);

/** The names that older versions gave to formats. */
export const LEGACY_API_FORMAT_ALIASES = lookupTable<ChatApiFormat>({
  openai: 'openai-compatible',
  dashscope: 'openai-compatible',
  ollama: 'openai-compatible',
  gemini: 'openai-compatible',
});

/** Base URLs that older versions stored, with the ones that the OpenAI-compatible API needs. */
export const LEGACY_BASE_URL_REWRITE = lookupTable({
  [`${ADDRESSES.gemini}/v1beta`]: chatUrl('gemini'),
  'http://127.0.0.1:11434': 'http://127.0.0.1:11434/v1',
});
