/*
 * Edits the connection with `changeConnection` on top of a store in memory, and reads the outcome
 * through `currentConnection`, `activeChatSettings` and the provider records. `start` puts the
 * store and the settings into a known state before each test. Tests call it again to begin from a
 * record of their own, or to load what was just stored.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyStore, values } from '../../test/memory-store.ts';
import { activeChatSettings } from '../chat/models/pairs.ts';
import { state } from '../state/app-state.ts';
import { CHAT_API_FORMATS } from '../state/config/formats.ts';
import { loadApiSecrets, loadSettings } from '../state/settings/index.ts';
import { freshSettings } from '../state/settings/defaults.ts';
import { changeConnection, currentConnection } from './connection.ts';

// The code under test and this file share one memory store, so `values` shows what was really
// written.
vi.mock('../platform/store/index.ts', () => import('../../test/memory-store.ts'));
vi.stubGlobal('location', new URL('file:///index.html'));

/**
 * The order counts: the store is filled first, then fresh settings replace those of the test
 * before, and only then are the record and the keys read into them.
 */
async function start(content: Record<string, unknown> = {}) {
  emptyStore(content);
  state.settings = freshSettings();
  loadSettings();
  await loadApiSecrets();
}

beforeEach(() => start());

test('what is entered is what the next request uses, and the key stays out of the settings record', async () => {
  changeConnection({ baseUrl: 'https://gateway.example/v1' });
  changeConnection({ apiKey: 'sk-secret' });
  changeConnection({ model: 'qwen' });
  const entered = { apiFormat: 'openai-compatible', baseUrl: 'https://gateway.example/v1', model: 'qwen', apiKey: 'sk-secret' };
  expect(activeChatSettings()).toMatchObject(entered);
  expect(values.get('ostrel_open_settings')).not.toContain('sk-secret');
  // Loads everything again from a copy of the store, so address, model and key must all have been
  // written, not just held in `state`.
  await start(Object.fromEntries(values));
  expect(activeChatSettings()).toMatchObject(entered);
});

test('a name saved half-typed leaves no trace, one that the service offers stays ticked', () => {
  const [provider] = state.settings.chatProviders;
  Object.assign(provider!, { models: ['deepseek-chat', 'r1'], selectedModels: ['deepseek-chat', 'r1'] });
  // 'qw' is ticked by the first call. The second finds it as the previous model, missing from
  // `models`, and drops it for 'qwen'. 'deepseek-chat' and 'r1' are in `models` and stay.
  for (const model of ['qw', 'qwen']) changeConnection({ model });
  expect(state.settings.chatProviders[0]!.selectedModels).toEqual(['deepseek-chat', 'r1', 'qwen']);
});

test('address and model follow the format as long as they are its own proposals', () => {
  const { defaultBaseUrl, defaultModel } = CHAT_API_FORMATS.anthropic;
  changeConnection({ apiFormat: 'anthropic' });
  expect(currentConnection()).toMatchObject({ baseUrl: defaultBaseUrl, model: defaultModel });
  changeConnection({ baseUrl: 'https://gateway.example' });
  changeConnection({ model: 'claude' });
  // Neither value is the proposal of 'anthropic' any more, so both survive the change of format.
  changeConnection({ apiFormat: 'openai-responses' });
  expect(currentConnection()).toMatchObject({ baseUrl: 'https://gateway.example', model: 'claude' });
  changeConnection({ model: '' });
  expect(currentConnection().model).toBe(CHAT_API_FORMATS['openai-responses'].defaultModel);
});

test('a provider without a model becomes usable with the first edit', async () => {
  const provider = { id: 'p', name: '', apiFormat: 'anthropic', baseUrl: 'https://a.example', model: '' };
  await start({ ostrel_open_settings: { chatProviders: [provider] } });
  // Only the key is given, but the edit also fills the empty model with the format's proposal and
  // makes this provider the default.
  changeConnection({ apiKey: 'k' });
  expect(activeChatSettings()).toMatchObject({ apiFormat: 'anthropic', baseUrl: 'https://a.example', apiKey: 'k' });
});
