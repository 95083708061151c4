/*
 * Takes one verdict through being stored, missed for another model, found again and cleared; the
 * steps share `state.settings`, so their order matters.
 */
import { expect, test } from 'vitest';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { cachedModelImageVerdict, rememberModelImageVerdict } from './image-verdict.ts';

test('the image verdict is valid for one model at one URL', () => {
  const provider: ProviderProfile = {
    id: 'a',
    name: 'a',
    apiFormat: 'anthropic',
    baseUrl: 'https://a.test',
    model: '',
  };
  const pair = (providerId: string, model = 'usual') => ({ providerId, model });
  state.settings = { ...freshSettings(), chatProviders: [provider], defaultChatModel: pair('a') };

  expect(cachedModelImageVerdict()).toBeNull();
  // The slashes at the end and the blanks around the name don't get into the key, so it matches
  // the provider's plain URL and model.
  rememberModelImageVerdict(false, 'https://a.test//', ' usual ');
  expect(cachedModelImageVerdict()).toBe(false);
  // The stored verdict is untouched; its key just doesn't match this model.
  state.settings.defaultChatModel = pair('a', 'other');
  expect(cachedModelImageVerdict()).toBeNull();
  state.settings.defaultChatModel = pair('a');
  // A null verdict also empties the key, whichever model is passed.
  rememberModelImageVerdict(null, 'https://a.test', 'usual');
  expect(cachedModelImageVerdict()).toBeNull();
  expect(state.settings.chatModelVisionKey).toBe('');
});
