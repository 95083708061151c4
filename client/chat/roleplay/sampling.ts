import { state } from '../../state/app-state.ts';
import { CHAT_SAMPLING_FIELDS, normalizeSamplingInput } from '../../state/config/sampling.ts';

/** The sampling parameters that the user has set; the others are left to the provider. */
export function chatSamplingOpts(): { temperature?: number; topP?: number } {
  const chosen = CHAT_SAMPLING_FIELDS.map((field) => [
    field.optsKey,
    normalizeSamplingInput(state.settings[field.setting], field),
  ]);
  return Object.fromEntries(chosen.filter(([, value]) => value !== ''));
}
