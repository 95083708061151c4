/** Adds, changes and deletes providers. These functions change the settings in memory; `changeSettings` saves. */
import { firstReady } from '../../base/gap.ts';
import { newProviderId } from '../../base/ids.ts';
import { closestModel } from '../../providers/models/closest-model.ts';
import { modelsNamed, type OfferedModel, useOf } from '../../providers/models/model-list.ts';
import { UNNAMED_PROVIDER } from '../../providers/models/pairs.ts';
import { replaceChatModels } from '../../providers/models/successor.ts';
import { state } from '../../state/app-state.ts';
import { CHAT_API_FORMATS, chatFormatOf } from '../../state/config/formats.ts';
import type { ProtocolPreset } from '../../state/config/presets.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret, setProviderSecret } from '../../state/settings/index.ts';
import { isWebAddress, tidyAddress, tidyKey } from '../pasted.ts';
import { findProvider, isPresetModel, kindRow, type ModelKind, modelProviderList, templateOf } from './kinds.ts';

/** The first values of a new provider. */
interface NewProvider {
  name?: string;
  baseUrl?: string;
  apiKey?: string;
  model?: string;
  /** The models that a chat service offers. */
  models?: readonly string[];
}

/** `protocol` is the wire format of a chat provider, or the template of any other. Returns the new id, or an empty text if there is no such template. */
export function addProvider(kind: ModelKind, protocol: string, initial: NewProvider): string {
  const provider = kind === 'chat' ? chatProvider(protocol, initial) : fromTemplate(kind, protocol, initial);
  if (!provider) return '';
  // The placeholder of a new page isn't among these, so it goes.
  state.settings[kindRow(kind).list] = [...modelProviderList(kind), provider];
  setProviderSecret(provider.id, initial.apiKey ?? '');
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
  const template = templateOf(kind, { apiFormat: protocol, baseUrl: baseUrl?.trim() ?? '' });
  if (!template) return null;
  return {
    id: newProviderId(kindRow(kind).idTag),
    name: name?.trim() || template.name,
    apiFormat: template.id,
    baseUrl: baseUrl?.trim() || template.baseUrl,
    model: model?.trim() || template.model,
    ...(kind === 'tts' && { voice: template.voice ?? '', voiceDesignPrompt: '' }),
  };
}

/** What the user can edit of a provider. The key is stored apart from it. */
export type ProviderMember = 'name' | 'baseUrl' | 'model' | 'voice' | 'voiceDesignPrompt' | 'key';

export function memberText(kind: ModelKind, provider: ProviderProfile, member: ProviderMember): string {
  if (member === 'key') return getProviderSecret(provider.id);
  return (
    provider[member] || (kindRow(kind).refills && member !== 'baseUrl' ? templateText(kind, provider, member) : '')
  );
}

/** Changes one value of a provider, unless it has been deleted meanwhile. */
export function editMember(kind: ModelKind, id: string, member: ProviderMember, text: string) {
  const provider = findProvider(kind, id);
  if (!provider) return;
  if (member === 'key') return setProviderSecret(id, tidyKey(text, getProviderSecret(id)));
  const whenEmpty =
    (kindRow(kind).refills && templateText(kind, provider, member)) || (member === 'name' ? UNNAMED_PROVIDER : '');
  const before = templateOf(kind, provider);
  provider[member] = (member === 'baseUrl' ? tidiedAddress(text, kind) : text) || whenEmpty;
  if (member === 'baseUrl') followAddress(provider, before, templateOf(kind, provider));
}

/** Replaces what came with the old address by what comes with the new one. What the user has typed stays. */
function followAddress(provider: ProviderProfile, before: ProtocolPreset | null, now: ProtocolPreset | null) {
  for (const member of ['model', 'voice'] as const)
    if (provider[member] && provider[member] === before?.[member]) provider[member] = now?.[member] ?? '';
}

/** The URL in a text. If there is none, the text stays as it was typed. */
function tidiedAddress(text: string, kind: ModelKind): string {
  const address = tidyAddress(text, kind);
  return isWebAddress(address) ? address : text;
}

