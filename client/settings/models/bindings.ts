/**
 * Which provider or model is used for what: for each kind, as a fallback, for images, for memory. For each use, there
 * are its options, the one in use, and a function that chooses another. These functions change the settings in memory;
 * `changeSettings` saves.
 */
import { isLocalAddress } from '../../../common/local-address.ts';
import { firstReady } from '../../base/gap.ts';
import {
  boundChatPair,
  chatCurrentBindingValue,
  isChatModelBinding,
  parseChatModelBinding,
} from '../../providers/auxiliary/targets.ts';
import { useOf } from '../../providers/models/model-list.ts';
import {
  chatModelKey,
  chatModelPairOptions,
  chatProviderById,
  parseChatModelKey,
  providerName,
} from '../../providers/models/pairs.ts';
import { activeTtsProvider } from '../../providers/speech/output-settings.ts';
import { state } from '../../state/app-state.ts';
import type { ChatModelPair, ProviderProfile } from '../../state/records.ts';
import { findProvider, kindRow, KINDS, type ModelKind, modelProviderList } from './kinds.ts';

export interface Choice {
  value: string;
  label: string;
  /** The heading of the option's group. Options of one group follow each other. */
  group?: string;
}

export const isOffered = (choices: readonly Choice[], value: string) =>
  choices.some((choice) => choice.value === value);

/** All models that the user can chat with. */
export const chatModelChoices = (): Choice[] => chatModelPairOptions().map(({ key, label }) => ({ value: key, label }));

/** The option to use the model of the current conversation, if there is any chat model. */
export const followChat = (): Choice[] =>
  chatModelChoices().length > 0
    ? [{ value: chatCurrentBindingValue(), label: '沿用当前对话使用的模型', group: 'chat' }]
    : [];

export const providerLabel = (provider: ProviderProfile) =>
  [providerName(provider), provider.model].filter(Boolean).join(' · ');

export function addModelFallback(key: string) {
  const pair = parseChatModelKey(key);
  const taken = [state.settings.defaultChatModel, ...state.settings.fallbackChatModels].map(chatModelKey);
  if (pair.providerId && pair.model && !taken.includes(key)) state.settings.fallbackChatModels.push(pair);
}

export function removeModelFallback(key: string) {
  state.settings.fallbackChatModels = state.settings.fallbackChatModels.filter((pair) => chatModelKey(pair) !== key);
}

/**
 * The fallback models as the user sees them. The default model is no fallback, but keeps its place in the record for when
 * another becomes the default.
 */
export function shownFallbacks(): ChatModelPair[] {
  const { defaultChatModel, fallbackChatModels } = state.settings;
  return fallbackChatModels.filter((pair) => chatModelKey(pair) !== chatModelKey(defaultChatModel));
}

/** Has a model change places with the one that is shown before or after it. */
export function moveModelFallback(key: string, by: 1 | -1) {
  const shown = shownFallbacks();
  const from = shown.findIndex((pair) => chatModelKey(pair) === key);
  const [moved, neighbour] = [shown[from], shown[from + by]];
  if (!moved || !neighbour) return;
  state.settings.fallbackChatModels = state.settings.fallbackChatModels.map((pair) =>
    pair === moved ? neighbour : pair === neighbour ? moved : pair,
  );
}

/** The models that aren't in the fallback chain yet. */
export function fallbackCandidates(): Choice[] {
  const { defaultChatModel, fallbackChatModels } = state.settings;
  const taken = [defaultChatModel, ...fallbackChatModels].map(chatModelKey);
  return chatModelChoices().filter(({ value }) => !taken.includes(value));
}

/** The id of the provider in use, or the key of the model. */
export function modelBindingCurrentId(kind: ModelKind): string {
  const { inUse } = kindRow(kind);
  if (kind === 'tts') return activeTtsProvider()?.id ?? '';
  return inUse ? state.settings[inUse] : chatModelKey(state.settings.defaultChatModel);
}

export function applyModelBinding(kind: ModelKind, value: string) {
  const { inUse } = kindRow(kind);
  if (inUse) state.settings[inUse] = value;
  else state.settings.defaultChatModel = parseChatModelKey(value);
}

/** The provider in use for a kind of models. */
export interface CurrentProvider {
  /** The provider's kind. A chat model may be used for embedding or rerank. */
  kind: ModelKind;
  provider: ProviderProfile;
  model: string;
}

export function modelCurrentProvider(kind: ModelKind): CurrentProvider | null {
  const id = modelBindingCurrentId(kind);
  if (kind === 'chat') {
    const { providerId, model } = state.settings.defaultChatModel;
    const provider = chatProviderById(providerId);
    return provider && { kind, provider, model };
  }
  if (isChatModelBinding(id)) {
    const pair = boundChatPair(id);
    return pair && { kind: 'chat', ...pair };
  }
  const provider = findProvider(kind, id);
  return provider && { kind, provider, model: provider.model };
}

/** What the provider in use lacks to answer; null if it is ready. */
export const currentGap = ({ kind, provider }: CurrentProvider) => kindRow(kind).gap(provider);

export const countProviders = () => KINDS.reduce((count, kind) => count + modelProviderList(kind).length, 0);

/** One line about the providers of all kinds. */
export function describeModelOverview(): string {
  const count = countProviders();
  const configured = KINDS.map(modelCurrentProvider).filter((current) => current && !currentGap(current)).length;
  return count === 0 ? '还没有添加模型' : `${count} 个提供商 · ${configured} / ${KINDS.length} 类已配置`;
}

