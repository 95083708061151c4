/*
 * Brings chat settings of any age to one shape: a list of providers with model lists, a default
 * pair of provider and model, and a chain of fallback pairs. The model lists are filled in first,
 * since both the default and the chain take a provider's first model from them. Valid newer values
 * win over what is derived from older ones, so a second run makes no second provider.
 */
import { connectionGap, firstReady } from '../../base/gap.ts';
import { newProviderId } from '../provider-ids.ts';
import type { ChatModelPair, ProviderProfile } from '../records.ts';
import type { Settings } from './defaults.ts';
import { inFittingFormat } from './lists.ts';

/** There is always a chat provider: the single configuration of older versions makes the first. */
export function migrateLegacyChatProviderSettings({
  fallbackChatProviderIds,
  ...settings
}: Settings & { fallbackChatProviderIds?: unknown }): Settings {
  const { chatProviders, chatProviderKeys } = settings.chatProviders.length > 0 ? settings : firstProvider(settings);
  const providers = chatProviders.map(withModelLists);
  const chain = settings.fallbackChatModels;
  return {
    ...settings,
    chatProviders: providers,
    chatProviderKeys,
    defaultChatModel: defaultPair(providers, settings),
    fallbackChatModels: chain.length > 0 ? chain : oldChain(providers, fallbackChatProviderIds),
  };
}

function firstProvider({ apiFormat, baseUrl, model, apiKey, chatProviderKeys }: Settings) {
  const id = newProviderId();
  const provider = { id, name: '默认', apiFormat, baseUrl: baseUrl.trim(), model: model.trim() };
  return { chatProviders: [inFittingFormat(provider)], chatProviderKeys: { ...chatProviderKeys, [id]: apiKey } };
}

/** Entries of older versions have one model. */
function withModelLists(provider: ProviderProfile): ProviderProfile {
  const { model, models, selectedModels } = provider;
  // Without a list, the model "m" becomes ["m"] and an empty model becomes []. A stored list
  // stays, even an empty one.
  return {
    ...provider,
    models: Array.isArray(models) ? models : [],
    selectedModels: Array.isArray(selectedModels) ? selectedModels : [model].filter(Boolean),
  };
}

function defaultPair(
  providers: ProviderProfile[],
  { defaultChatModel, defaultChatProviderId, chatProviderKeys }: Settings,
): ChatModelPair {
  // The stored model need not be among those ticked; only its provider must still exist.
  if (defaultChatModel.model && providers.some(({ id }) => id === defaultChatModel.providerId)) return defaultChatModel;
  const oldDefault = providers.find(({ id }) => id === defaultChatProviderId);
  const heir = firstReady(providers.filter(firstModel), ({ id, baseUrl }) =>
    connectionGap(Object.hasOwn(chatProviderKeys, id) ? chatProviderKeys[id]! : '', baseUrl),
  );
  // The old default wins even if it has no key. The pair is empty when no provider has a model.
  return firstModel(oldDefault) ?? firstModel(heir) ?? { providerId: '', model: '' };
}

function oldChain(providers: ProviderProfile[], ids: unknown): ChatModelPair[] {
  // The order stays. Ids whose provider is gone or has no model drop out, as each yields an empty
  // array.
  return Array.isArray(ids)
    ? ids.flatMap((id) => firstModel(providers.find((provider) => provider.id === id)) ?? [])
    : [];
}

function firstModel(provider: ProviderProfile | null | undefined): ChatModelPair | null {
  // An empty first entry also falls through to the provider's own model.
  const model = provider?.selectedModels?.[0] || provider?.model;
  return provider && model ? { providerId: provider.id, model } : null;
}
