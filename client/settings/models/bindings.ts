/** What the models are used for: who chats, who steps in, who looks at pictures, who keeps the memory. */
import {
  chatCurrentBindingValue,
  isChatCurrentBinding,
  isChatModelBinding,
  parseChatModelBinding,
} from '../../chat/auxiliary/bindings.ts';
import { resolveCurrentChatPair } from '../../chat/auxiliary/targets.ts';
import { chatModelKey, chatModelPairOptions, chatProviderById, parseChatModelKey, providerName } from '../../chat/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import type { ChatModelPair, ProviderProfile } from '../../state/records.ts';
import { findProvider, kindRow, KINDS, modelProviderList, type ModelKind } from './kinds.ts';

export interface Choice {
  value: string;
  label: string;
  /** Heads the choices that belong together. */
  group?: string;
}

const NO_MODEL: ChatModelPair = { providerId: '', model: '' };

/** Stands in a select for the separate address that older versions looked at pictures with. It is no provider's id. */
const LEGACY_VISION_PROVIDER = '__legacy_vision__';
const LEGACY_VISION = chatModelKey({ providerId: LEGACY_VISION_PROVIDER, model: '' });

export const chatModelChoices = (): Choice[] => chatModelPairOptions().map(({ key, label }) => ({ value: key, label }));

const isOffered = (choices: readonly Choice[], value: string) => choices.some((choice) => choice.value === value);

/**
 * Points every use at something that exists: the default falls to the first model, the others
 * to nobody. Called before each save, so that what is stored is what the selects show.
 */
export function settleBindings() {
  const { settings } = state;
  const models = chatModelChoices();
  const offered = (pair: ChatModelPair) => isOffered(models, chatModelKey(pair));
  if (!offered(settings.defaultChatModel)) settings.defaultChatModel = models[0] ? parseChatModelKey(models[0].value) : NO_MODEL;
  settings.fallbackChatModels = settings.fallbackChatModels.filter(offered);
  if (settings.memoryModelPair && !offered(settings.memoryModelPair)) settings.memoryModelPair = null;
  bindVision(visionChoice());
  for (const kind of ['embedding', 'rerank'] as const) bindRecall(kind, recallChoice(kind));
}

export function addModelFallback(key: string) {
  const pair = parseChatModelKey(key);
  const taken = [state.settings.defaultChatModel, ...state.settings.fallbackChatModels].map(chatModelKey);
  if (pair.providerId && pair.model && !taken.includes(key)) state.settings.fallbackChatModels.push(pair);
}

export function removeModelFallback(key: string) {
  state.settings.fallbackChatModels = state.settings.fallbackChatModels.filter((pair) => chatModelKey(pair) !== key);
}

export function moveModelFallback(key: string, by: 1 | -1) {
  const chain = [...state.settings.fallbackChatModels];
  const from = chain.findIndex((pair) => chatModelKey(pair) === key);
  const neighbour = chain[from + by];
  if (from < 0 || !neighbour) return;
  chain[from + by] = chain[from]!;
  chain[from] = neighbour;
  state.settings.fallbackChatModels = chain;
}

/** The models that may still be added to the chain. */
export function fallbackCandidates(): Choice[] {
  const { defaultChatModel, fallbackChatModels } = state.settings;
  const taken = [defaultChatModel, ...fallbackChatModels].map(chatModelKey);
  return chatModelChoices().filter(({ value }) => !taken.includes(value));
}

/** What stands in the settings for the provider or model in use. */
export function modelBindingCurrentId(kind: ModelKind): string {
  const { inUse } = kindRow(kind);
  if (!inUse) return chatModelKey(state.settings.defaultChatModel);
  return state.settings[inUse] || (kind === 'tts' && modelProviderList(kind)[0]?.id) || '';
}

export function applyModelBinding(kind: ModelKind, value: string) {
  const { inUse } = kindRow(kind);
  if (inUse) state.settings[inUse] = value;
  else state.settings.defaultChatModel = parseChatModelKey(value);
}

