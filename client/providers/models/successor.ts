/** Another model for one that is gone: which one, and where it takes its place. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { uniqueBy } from '../../base/unique.ts';
import { state } from '../../state/app-state.ts';
import { releaseConversations } from '../../state/conversations.ts';
import type { ChatModelPair } from '../../state/records.ts';
import type { ChatTarget } from '../types.ts';
import { closestModel } from './closest-model.ts';
import { fetchOfferedModels, useOf } from './model-list.ts';
import { chatModelKey, chatProviderById } from './pairs.ts';

/** Whether a service has refused a request because it doesn't have the model. */
export const isModelGone = (failure: unknown): failure is ClientApiError =>
  failure instanceof ClientApiError && failure.code === 'MODEL_NOT_FOUND';

/** A relay says the same of a model that only has a bad moment. */
const REFUSED_FOR_MS = 10 * 60_000;

/** When the user was told of each model that its service refuses it. */
const refused = new Map<string, number>();

const isRefused = (pair: ChatModelPair) => Date.now() - (refused.get(chatModelKey(pair)) ?? -Infinity) < REFUSED_FOR_MS;

/** To be called when the user has read that the service doesn't have a model for them, or when the model has answered. */
export function noteRefusal({ providerId = '', model }: ChatTarget, isGone: boolean) {
  if (isGone) refused.set(chatModelKey({ providerId, model }), Date.now());
  else refused.delete(chatModelKey({ providerId, model }));
}

/** The chat model of the service that comes closest to the target's; empty if its list can't be had or holds no other. */
export async function findSuccessor({
  providerId = '',
  baseUrl,
  apiKey,
  apiFormat,
  model,
}: ChatTarget): Promise<string> {
  const offered = await fetchOfferedModels(baseUrl, apiKey, apiFormat).catch((error: Error) => {
    console.warn('[Chat] 没能取得模型列表，无法推荐别的模型：', error.message);
    return [];
  });
  const others = offered.flatMap(({ name, use }) =>
    use === 'chat' && name !== model && !isRefused({ providerId, model: name }) ? name : [],
  );
  return closestModel(model, others) ?? '';
}

/**
 * Adds a model to those that the user can choose. It takes the place of those that the user knows to be refused. The caller
 * saves the settings.
 */
export function tickModel(providerId: string, model: string) {
  const provider = chatProviderById(providerId);
  if (!provider) return;
  provider.selectedModels = [...new Set([...(provider.selectedModels ?? []), model])];
  if (useOf(model) !== 'chat') return;
  replaceChatModels((pair) => pair.providerId === providerId && isRefused(pair), { providerId, model });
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
