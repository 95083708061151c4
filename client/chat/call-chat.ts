import { connectionGap, type Gap } from '../base/gap.ts';
import { state } from '../state/app-state.ts';
import {
  CHAT_TIMEOUT_DEFAULT_MS,
  CHAT_TIMEOUT_THINKING_MS,
  resolveOutputTokenLimit,
} from '../state/config/chat-limits.ts';
import { chatFormatOf, type ChatApiFormat } from '../state/config/formats.ts';
import { activeChatSettings } from './models/pairs.ts';
import { belongsTo } from './models/vendor.ts';
import { ChatProviders } from './providers/index.ts';
import { systemText } from './providers/system-text.ts';
import { freshReplyInfo, type ChatCallOptions, type ChatRequestSettings, type RequestMessage } from './types.ts';

/**
 * Asks a chat model and gives its visible reply; every chat request of the client goes through
 * here. Without settings it is the default model that answers.
 */
export async function callChatAPI(
  messages: RequestMessage[],
  options: ChatCallOptions = {},
  settings?: ChatRequestSettings | null,
): Promise<string> {
  const target = withDashscopeKey(settings ?? activeChatSettings());
  const format = getChatApiFormat(target);
  const merged = mergeLeadingSystemMessages(messages);
  // Callers use one record for several calls and read only what the last one reported.
  if (options.replyInfo) Object.assign(options.replyInfo, freshReplyInfo());

  const maxTokens = outputLimitFor(target, options.maxTokens);
  const timeoutMs = options.timeoutMs ?? (options.thinking ? CHAT_TIMEOUT_THINKING_MS : CHAT_TIMEOUT_DEFAULT_MS);
  const roles = merged.map((message) => message.role).join(',');
  console.info(`[Chat] ${format} 发送 ${merged.length} 条：${roles}，输出上限 ${maxTokens ?? '服务商默认'}`);
  return ChatProviders.forFormat(format)(merged, { ...options, maxTokens, timeoutMs }, target);
}

/** How long a reply of this model may get when so much is asked for. */
export function outputLimitFor(target: ChatRequestSettings, requested?: number | null): number | null {
  return resolveOutputTokenLimit(target.model, requested, getChatApiFormat(target) === 'anthropic');
}

export function getChatApiFormat({ apiFormat }: { apiFormat: string } = state.settings): ChatApiFormat {
  return chatFormatOf(apiFormat.toLowerCase());
}

/** What a chat model can't be asked without; null when it has all. */
export function chatGap(settings: ChatRequestSettings): Gap | null {
  const { apiKey, baseUrl } = withDashscopeKey(settings);
  return connectionGap(apiKey, baseUrl);
}

/** DashScope chats with the key that its speech services have, unless it got one of its own. */
function withDashscopeKey(settings: ChatRequestSettings): ChatRequestSettings {
  const lendsKey = !settings.apiKey.trim() && belongsTo('dashscope', settings.baseUrl);
  return lendsKey ? { ...settings, apiKey: settings.dashscopeApiKey } : settings;
}

/** One system message in place of several at the start: many gateways accept only one, and only there. */
export function mergeLeadingSystemMessages(messages: RequestMessage[]): RequestMessage[] {
  const firstOther = messages.findIndex((message) => message.role !== 'system');
  const end = firstOther < 0 ? messages.length : firstOther;
  if (end < 2) return messages;
  return [{ role: 'system', content: systemText(messages.slice(0, end)) }, ...messages.slice(end)];
}
