/** Adding, changing and deleting providers. All of it changes the settings in memory; `changeSettings` saves. */
import { firstReady } from '../../base/gap.ts';
import { newProviderId } from '../../base/ids.ts';
import { useOf } from '../../providers/models/model-use.ts';
import { state } from '../../state/app-state.ts';
import { CHAT_API_FORMATS, chatFormatOf } from '../../state/config/formats.ts';
import { releaseConversations } from '../../state/conversations.ts';
import type { ChatModelPair, ProviderProfile } from '../../state/records.ts';
import { setProviderSecret } from '../../state/settings/index.ts';
import { findProvider, kindRow, modelProviderList, type ModelKind } from './kinds.ts';

/** The first values of a new provider. */
interface NewProvider {
  name?: string;
  baseUrl?: string;
  apiKey?: string;
  model?: string;
  /** For chat: the models that the service offers. */
  models?: readonly string[];
}

/** `protocol` is the wire format of a chat provider, or the template of any other. Returns the new id, or an empty text if there is no such template. */
export function addProvider(kind: ModelKind, protocol: string, initial: NewProvider): string {
  const { inUse } = kindRow(kind);
  const provider = kind === 'chat' ? chatProvider(protocol, initial) : fromTemplate(kind, protocol, initial);
  if (!provider) return '';
  modelProviderList(kind).push(provider);
  setProviderSecret(provider.id, initial.apiKey ?? '');
  if (inUse && !state.settings[inUse]) state.settings[inUse] = provider.id;
  return provider.id;
}

function chatProvider(protocol: string, { name, baseUrl, model = '', models = [] }: NewProvider): ProviderProfile {
  const apiFormat = chatFormatOf(protocol);
  const ticked = model.trim();
  return {
    id: newProviderId(),
    name: name?.trim() || `新供应商 ${modelProviderList('chat').length + 1}`,
    apiFormat,
    baseUrl: baseUrl?.trim() || CHAT_API_FORMATS[apiFormat].defaultBaseUrl,
    model: '',
    models: [...new Set(models.map((entry) => entry.trim()).filter(Boolean))],
    selectedModels: ticked ? [ticked] : [],
  };
}

function fromTemplate(
  kind: ModelKind,
  protocol: string,
  { name, baseUrl, model }: NewProvider,
): ProviderProfile | null {
  const { templates, idTag } = kindRow(kind);
  const template = templates.find(({ id }) => id === protocol);
  if (!template) return null;
  return {
    id: newProviderId(idTag),
    name: name?.trim() || template.name,
    apiFormat: template.id,
    baseUrl: baseUrl?.trim() || template.baseUrl,
    model: model?.trim() || template.model,
    ...(kind === 'tts' && { voice: template.voice ?? '', voiceDesignPrompt: '' }),
  };
}

/** Also deletes its key and every reference to it. */
export function removeProvider(kind: ModelKind, id: string) {
  const { settings } = state;
  const { list, inUse, replaces, gap } = kindRow(kind);
  setProviderSecret(id, '');
  settings[list] = settings[list].filter((provider) => provider.id !== id);
  if (inUse && settings[inUse] === id) settings[inUse] = (replaces && firstReady(settings[list], gap)?.id) || '';
  if (kind === 'chat') releaseChatModels((pair) => pair.providerId === id);
}

/** Clears all references to models that are gone. Conversations that used one follow the default again. */
function releaseChatModels(isGone: (pair: ChatModelPair) => boolean) {
  const { settings } = state;
  settings.fallbackChatModels = settings.fallbackChatModels.filter((pair) => !isGone(pair));
  if (isGone(settings.defaultChatModel)) settings.defaultChatModel = { providerId: '', model: '' };
  if (settings.memoryModelPair && isGone(settings.memoryModelPair)) settings.memoryModelPair = null;
  if (isGone({ providerId: settings.visionProviderId, model: settings.visionModel }))
    Object.assign(settings, { visionProviderId: '', visionModel: '' });
  releaseConversations(({ modelPair }) => Boolean(modelPair && isGone(modelPair)), { modelPair: null });
}

/** Adds a model to those that the user can choose. */
export function tickModel(id: string, model: string) {
  const provider = findProvider('chat', id);
  if (provider) provider.selectedModels = [...new Set([...(provider.selectedModels ?? []), model])];
}

/** Adds to the models that the provider is known to offer. */
export function addKnownModels(id: string, models: readonly string[]) {
  const provider = findProvider('chat', id);
  if (provider) provider.models = [...new Set([...(provider.models ?? []), ...models])];
}

export function forgetKnownModel(id: string, model: string) {
  const provider = findProvider('chat', id);
  if (provider) provider.models = provider.models?.filter((known) => known !== model);
}

export function removeChatProviderModelById(id: string, model: string) {
  const provider = findProvider('chat', id);
  if (!provider) return;
  forgetKnownModel(id, model);
  provider.selectedModels = provider.selectedModels?.filter((ticked) => ticked !== model);
  const wasDefault = state.settings.defaultChatModel;
  releaseChatModels((pair) => pair.providerId === id && pair.model === model);
  const next = provider.selectedModels?.find((ticked) => useOf(ticked) === 'chat');
  if (wasDefault !== state.settings.defaultChatModel && next)
    state.settings.defaultChatModel = { providerId: id, model: next };
}
