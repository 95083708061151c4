import { asText } from '../../base/json.ts';

/** The sampling parameters of chat requests, for the settings form and for the requests. */
export const CHAT_SAMPLING_FIELDS = Object.freeze([
  {
    setting: 'optTemperature',
    element: 'settingOptTemperature',
    enableElement: 'settingOptTemperatureOn',
    valueElement: 'settingOptTemperatureValue',
    optsKey: 'temperature',
    bodyKey: 'temperature',
    min: 0,
    max: 2,
    step: 0.1,
    integer: false,
    decimals: 1,
    defaultValue: 1,
  },
  {
    setting: 'optTopP',
    element: 'settingOptTopP',
    enableElement: 'settingOptTopPOn',
    valueElement: 'settingOptTopPValue',
    optsKey: 'topP',
    bodyKey: 'top_p',
    min: 0,
    max: 1,
    step: 0.05,
    integer: false,
    decimals: 2,
    defaultValue: 1,
  },
] as const);

/** The value as a valid number, or an empty string, which leaves the parameter to the provider. */
export function normalizeSamplingInput(
  raw: unknown,
  field: { min: number; max: number; integer: boolean },
): number | '' {
  const text = asText(raw).trim();
  const value = Number(text);
  const accepted =
    text !== '' &&
    Number.isFinite(value) &&
    value >= field.min &&
    value <= field.max &&
    (!field.integer || Number.isInteger(value));
  return accepted ? value : '';
}
