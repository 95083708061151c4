/** Who does the work of each kind, and who steps in when the chat model fails. */
import { isChatModelBinding } from '../../chat/auxiliary/bindings.ts';
import { boundChatPair } from '../../chat/auxiliary/targets.ts';
import { chatModelKey, chatProviderById, parseChatModelKey } from '../../chat/models/pairs.ts';
import { activeTtsProvider } from '../../chat/speech/output-settings.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { chatModelChoices, type Choice } from './choices.ts';
import { findProvider, kindRow, KINDS, modelProviderList, type ModelKind } from './kinds.ts';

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
  if (kind === 'tts') return activeTtsProvider()?.id ?? '';
  return inUse ? state.settings[inUse] : chatModelKey(state.settings.defaultChatModel);
}

export function applyModelBinding(kind: ModelKind, value: string) {
  const { inUse } = kindRow(kind);
  if (inUse) state.settings[inUse] = value;
  else state.settings.defaultChatModel = parseChatModelKey(value);
}

/** Who does the work of a kind now. */
export interface CurrentProvider {
  /** For embedding and rerank a chat model may stand in. */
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

/** What keeps it from answering as it is set up; null when nothing does. */
export const currentGap = ({ kind, provider }: CurrentProvider) => kindRow(kind).gap(provider);

export const countProviders = () => KINDS.reduce((count, kind) => count + modelProviderList(kind).length, 0);

/** The state of all kinds in one line. */
export function describeModelOverview(): string {
  const count = countProviders();
  const configured = KINDS.map(modelCurrentProvider).filter((current) => current && !currentGap(current)).length;
  return count === 0 ? '还没有添加模型' : `${count} 个提供商 · ${configured} / ${KINDS.length} 类已配置`;
}
