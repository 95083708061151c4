import { ClientApiError } from '../base/errors/client-api-error.ts';
import { connectionGap, type Gap } from '../base/gap.ts';
import { state } from '../state/app-state.ts';
import { wireFormatOf } from './chat/formats.ts';
import { CHAT_TIMEOUT_DEFAULT_MS, CHAT_TIMEOUT_THINKING_MS, resolveOutputTokenLimit } from './chat/limits.ts';
import { systemText } from './chat/messages.ts';
import { requestChat } from './chat/request.ts';
import { activeChatSettings } from './models/pairs.ts';
import { freshReplyInfo, type ChatCallOptions, type ChatTarget, type RequestMessage } from './types.ts';

/**
 * Asks a chat model, by default the default one, and returns its visible reply. All of the page's chat requests go
 * through here, except those that describe a picture (`roleplay/vision.ts`).
 */
export async function callChatAPI(
  messages: RequestMessage[],
  options: ChatCallOptions = {},
  target: ChatTarget = activeChatSettings(),
): Promise<string> {
  const wire = wireOf(target);
  const merged = mergeLeadingSystemMessages(messages);
  // Callers reuse the record and expect only what this call reports.
  if (options.replyInfo) Object.assign(options.replyInfo, freshReplyInfo());
  if (target.missing === 'provider')
    throw new ClientApiError('APP_KEY_MISSING', '还没有对话服务：先在 设置 → 模型 → 对话 里点「＋新增」添加一家', {
      provider: { kind: 'chat', id: '' },
    });
  if (target.missing === 'model')
    throw new ClientApiError(
      'REQUEST_FAILED',
      '还没有可以对话的模型。请到 设置 → 模型 → 我的模型，给提供商添加一个模型。',
      { gap: 'model', provider: { kind: 'chat', id: state.settings.chatProviders[0]?.id ?? '' } },
    );

  const maxTokens = outputLimitFor(target, options.maxTokens);
  const timeoutMs = options.timeoutMs ?? (options.thinking ? CHAT_TIMEOUT_THINKING_MS : CHAT_TIMEOUT_DEFAULT_MS);
  const roles = merged.map((message) => message.role).join(',');
  console.info(`[Chat] ${wire.id} 发送 ${merged.length} 条：${roles}，输出上限 ${maxTokens ?? '服务商默认'}`);
  try {
    return await requestChat(wire, merged, { ...options, maxTokens, timeoutMs }, target);
  } catch (error) {
    // Later, nobody knows which of the user's models was asked.
    if (error instanceof ClientApiError && target.providerId)
      error.provider ??= { kind: 'chat', id: target.providerId };
    throw error;
  }
}

/** The limit that is sent when a caller requests this one; null for the provider's default. */
export function outputLimitFor(target: ChatTarget, requested?: number | null): number | null {
  return resolveOutputTokenLimit(target.model, requested, wireOf(target).needs.includes('max_tokens'));
}

const wireOf = ({ apiFormat }: ChatTarget) => wireFormatOf(apiFormat.toLowerCase());

/** The required setting that a chat model lacks; null when it is complete. */
export const chatGap = ({ apiKey, baseUrl }: ChatTarget): Gap | null => connectionGap(apiKey, baseUrl);

/** One system message in place of several at the start: many gateways accept only one, and only there. */
export function mergeLeadingSystemMessages(messages: RequestMessage[]): RequestMessage[] {
  const firstOther = messages.findIndex((message) => message.role !== 'system');
  const end = firstOther < 0 ? messages.length : firstOther;
  if (end < 2) return messages;
  return [{ role: 'system', content: systemText(messages.slice(0, end)) }, ...messages.slice(end)];
}
