/** Which model a request goes to. Users point to a model by its provider and its name. */
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { DEFAULT_CHAT_FORMAT, isChatFormat } from '../../state/config/formats.ts';
import type { ChatModelPair, Conversation, ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import type { ChatRequestSettings } from '../types.ts';

export function chatProviderById(id: string): ProviderProfile | null {
  return state.settings.chatProviders.find((provider) => provider.id === id) ?? null;
}

/** The pair when its provider exists, else null. The model may be any name, ticked or not. */
export function validChatModelPair(pair: ChatModelPair | null | undefined): ChatModelPair | null {
  const model = pair?.model?.trim();
  return pair && model && chatProviderById(pair.providerId) ? { providerId: pair.providerId, model } : null;
}

/** The settings of one request. Address and key are the provider's own, even if empty: no key may go to another's address. */
export function chatProviderToSettings(provider: ProviderProfile, model: string): ChatRequestSettings {
  const { settings } = state;
  return {
    ...settings,
    providerId: provider.id,
    apiFormat: isChatFormat(provider.apiFormat) ? provider.apiFormat : settings.apiFormat || DEFAULT_CHAT_FORMAT,
    baseUrl: provider.baseUrl.trim(),
    model: model.trim() || provider.model.trim() || settings.model,
    apiKey: getProviderSecret(provider.id),
  };
}

/** The settings of a pair; null when it points nowhere, for instance after its provider was deleted. */
function pairSettings(pair: ChatModelPair | null | undefined): ChatRequestSettings | null {
  const valid = validChatModelPair(pair);
  return valid && chatProviderToSettings(chatProviderById(valid.providerId)!, valid.model);
}

/** The default chat model; without one, the single configuration of older versions. */
export function activeChatSettings(): ChatRequestSettings {
  return pairSettings(state.settings.defaultChatModel) ?? state.settings;
}

/** The conversation's own model; null when it follows the default. */
export function conversationChatSettings(conversation: Conversation | null | undefined): ChatRequestSettings | null {
  return pairSettings(conversation?.modelPair);
}

export function memoryChatSettings(): ChatRequestSettings {
  return pairSettings(state.settings.memoryModelPair) ?? activeChatSettings();
}

/**
 * The models to try after the one that a conversation asks first, in the user's order. Where that was
 * the conversation's own, the default comes before the others. Who has chosen no fallback gets none.
 */
export function fallbackChatChainSettings(conversation?: Conversation | null): ChatRequestSettings[] {
  const { fallbackChatModels, defaultChatModel } = state.settings;
  const keyOf = (pair: ChatModelPair) => chatModelKey(validChatModelPair(pair));
  const own = validChatModelPair(conversation?.modelPair);
  const chain = [...fallbackChatModels];
  if (own && chain.length > 0 && !chain.map(keyOf).includes(keyOf(defaultChatModel))) chain.unshift(defaultChatModel);
  return chain
    .filter((pair) => keyOf(pair) !== keyOf(own ?? defaultChatModel))
    .flatMap((pair) => pairSettings(pair) ?? []);
}

/** The name of the conversation's own model, empty when it follows the default. */
export function effectiveConversationModel(conversation: Conversation | null = getCurrentConversation()): string {
  return validChatModelPair(conversation?.modelPair)?.model ?? '';
}

// Selects name a pair by its provider's id and its model, joined by a bar.

export const chatModelKey = (pair?: ChatModelPair | null) => `${pair?.providerId ?? ''}|${pair?.model ?? ''}`;

export function parseChatModelKey(key: string): ChatModelPair {
  const bar = key.indexOf('|');
  return bar < 0 ? { providerId: '', model: '' } : { providerId: key.slice(0, bar), model: key.slice(bar + 1) };
}

export const UNNAMED_PROVIDER = '未命名';

export const providerName = (provider: ProviderProfile | null) => provider?.name.trim() || UNNAMED_PROVIDER;

export const chatModelLabel = (provider: ProviderProfile | null, model: string) =>
  `${providerName(provider)} · ${model || '未选模型'}`;

/** Every model that the user has ticked, in the order of the list. */
export function chatModelPairOptions(): { key: string; label: string }[] {
  return state.settings.chatProviders.flatMap((provider) =>
    (provider.selectedModels ?? []).map((model) => ({
      key: chatModelKey({ providerId: provider.id, model }),
      label: chatModelLabel(provider, model),
    })),
  );
}
