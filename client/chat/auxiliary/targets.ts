import { connectionGap, firstReady, type Gap } from '../../base/gap.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import type { Conversation, ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { chatProviderById } from '../models/pairs.ts';
import { isChatCurrentBinding, isChatModelBinding, parseChatModelBinding } from './bindings.ts';

/** Embedding turns texts into vectors; rerank scores documents against a query. */
export type AuxiliaryKind = 'embedding' | 'rerank';

interface ProviderModel {
  provider: ProviderProfile;
  model: string;
}

/** Who does the work of a kind. */
export interface ModelTarget extends ProviderModel {
  kind: AuxiliaryKind;
  /** A chat model stands in for a dedicated provider. */
  isChat: boolean;
  baseUrl: string;
}

const SETTINGS = {
  embedding: { binding: 'defaultEmbeddingProviderId', providers: 'embeddingProviders' },
  rerank: { binding: 'defaultRerankProviderId', providers: 'rerankProviders' },
} as const;

/** The chat model that a conversation uses: its own, else the default one. */
export function resolveCurrentChatPair(
  conversation: Conversation | null = getCurrentConversation(),
): ProviderModel | null {
  for (const pair of [conversation?.modelPair, state.settings.defaultChatModel]) {
    const provider = pair?.providerId ? chatProviderById(pair.providerId) : null;
    const model = pair?.model || provider?.selectedModels?.[0];
    if (provider && model) return { provider, model };
  }
  return null;
}

/** Who does the work; null when nobody does. `providerId` is a binding that takes the place of the one in the settings. */
export function resolveModelProvider(
  kind: AuxiliaryKind,
  providerId = '',
  conversation?: Conversation | null,
): ModelTarget | null {
  const binding = providerId || state.settings[SETTINGS[kind].binding];
  if (!binding) return null;
  const isChat = isChatModelBinding(binding);
  const found = isChat ? boundChatPair(binding, conversation) : dedicatedProvider(kind, binding);
  return found && { kind, isChat, ...found, baseUrl: found.provider.baseUrl.trim() };
}

/** The chat model that a binding means. */
export function boundChatPair(binding: string, conversation?: Conversation | null): ProviderModel | null {
  if (isChatCurrentBinding(binding)) return resolveCurrentChatPair(conversation);
  const pinned = parseChatModelBinding(binding);
  const provider = pinned && chatProviderById(pinned.providerId);
  return provider && { provider, model: pinned.model };
}

/** An id that older settings left behind leads to the first provider that can answer. */
function dedicatedProvider(kind: AuxiliaryKind, id: string): ProviderModel | null {
  const providers = state.settings[SETTINGS[kind].providers];
  const provider = providers.find((entry) => entry.id === id) ?? firstReady(providers, auxiliaryGap);
  return provider ? { provider, model: provider.model.trim() } : null;
}

/** What a dedicated provider can't be asked without; null when it has all. */
export const auxiliaryGap = ({ id, baseUrl, model }: ProviderProfile): Gap | null =>
  connectionGap(getProviderSecret(id), baseUrl) ?? (model.trim() ? null : 'model');

/** Equal for vectors or scores that come from the same source and may be compared; empty when there is no source. */
export function resolveModelFingerprint(
  kind: AuxiliaryKind,
  providerId = '',
  conversation?: Conversation | null,
): string {
  const target = resolveModelProvider(kind, providerId, conversation);
  if (!target) return '';
  return [target.isChat ? 'chat' : 'direct', target.provider.id, target.model, target.baseUrl].join('|');
}
