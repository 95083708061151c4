/** The options of the selects and pickers for models. */
import { chatCurrentBindingValue } from '../../providers/auxiliary/targets.ts';
import type { OfferedModel } from '../../providers/models/model-list.ts';
import { chatModelPairOptions, providerName } from '../../providers/models/pairs.ts';
import type { ProviderProfile } from '../../state/records.ts';
import type { ModelKind } from './kinds.ts';

export interface Choice {
  value: string;
  label: string;
  /** Options of one group follow each other under its name. */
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

/** The name to begin with where the user has entered none; empty when no model is known to be of that kind. */
export const firstModelFor = (kind: ModelKind, models: readonly OfferedModel[]): string =>
  models.find(({ use }) => use === kind)?.name ?? '';
