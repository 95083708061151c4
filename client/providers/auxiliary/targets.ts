/** Finds the provider that embeds texts or reranks documents, and asks it. */
import { serviceAt } from '../../../common/services.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { connectionGap, firstReady, type Gap } from '../../base/gap.ts';
import { withoutEnd } from '../../base/text.ts';
import { postJsonFromDevice, throwProviderResponseError } from '../../platform/egress/index.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import type { Conversation, ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { bearerHeaders, checkedAddress, failureText } from '../base-url.ts';
import { chatProviderById } from '../models/pairs.ts';

/** Embedding turns texts into vectors; rerank scores documents against a query. */
type AuxiliaryKind = 'embedding' | 'rerank';

interface ProviderModel {
  provider: ProviderProfile;
  model: string;
}

interface ModelTarget extends ProviderModel {
  kind: AuxiliaryKind;
  /** Whether a chat model takes the place of a dedicated provider. */
  isChat: boolean;
  baseUrl: string;
}

const SETTINGS = {
  embedding: { binding: 'defaultEmbeddingProviderId', providers: 'embeddingProviders' },
  rerank: { binding: 'defaultRerankProviderId', providers: 'rerankProviders' },
} as const;

/** The chat model that a conversation uses: its own, else the default one. */
function resolveCurrentChatPair(conversation: Conversation | null = getCurrentConversation()): ProviderModel | null {
  for (const pair of [conversation?.modelPair, state.settings.defaultChatModel]) {
    const provider = pair?.providerId ? chatProviderById(pair.providerId) : null;
    const model = pair?.model || provider?.selectedModels?.[0];
    if (provider && model) return { provider, model };
  }
  return null;
}

/**
 * The provider in use and its model; null when there is none. `providerId` is a binding that replaces the one in the
 * settings.
 */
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

/** The chat model of a binding such as "chat:". */
export function boundChatPair(binding: string, conversation?: Conversation | null): ProviderModel | null {
  if (isChatCurrentBinding(binding)) return resolveCurrentChatPair(conversation);
  const pinned = parseChatModelBinding(binding);
  const provider = pinned && chatProviderById(pinned.providerId);
  return provider && { provider, model: pinned.model };
}

/** The dedicated provider with this id. If it is gone, the first complete provider takes its place. */
function dedicatedProvider(kind: AuxiliaryKind, id: string): ProviderModel | null {
  const providers = state.settings[SETTINGS[kind].providers];
  const provider = providers.find((entry) => entry.id === id) ?? firstReady(providers, auxiliaryGap);
  return provider ? { provider, model: nameInRequests(provider) } : null;
}

/**
 * The name by which the provider's service takes requests for its model. Vectors are kept under this name, so that both
 * names of a model share them.
 */
function nameInRequests({ baseUrl, model }: ProviderProfile): string {
  const name = model.trim();
  // Jina's list puts the owner before the name, and its other endpoints refuse that.
  if (serviceAt(baseUrl.trim()) === 'jina') return name.replace(/^jina-ai\//, '');
  // The preset's name is what most services call the model. This one knows all models by their owners.
  return name === 'bge-m3' && serviceAt(baseUrl.trim()) === 'siliconflow' ? 'BAAI/bge-m3' : name;
}

/** The required setting that a dedicated provider lacks; null when it is complete. */
export const auxiliaryGap = ({ id, baseUrl, model }: ProviderProfile): Gap | null =>
  connectionGap(getProviderSecret(id), baseUrl) ?? (model.trim() ? null : 'model');

/**
 * Identifies the model in use; empty without a provider. Vectors and scores may be compared only if their fingerprints
 * are equal.
 */
export function resolveModelFingerprint(
  kind: AuxiliaryKind,
  providerId = '',
  conversation?: Conversation | null,
): string {
  const target = resolveModelProvider(kind, providerId, conversation);
  if (!target) return '';
  return [target.isChat ? 'chat' : 'direct', target.provider.id, target.model, target.baseUrl].join('|');
}

export interface AuxiliaryOptions {
  /** A binding that replaces the one in the settings. */
  providerId?: string;
  /** The conversation whose model the binding "chat:" means; by default the current one. */
  conversation?: Conversation | null;
}

const NAMES: Record<AuxiliaryKind, string> = { embedding: '嵌入', rerank: '重排序' };

/** Like `resolveModelProvider`, but throws when there is no provider. */
export function requireTarget(kind: AuxiliaryKind, { providerId, conversation }: AuxiliaryOptions): ModelTarget {
  const target = resolveModelProvider(kind, providerId, conversation);
  if (target) return target;
  const name = NAMES[kind];
  throw new ClientApiError('APP_KEY_MISSING', `还没有${name}服务：先在 设置 → 模型 → ${name} 里点「＋新增」添加一家`);
}

/** Sends a request to a dedicated provider and returns its reply. The model is added to the body. */
export async function askAuxiliaryModel(target: ModelTarget, path: string, body: object): Promise<any> {
  const { provider, model } = target;
  const name = NAMES[target.kind];
  const gap = auxiliaryGap(provider);
  if (gap === 'key') throw new ClientApiError('APP_KEY_MISSING', `请先在 设置 → 模型 → ${name} 里给这家填好 API Key`);
  if (gap === 'baseUrl') throw new ClientApiError('APP_BAD_URL', `这家${name}服务还没填接口地址`, { gap });
  if (gap) throw new ClientApiError('APP_BAD_URL', `这家${name}服务还没填模型名`, { gap });

  const url = checkedAddress(withoutEnd(target.baseUrl, /\//)) + path;
  const key = getProviderSecret(provider.id).trim();
  const result = await postJsonFromDevice(url, { model, ...body }, bearerHeaders(key), { timeoutMs: 60_000 });
  if (!result.ok || reportsFailure(result.payload))
    throwProviderResponseError(result, failureText(`${name}请求失败`, name, result.status, url), { address: url, key });
  return result.payload;
}

/**
 * A binding is the setting that names the provider for embedding or reranking: empty for none, the id of a dedicated
 * provider, "chat:" for the chat model in use, or "chat:provider:model".
 */
const CHAT_PREFIX = 'chat:';

export function isChatModelBinding(binding: string): boolean {
  return binding.startsWith(CHAT_PREFIX);
}

function isChatCurrentBinding(binding: string): boolean {
  return binding === CHAT_PREFIX;
}

export function chatCurrentBindingValue(): string {
  return CHAT_PREFIX;
}

/** The chat model that a binding names; null for every other binding. A model's name may contain colons. */
export function parseChatModelBinding(binding: string): { providerId: string; model: string } | null {
  const [, providerId, model] = /^chat:([^:]+):(.+)$/s.exec(binding) ?? [];
  return providerId && model ? { providerId, model } : null;
}
