/** What the selects and pickers of the models offer. */
import { chatCurrentBindingValue } from '../../chat/auxiliary/bindings.ts';
import { chatModelPairOptions, providerName } from '../../chat/models/pairs.ts';
import type { ProviderProfile } from '../../state/records.ts';

export interface Choice {
  value: string;
  label: string;
  /** Heads the choices that belong together. */
  group?: string;
}

export const isOffered = (choices: readonly Choice[], value: string) =>
  choices.some((choice) => choice.value === value);

/** Every model that a person may chat with. */
export const chatModelChoices = (): Choice[] => chatModelPairOptions().map(({ key, label }) => ({ value: key, label }));

/** Which model that is, each conversation says. */
export const followChat = (): Choice[] =>
  chatModelChoices().length > 0
    ? [{ value: chatCurrentBindingValue(), label: '沿用当前对话使用的模型', group: 'chat' }]
    : [];

export const providerLabel = (provider: ProviderProfile) =>
  [providerName(provider), provider.model].filter(Boolean).join(' · ');