/** The option for the separate image service that older versions were set up with. It belongs to no provider. */
const LEGACY_VISION = chatModelKey({ providerId: '__legacy_vision__', model: '' });

/** The model of the separate image service, or an empty text. */
function legacyVisionModel(): string {
  const { visionProviderId, visionBaseUrl, visionApiKey, visionModel } = state.settings;
  return !visionProviderId && visionBaseUrl.trim() && visionApiKey.trim() ? visionModel.trim() : '';
}

export function visionChoices(): Choice[] {
  const legacy = legacyVisionModel();
  return [
    { value: '', label: '不使用图片转述' },
    ...chatModelChoices(),
    ...(legacy ? [{ value: LEGACY_VISION, label: `独立地址 · ${legacy}` }] : []),
  ];
}

/** The option in use for images. Older records hold only the model's name, without its provider. */
export function visionChoice(): string {
  const { visionEnabled, visionProviderId, visionModel } = state.settings;
  const model = visionModel.trim();
  if (!model) return '';
  const models = chatModelChoices();
  if (visionProviderId) {
    const key = chatModelKey({ providerId: visionProviderId, model });
    return isOffered(models, key) ? key : '';
  }
  if (legacyVisionModel() && visionEnabled) return LEGACY_VISION;
  return models.find(({ value }) => parseChatModelKey(value).model === model)?.value ?? '';
}

/** Chooses the model for images. Any other choice than the separate service also deletes that service's key. */
export function bindVision(choice: string) {
  const { settings } = state;
  if (choice === LEGACY_VISION) return void Object.assign(settings, { visionEnabled: true, visionProviderId: '' });
  const { providerId, model } = parseChatModelKey(choice);
  Object.assign(settings, {
    visionEnabled: Boolean(providerId && model),
    visionProviderId: providerId,
    visionModel: model,
    visionBaseUrl: '',
    visionApiKey: '',
  });
}

const MEMORY_OFF = 'off';

export const memoryChoices = (): Choice[] => [
  { value: MEMORY_OFF, label: '关闭' },
  { value: '', label: '沿用当前对话模型' },
  ...chatModelChoices(),
];

export function memoryChoice(): string {
  const { autoMemory, memoryModelPair } = state.settings;
  if (!autoMemory) return MEMORY_OFF;
  const key = memoryModelPair ? chatModelKey(memoryModelPair) : '';
  return isOffered(chatModelChoices(), key) ? key : '';
}

export function bindMemory(choice: string) {
  state.settings.autoMemory = choice !== MEMORY_OFF;
  state.settings.memoryModelPair = choice && choice !== MEMORY_OFF ? parseChatModelKey(choice) : null;
}

type RecallKind = 'embedding' | 'rerank';

/**
 * The options for embedding or rerank. Chat models can stand in for either. A chosen one stays an option even if its
 * provider is gone.
 */
export function recallChoices(kind: RecallKind): Choice[] {
  const { inUse, noneLabel } = kindRow(kind);
  const bound = state.settings[inUse!];
  const choices = [
    { value: '', label: noneLabel! },
    ...modelProviderList(kind).map((provider) => ({ value: provider.id, label: providerLabel(provider) })),
    ...followChat(),
  ];
  if (!isChatModelBinding(bound) || isOffered(choices, bound)) return choices;
  const pinned = parseChatModelBinding(bound);
  return [
    ...choices,
    { value: bound, label: pinned ? `沿用 ${pinned.providerId} · ${pinned.model}` : '沿用旧对话模型绑定' },
  ];
}

export function recallChoice(kind: RecallKind): string {
  const bound = state.settings[kindRow(kind).inUse!];
  return isOffered(recallChoices(kind), bound) ? bound : '';
}

export function bindRecall(kind: RecallKind, choice: string) {
  state.settings[kindRow(kind).inUse!] = choice;
}

/** What the user should know before they use an embedding service. Nothing leaves for one in their own network. */
export const embeddingNote = (addresses: readonly string[]): string =>
  addresses.every(isLocalAddress) ? '' : '选用后，全部对话和记忆都会发给这家服务商。';

/** The same for a choice of `recallChoices`. Before the user chooses, any of the providers may be meant. */
export function embeddingChoiceNote(choice: string): string {
  const meant = modelProviderList('embedding').filter(({ id }) => !choice || id === choice);
  return embeddingNote(meant.map(({ baseUrl }) => baseUrl));
}

/**
 * Clears every reference to a provider or model that is gone; the default becomes the first model
 * that can answer. Runs before each save, so that the record says the same as the selects.
 */
export function repairReferences() {
  const { settings } = state;
  const models = chatModelChoices();
  const offered = (pair: ChatModelPair) => isOffered(models, chatModelKey(pair));
  if (!offered(settings.defaultChatModel)) {
    const pairs = models.map(({ value }) => parseChatModelKey(value)).filter(({ model }) => useOf(model) === 'chat');
    const next = firstReady(pairs, ({ providerId }) => kindRow('chat').gap(chatProviderById(providerId)!));
    settings.defaultChatModel = next ?? { providerId: '', model: '' };
  }
  settings.fallbackChatModels = settings.fallbackChatModels.filter(offered);
  if (settings.memoryModelPair && !offered(settings.memoryModelPair)) settings.memoryModelPair = null;
  // Keep a separate image service that is in use: its key may not have been loaded yet.
  const isSeparate = !settings.visionProviderId && settings.visionBaseUrl.trim() && settings.visionModel.trim();
  if (!isSeparate) bindVision(visionChoice());
  for (const kind of ['embedding', 'rerank'] as const) bindRecall(kind, recallChoice(kind));
}
