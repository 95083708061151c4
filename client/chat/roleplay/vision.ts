import { postJsonFromDevice, throwProviderResponseError } from '../../platform/egress/index.ts';
import { state } from '../../state/app-state.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { getChatBaseUrl, stripChatFunctionSuffix, withVersion } from '../models/base-url.ts';
import { chatProviderById } from '../models/pairs.ts';
import { belongsTo } from '../models/vendor.ts';
import { stripThinkTags } from '../thoughts.ts';
import type { RequestMessage } from '../types.ts';

/** Longer than for other requests: models that think before they answer are slow on pictures. */
const VISION_DESCRIBE_TIMEOUT_MS = 200_000;

/** The model that looks at pictures for the persona's model. Without an address or a model there is none. */
export interface VisionConfig {
  baseUrl: string;
  apiKey: string;
  model: string;
}

export function resolveVisionConfig(): VisionConfig {
  const { visionProviderId, visionModel, visionBaseUrl, visionApiKey } = state.settings;
  const model = visionModel.trim();
  const provider = chatProviderById(visionProviderId);
  if (provider && model)
    return { baseUrl: provider.baseUrl.trim(), apiKey: getProviderSecret(provider.id).trim(), model };
  return { baseUrl: visionBaseUrl.trim(), apiKey: visionApiKey.trim(), model };
}

const VISION_INSTRUCTIONS = `你是图片理解助手。请仔细看图，直接回应用户的消息：
先简要说明图里有什么（人物、场景、动作、表情、可见的文字等），再回应用户说的话。
只描述看得见的内容，不要编造。`;

/** Chat completions, whatever format the provider chats in. Anthropic has them too, below its version. */
function endpointOf(address: string): string {
  const baseUrl = stripChatFunctionSuffix(getChatBaseUrl({ baseUrl: address }));
  return `${belongsTo('anthropic', baseUrl) ? withVersion(baseUrl) : baseUrl}/chat/completions`;
}

/** What the vision model says about a picture and the words that came with it; may be empty. */
export async function describeImageWithVision(
  prompt: string,
  imageDataUrl: string,
  signal?: AbortSignal | null,
): Promise<string> {
  const { baseUrl, apiKey, model } = resolveVisionConfig();
  const messages: RequestMessage[] = [
    { role: 'system', content: VISION_INSTRUCTIONS },
    {
      role: 'user',
      content: [
        { type: 'text', text: prompt.trim() || '看看这张图，跟我说说' },
        { type: 'image_url', image_url: { url: imageDataUrl } },
      ],
    },
  ];
  const result = await postJsonFromDevice(
    endpointOf(baseUrl),
    { model, messages, max_tokens: 2048 },
    // Some gateways refuse an empty header even where no key is needed.
    { Authorization: `Bearer ${apiKey || 'not-a-key'}` },
    { timeoutMs: VISION_DESCRIBE_TIMEOUT_MS, signal },
  );
  if (!result.ok) throwProviderResponseError(result, '视觉模型请求失败');
  const content = result.payload?.choices?.[0]?.message?.content;
  return typeof content === 'string' ? stripThinkTags(content) : '';
}
