/** Another model for one that is gone: which one, and where it takes its place. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { uniqueBy } from '../../base/unique.ts';
import { state } from '../../state/app-state.ts';
import { releaseConversations } from '../../state/conversations.ts';
import type { ChatModelPair } from '../../state/records.ts';
import { isRefused } from '../chat/terms.ts';
import type { ChatTarget } from '../types.ts';
import { closestModel } from './closest-model.ts';
import { fetchOfferedModels, useOf } from './model-list.ts';
import { chatModelKey, chatProviderById } from './pairs.ts';

/** Whether a service has refused a request because it doesn't have the model. */
export const isModelGone = (failure: unknown): failure is ClientApiError =>
  failure instanceof ClientApiError && failure.code === 'MODEL_NOT_FOUND';

/** The chat model of the service that comes closest to the target's; empty if its list can't be had or holds no other. */
export async function findSuccessor({ baseUrl, apiKey, apiFormat, model }: ChatTarget): Promise<string> {
  const offered = await fetchOfferedModels(baseUrl, apiKey, apiFormat).catch((error: Error) => {
    console.warn('[Chat] 没能取得模型列表，无法推荐别的模型：', error.message);
    return [];
  });
  const others = offered.flatMap(({ name, use }) =>
    use === 'chat' && name !== model && !isRefused({ baseUrl, model: name }) ? name : [],
  );
  return closestModel(model, others) ?? '';
}

/**
 * Adds a model to those that the user can choose. It takes the place of those that its service has refused. The caller
 * saves the settings.
 */
export function tickModel(providerId: string, model: string) {
  const provider = chatProviderById(providerId);
  if (!provider) return;
  provider.selectedModels = [...new Set([...(provider.selectedModels ?? []), model])];
  if (useOf(model) !== 'chat') return;
  const { baseUrl } = provider;
  const isGone = (pair: ChatModelPair) => pair.providerId === providerId && isRefused({ baseUrl, model: pair.model });
  replaceChatModels(isGone, { providerId, model });
}

/**
 * Has all references to models that are gone name their successor. Without one, they are cleared, and conversations
 * that used such a model follow the default again. The caller saves the settings.
 */
export function replaceChatModels(isGone: (pair: ChatModelPair) => boolean, successor: ChatModelPair | null = null) {
  const { settings } = state;
  const { providerId, model } = successor ?? { providerId: '', model: '' };
  const fallbacks = settings.fallbackChatModels.flatMap((pair) => (isGone(pair) ? (successor ?? []) : pair));
  // The successor may be in the chain already.
  settings.fallbackChatModels = uniqueBy(fallbacks, chatModelKey);
  if (isGone(settings.defaultChatModel)) settings.defaultChatModel = { providerId, model };
  if (settings.memoryModelPair && isGone(settings.memoryModelPair)) settings.memoryModelPair = successor;
  if (isGone({ providerId: settings.visionProviderId, model: settings.visionModel }))
    Object.assign(settings, { visionProviderId: providerId, visionModel: model });
  releaseConversations(({ modelPair }) => Boolean(modelPair && isGone(modelPair)), { modelPair: successor });
}
