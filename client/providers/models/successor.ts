/** Another model of the same service for a conversation whose own one is gone. */
import { state } from '../../state/app-state.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatModelPair, Conversation } from '../../state/records.ts';
import { persistSettings } from '../../state/settings/index.ts';
import type { ChatTarget } from '../types.ts';
import { closestModel } from './closest-model.ts';
import { fetchOfferedModels } from './model-list.ts';
import { chatProviderById, conversationChatSettings } from './pairs.ts';

/** The chat model of the service that comes closest to the target's; empty if its list can't be had or holds no other. */
export async function findSuccessor({ baseUrl, apiKey, apiFormat, model }: ChatTarget): Promise<string> {
  const offered = await fetchOfferedModels(baseUrl, apiKey, apiFormat).catch((error: Error) => {
    console.warn('[Chat] 没能取得模型列表，无法推荐别的模型：', error.message);
    return [];
  });
  const others = offered.flatMap(({ name, use }) => (use === 'chat' && name !== model ? name : []));
  return closestModel(model, others) ?? '';
}

/** Has the model answer in place of the conversation's: there, if it has one of its own, and else everywhere by default. */
export function switchChatModel(conversation: Conversation, pair: ChatModelPair) {
  const provider = chatProviderById(pair.providerId);
  if (!provider) return;
  // Only ticked models can be chosen, and stay chosen when the settings are saved.
  provider.selectedModels = [...new Set([...(provider.selectedModels ?? []), pair.model])];
  if (conversationChatSettings(conversation)) {
    conversation.modelPair = pair;
    saveConversations();
  } else state.settings.defaultChatModel = pair;
  persistSettings();
}
