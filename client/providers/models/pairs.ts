/**
 * The model that a request goes to, with its address and key. Users choose a model as a pair: its provider and its
 * name.
 */
import { FIRST_PROVIDER_NAME } from '../../../common/service-settings.ts';
import { serviceAt } from '../../../common/services.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { DEFAULT_CHAT_FORMAT, isChatFormat } from '../../state/config/formats.ts';
import type { ChatModelPair, Conversation, ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import type { ChatTarget } from '../types.ts';

/** The chat providers that the user has set up. */
export const chatProviders = (): ProviderProfile[] =>
  state.settings.chatProviders.filter((provider) => !isPlaceholder(provider));

/**
 * Whether a provider is the one that a new page makes, and has never had a key. Nobody has chosen its service, so the key
 * that the user has may be for another. A merge, which deletes such a provider, is stricter
 * (`server/backup/own-services.ts`).
 */
const isPlaceholder = ({ id, name, baseUrl }: ProviderProfile) =>
  name === FIRST_PROVIDER_NAME && state.settings.chatProviderKeys[id] === '' && serviceAt(baseUrl) !== null;

export const chatProviderById = (id: string): ProviderProfile | null =>
  chatProviders().find((provider) => provider.id === id) ?? null;

/** The pair if its provider exists, else null. The model need not be among those that the user has ticked. */
function validChatModelPair(pair: ChatModelPair | null | undefined): ChatModelPair | null {
  const model = pair?.model?.trim();
  return pair && model && chatProviderById(pair.providerId) ? { providerId: pair.providerId, model } : null;
}

/**
 * A provider's model as the target of requests. URL and key are the provider's own, even if empty: a key must never go
 * to another provider's host.
 */
export function chatProviderToSettings(provider: ProviderProfile, model: string): ChatTarget {
  const { settings } = state;
  return {
    providerId: provider.id,
    apiFormat: isChatFormat(provider.apiFormat) ? provider.apiFormat : settings.apiFormat || DEFAULT_CHAT_FORMAT,
    baseUrl: provider.baseUrl.trim(),
    model: model.trim() || provider.model.trim() || settings.model,
    apiKey: getProviderSecret(provider.id),
  };
}

/** The target of a pair; null when the pair is invalid, for instance after its provider was deleted. */
function pairTarget(pair: ChatModelPair | null | undefined): ChatTarget | null {
  const valid = validChatModelPair(pair);
  return valid && chatProviderToSettings(chatProviderById(valid.providerId)!, valid.model);
}

/** The default chat model. */
export function activeChatSettings(): ChatTarget {
  return pairTarget(state.settings.defaultChatModel) ?? withoutDefault();
}

/**
 * The target when no default model is set. Until the single configuration of older versions has become a provider, it
 * answers. After that, nothing does: the user may have deleted that provider.
 */
function withoutDefault(): ChatTarget {
  const { apiFormat, baseUrl, model, apiKey, ttsProviderMigrated } = state.settings;
  if (!ttsProviderMigrated) return { apiFormat, baseUrl, model, apiKey };
  return { apiFormat, baseUrl: '', model: '', apiKey: '', missing: chatProviders().length > 0 ? 'model' : 'provider' };
}

/** The conversation's own model; null when it follows the default. */
export function conversationChatSettings(conversation: Conversation | null | undefined): ChatTarget | null {
  return pairTarget(conversation?.modelPair);
}

/** The model that answers in a conversation: its own or the default one. */
export const chatSettingsOf = (conversation: Conversation | null): ChatTarget =>
  conversationChatSettings(conversation) ?? activeChatSettings();

export function memoryChatSettings(): ChatTarget {
  return pairTarget(state.settings.memoryModelPair) ?? activeChatSettings();
}

/**
 * The models to try after the conversation's model has failed, in the user's order. A conversation with a model of its
 * own tries the default model first. Empty when the user has chosen no fallback models.
 */
export function fallbackChatChainSettings(conversation?: Conversation | null): ChatTarget[] {
  const { fallbackChatModels, defaultChatModel } = state.settings;
  const keyOf = (pair: ChatModelPair) => chatModelKey(validChatModelPair(pair));
  const own = validChatModelPair(conversation?.modelPair);
  const chain = [...fallbackChatModels];
  if (own && chain.length > 0 && !chain.map(keyOf).includes(keyOf(defaultChatModel))) chain.unshift(defaultChatModel);
  return chain
    .filter((pair) => keyOf(pair) !== keyOf(own ?? defaultChatModel))
    .flatMap((pair) => pairTarget(pair) ?? []);
}

/** The name of the conversation's own model, empty when it follows the default. */
export function effectiveConversationModel(conversation: Conversation | null = getCurrentConversation()): string {
  return validChatModelPair(conversation?.modelPair)?.model ?? '';
}

// In <select> elements a pair's value is "providerId|model".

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
  return chatProviders().flatMap((provider) =>
    (provider.selectedModels ?? []).map((model) => ({
      key: chatModelKey({ providerId: provider.id, model }),
      label: chatModelLabel(provider, model),
    })),
  );
}
