import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { state } from '../../state/app-state.ts';
import { ROLEPLAY_OUTPUT_TOKEN_LIMITS } from '../../state/config/chat-limits.ts';
import { callChatAPI } from '../call-chat.ts';
import { buildLayeredRoleplayMessages, buildLegacyRoleplayMessages } from '../prompt/index.ts';
import { ROLEPLAY_PROMPT_STRUCTURE_MODE } from '../prompt/texts.ts';
import type { ChatRequestSettings, RequestMessage } from '../types.ts';
import { withChatDeadline } from './deadline.ts';
import type { RoleplayCallOptions } from './options.ts';
import { chatSamplingOpts } from './sampling.ts';

const CHAT_CALL_HARD_DEADLINE_MS = 8 * 60 * 1000;

export const buildRoleplayMessages =
  ROLEPLAY_PROMPT_STRUCTURE_MODE === 'legacy-v1' ? buildLegacyRoleplayMessages : buildLayeredRoleplayMessages;

/** One request of a role-play call. */
export async function askModel(
  messages: RequestMessage[],
  options: RoleplayCallOptions,
  model: ChatRequestSettings,
): Promise<string> {
  const { includeVoiceJp, imageDataUrl, maxTokens, onDelta, tools, replyInfo, deadlineMs = CHAT_CALL_HARD_DEADLINE_MS } = options;
  const { thinkingMode: thinking, thinkingEffort } = state.settings;
  const limits = ROLEPLAY_OUTPUT_TOKEN_LIMITS;
  const request = {
    thinking,
    thinkingEffort,
    ...chatSamplingOpts(),
    maxTokens: maxTokens || (includeVoiceJp ? limits.withVoice : limits.text),
    onDelta,
    tools,
    replyInfo,
  };
  try {
    return await withChatDeadline((signal) => callChatAPI(messages, { ...request, signal }, model), deadlineMs, options.signal);
  } catch (error) {
    if (imageDataUrl && error instanceof ClientApiError) error.imageHint = true;
    throw error;
  }
}
