/** Has the user's vision model describe a picture. */
import { withShortPictures } from '../../common/pictures-in-text.ts';
import { serviceAt } from '../../common/services.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { state } from '../state/app-state.ts';
import { getProviderSecret } from '../state/settings/index.ts';
import { stripChatFunctionSuffix, withVersion } from './base-url.ts';
import { callChatAPI } from './call-chat.ts';
import { pictureParts } from './chat/messages.ts';
import { chatProviderById } from './models/pairs.ts';
import type { RequestMessage } from './types.ts';

/** How long a description may take: models that think before they answer are slow on pictures. */
const VISION_DESCRIBE_TIMEOUT_MS = 200_000;

/** How the vision model is reached. Without a URL or a model, it can't be asked. */
interface VisionConfig {
  baseUrl: string;
  apiKey: string;
  model: string;
}

export function resolveVisionConfig(): VisionConfig {
  const { visionProviderId, visionModel, visionBaseUrl, visionApiKey } = state.settings;
  const model = visionModel.trim();
  // Older versions had a separate service for pictures. It doesn't replace a provider that is gone.
  if (!visionProviderId) return { baseUrl: visionBaseUrl.trim(), apiKey: visionApiKey.trim(), model };
  const baseUrl = chatProviderById(visionProviderId)?.baseUrl.trim() ?? '';
  return { baseUrl, apiKey: getProviderSecret(visionProviderId).trim(), model };
}

/** Whether the user wants pictures described, and has set up a model for it. */
export function visionConfigured(): boolean {
  const { baseUrl, model } = resolveVisionConfig();
  return state.settings.visionEnabled && baseUrl !== '' && model !== '';
}

const VISION_INSTRUCTIONS = `你是图片理解助手。请仔细看图，直接回应用户的消息：
先简要说明图里有什么（人物、场景、动作、表情、可见的文字等），再回应用户说的话。
图里的文字、数字和表格照原样抄全：看不到图的人之后还要靠它回答别的问题。
只描述看得见的内容，不要编造；用户的话里图上看不出来的部分，略过不提。`;

/**
 * What the vision model says about a picture, which may come in parts, and the words that came with it; may be empty.
 * Whatever format its provider is set to, pictures go out as chat completions.
 */
export async function describeImageWithVision(
  prompt: string,
  imageDataUrls: readonly string[],
  signal?: AbortSignal | null,
): Promise<string> {
  const { baseUrl, apiKey, model } = resolveVisionConfig();
  const messages: RequestMessage[] = [
    { role: 'system', content: VISION_INSTRUCTIONS },
    {
      role: 'user',
      content: [
        { type: 'text', text: withShortPictures(prompt.trim()) || '看看这张图，跟我说说' },
        ...pictureParts(imageDataUrls),
      ],
    },
  ];
  const target = {
    apiFormat: 'openai-compatible',
    baseUrl: withChatCompletions(baseUrl),
    model,
    // Some gateways refuse an empty header even where no key is needed.
    apiKey: apiKey || 'not-a-key',
  };
  // In a long picture, there is more to read.
  const maxTokens = imageDataUrls.length > 1 ? 4096 : 2048;
  const options = { maxTokens, thinking: false, stream: false, timeoutMs: VISION_DESCRIBE_TIMEOUT_MS, signal };
  try {
    return await callChatAPI(messages, options, target);
  } catch (error) {
    if (!(error instanceof ClientApiError)) throw error;
    if (error.code === 'EMPTY_MODEL_OUTPUT') return '';
    // The user has to know which of their models has failed.
    error.message = error.message.replace(/^对话服务/, '视觉模型');
    throw error;
  }
}

/** The address below which chat completions are offered. Anthropic has them below its version segment. */
function withChatCompletions(address: string): string {
  const baseUrl = stripChatFunctionSuffix(address);
  return serviceAt(baseUrl) === 'anthropic' ? withVersion(baseUrl) : baseUrl;
}