/** Who does the work of a kind now. For embedding and rerank a chat model may stand in. */
export interface CurrentProvider {
  provider: ProviderProfile;
  model: string;
  isChat?: boolean;
}

export function modelCurrentProvider(kind: ModelKind): CurrentProvider | null {
  const id = modelBindingCurrentId(kind);
  if (kind === 'chat') {
    const { providerId, model } = state.settings.defaultChatModel;
    const provider = chatProviderById(providerId);
    return provider && { provider, model };
  }
  if (isChatModelBinding(id)) {
    const pair = isChatCurrentBinding(id) ? resolveCurrentChatPair() : pinnedPair(id);
    return pair && { ...pair, isChat: true };
  }
  // Speech is never switched off: an entry that is gone gives way to the first.
  const provider = findProvider(kind, id) ?? (kind === 'tts' ? modelProviderList(kind)[0] : null);
  return provider ? { provider, model: provider.model } : null;
}

function pinnedPair(binding: string) {
  const pinned = parseChatModelBinding(binding);
  const provider = pinned && chatProviderById(pinned.providerId);
  return provider && { provider, model: pinned.model };
}

export const countProviders = () => KINDS.reduce((count, kind) => count + modelProviderList(kind).length, 0);

/** The state of all kinds in one line. */
export function describeModelOverview(): string {
  const count = countProviders();
  const configured = KINDS.filter(modelCurrentProvider).length;
  return count === 0 ? '还没有添加模型' : `${count} 个提供商 · ${configured} / ${KINDS.length} 类已配置`;
}

// Pictures

/** The model at the separate address, empty when there is none. */
function legacyVisionModel(): string {
  const { visionBaseUrl, visionApiKey, visionModel } = state.settings;
  return visionBaseUrl.trim() && visionApiKey.trim() ? visionModel.trim() : '';
}

export function visionChoices(): Choice[] {
  const legacy = legacyVisionModel();
  return [{ value: '', label: '不使用图片转述' }, ...chatModelChoices(), ...(legacy ? [{ value: LEGACY_VISION, label: `独立地址 · ${legacy}` }] : [])];
}

/** Older records hold only the model's name. */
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

export function bindVision(choice: string) {
  const { settings } = state;
  if (choice === LEGACY_VISION) return void Object.assign(settings, { visionEnabled: true, visionProviderId: '' });
  const { providerId, model } = parseChatModelKey(choice);
  Object.assign(settings, { visionEnabled: Boolean(providerId && model), visionProviderId: providerId, visionModel: model });
}

// Memory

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

/** One provider each, and the chat model as a stopgap. A binding to a chat model stays offered, whatever became of it. */
export function recallChoices(kind: RecallKind): Choice[] {
  const { inUse, nobody } = kindRow(kind);
  const bound = state.settings[inUse!];
  const choices = [
    { value: '', label: nobody! },
    ...modelProviderList(kind).map((provider) => ({ value: provider.id, label: providerLabel(provider) })),
    ...followChat(),
  ];
  if (!isChatModelBinding(bound) || isOffered(choices, bound)) return choices;
  const pinned = parseChatModelBinding(bound);
  return [...choices, { value: bound, label: pinned ? `沿用 ${pinned.providerId} · ${pinned.model}` : '沿用旧对话模型绑定' }];
}

/** Which model that is, each conversation says. */
export const followChat = (): Choice[] =>
  chatModelChoices().length > 0 ? [{ value: chatCurrentBindingValue(), label: '沿用当前对话使用的模型', group: 'chat' }] : [];

export const providerLabel = (provider: ProviderProfile) => [providerName(provider), provider.model].filter(Boolean).join(' · ');

export function recallChoice(kind: RecallKind): string {
  const bound = state.settings[kindRow(kind).inUse!];
  return isOffered(recallChoices(kind), bound) ? bound : '';
}

export function bindRecall(kind: RecallKind, choice: string) {
  state.settings[kindRow(kind).inUse!] = choice;
}
