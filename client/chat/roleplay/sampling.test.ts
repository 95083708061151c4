import { expect, test } from 'vitest';
import { state } from '../../state/app-state.ts';
import { chatSamplingOpts } from './sampling.ts';

test('sampling is left to the provider unless the user chose it', () => {
  Object.assign(state.settings, { optTemperature: 3, optTopP: 0 });
  expect(chatSamplingOpts()).toEqual({ topP: 0 });
});
