/** Which models put the memory in order, and find again what is in it. */
import { isChatModelBinding, parseChatModelBinding } from '../../chat/auxiliary/bindings.ts';
import { chatModelKey, parseChatModelKey } from '../../chat/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import { chatModelChoices, followChat, isOffered, providerLabel, type Choice } from './choices.ts';
import { kindRow, modelProviderList } from './kinds.ts';

/**
 * Stands only among the choices of the page. It isn't stored as a model: bindMemory turns it into
 * autoMemory being false.
 */
const MEMORY_OFF = 'off';

export const memoryChoices = (): Choice[] => [
  { value: MEMORY_OFF, label: '关闭' },
  { value: '', label: '沿用当前对话模型' },
  ...chatModelChoices(),
];

/**
 * The switch is asked before the model, so a pair that is still stored doesn't count while memory
 * is off. A pair whose model is no longer offered reads as '', which is to follow the chat model;
 * the stored pair stays as it is.
 */
export function memoryChoice(): string {
  const { autoMemory, memoryModelPair } = state.settings;
  if (!autoMemory) return MEMORY_OFF;
  const key = memoryModelPair ? chatModelKey(memoryModelPair) : '';
  return isOffered(chatModelChoices(), key) ? key : '';
}

/**
 * Both 'off' and '' clear the pair, and differ only in autoMemory. A key such as 'a|m' switches
 * memory on and is stored as a pair.
 */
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
  // A bound provider that is gone isn't added again, so recallChoice reads it as ''.
  if (!isChatModelBinding(bound) || isOffered(choices, bound)) return choices;
  // A binding that can't be parsed still gets an option, with a general label instead of provider
  // and model.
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