function templateText(kind: ModelKind, provider: ProviderProfile, member: Exclude<ProviderMember, 'key'>): string {
  const template = templateOf(kind, provider);
  return (member !== 'voiceDesignPrompt' && template?.[member]) || '';
}

/** Deletes the provider with its key and every reference to it. */
export function removeProvider(kind: ModelKind, id: string) {
  const { settings } = state;
  const { list, inUse, replaces, gap } = kindRow(kind);
  setProviderSecret(id, '');
  settings[list] = settings[list].filter((provider) => provider.id !== id);
  if (inUse && settings[inUse] === id) settings[inUse] = (replaces && firstReady(settings[list], gap)?.id) || '';
  if (kind === 'chat') replaceChatModels((pair) => pair.providerId === id);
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
  replaceChatModels((pair) => pair.providerId === id && pair.model === model);
  const next = provider.selectedModels?.find((ticked) => useOf(ticked) === 'chat');
  if (wasDefault !== state.settings.defaultChatModel && next)
    state.settings.defaultChatModel = { providerId: id, model: next };
}

/**
 * The model to use, now that it is known what the service offers: the given one, or if that isn't among them, the one
 * that comes closest. It stays when the service offers none for this kind. Where none is given, one like `example` will
 * do.
 */
export function offeredModelFor(
  kind: ModelKind,
  model: string,
  offered: readonly OfferedModel[],
  example = '',
): string {
  // Ollama lists "m:latest" for what everybody calls "m", and Google "models/m". Another name would cost an embedding model
  // its vectors.
  const names = [model, `${model}:latest`, `models/${model}`];
  if (offered.some(({ name }) => names.includes(name))) return model;
  const fitting = offered.filter(({ use }) => use === kind).map(({ name }) => name);
  return closestModel(model || example, fitting) ?? model;
}

/**
 * Adds what a chat provider's service offers to the models to choose from. Where a preset's model isn't offered, another
 * takes its place. Returns a sentence that tells the user so, if any.
 */
export function addOfferedModels(id: string, names: readonly string[]): string {
  const provider = findProvider('chat', id);
  if (!provider) return '';
  const { models = [], selectedModels = [] } = provider;
  provider.models = [...new Set([...models, ...names])];
  // A name that the user has typed isn't among the models to choose from, even if it is a preset's, too. A provider of an
  // older version has a single model, and none to choose from.
  const isGiven = (model: string) => (selectedModels.length === 1 && models.length === 0) || models.includes(model);
  const preset = selectedModels.filter((model) => isPresetModel('chat', model) && isGiven(model));
  return preset.map((model) => replaceUnofferedModel(provider, model, modelsNamed(names))).join('');
}

function replaceUnofferedModel(provider: ProviderProfile, model: string, offered: readonly OfferedModel[]): string {
  const next = offeredModelFor('chat', model, offered);
  if (next === model) return '';
  const { id: providerId, selectedModels = [] } = provider;
  forgetKnownModel(providerId, model);
  provider.selectedModels = [...new Set(selectedModels.map((ticked) => (ticked === model ? next : ticked)))];
  replaceChatModels((pair) => pair.providerId === providerId && pair.model === model, { providerId, model: next });
  return replacementNote(model, next);
}

/** Like `addOfferedModels` for a provider that has a single model. A missing one is filled in. */
export function takeOfferedModel(kind: ModelKind, id: string, offered: readonly OfferedModel[]): string {
  const provider = findProvider(kind, id);
  const model = provider?.model ?? '';
  if (!provider || (model && !isPresetModel(kind, model))) return '';
  provider.model = offeredModelFor(kind, model, offered);
  return replacementNote(model, provider.model);
}

/** Tells the user that a preset's model was replaced; empty if it wasn't. */
export const replacementNote = (model: string, next: string) =>
  model && model !== next ? `模型列表里没有「${model}」，已改用「${next}」。` : '';
