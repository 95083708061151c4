/*
 * Runs the loading, migration and saving of settings and keys against an in-memory store, and
 * compares both the settings in memory and the texts that end up in the store. Most of the cases
 * put an old or damaged record there, start the page and look at the result. They share the global
 * `state` and the list `written`, so each test begins with an emptied store, and each start with
 * fresh settings. Several cases start twice, since a migration must not run again or write
 * anything once its result is stored.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { changeElsewhere, emptyStore, values, written } from '../../../test/memory-store.ts';
import { state } from '../app-state.ts';
import { changes } from '../changes.ts';
import { freshSettings } from './defaults.ts';
import {
  API_SECRET_NAMES,
  clearStoredApiSecrets,
  getProviderSecret,
  loadApiSecrets,
  loadSettings,
  persistSettings,
  saveApiSecrets,
  setProviderSecret,
} from './index.ts';

/**
 * Both store keys are spelled out, so a changed name in the code fails here: data that users have
 * already stored would no longer be found under it.
 */
const RECORD = 'ostrel_open_settings';
const TABLE = 'didevurude_open_api_secrets';
/**
 * An absent key reads as an empty record.
 */
const stored = (key: string) => JSON.parse(values.get(key) ?? '{}');

/** The id of new providers, with the mocked time and random number. */
const NEW = 'prov_1000_0000';

beforeEach(() => {
  emptyStore();
  // 36 ** 3 is 46656, which in base 36 is "1000", the middle part of `NEW`. With the random number
  // fixed at 0, the id of a migrated provider can be predicted.
  vi.spyOn(Date, 'now').mockReturnValue(36 ** 3);
  vi.spyOn(Math, 'random').mockReturnValue(0);
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(() => void vi.restoreAllMocks());

/** Starts the page anew. */
async function start() {
  // Nothing in memory may survive, because `loadSettings` carries the keys that it finds there
  // over into the new record.
  state.settings = freshSettings();
  // Emptied after the test has filled the store, so that the list holds only what this start
  // writes.
  written.length = 0;
  // This comes first: it moves keys embedded in an old record to the secret table, from which
  // `loadApiSecrets` then reads them for the migrations.
  loadSettings();
  await loadApiSecrets();
}

/**
 * A provider in the form with a single model. With an empty `model` it can't be a default or a
 * fallback: in the table below, "a" without a model gives way to "b", and "c" drops out of the
 * fallbacks.
 */
const chat = (id: string, model: string) => ({
  id,
  name: id,
  apiFormat: 'anthropic',
  baseUrl: 'https://own.test',
  model,
});

// `becomes` lists just the members that matter to a case, but `keys` must be the whole key map. So
// `{}` also says that no entry was made, and `{ [NEW]: '' }` that the new provider has an empty
// one.
test.each<[string, old: object, becomes: object, keys: object]>([
  [
    'nothing',
    {},
    {
      chatProviders: [
        {
          id: NEW,
          name: '默认',
          apiFormat: 'openai-compatible',
          baseUrl: `${ADDRESSES.deepseek}/v1`,
          model: 'deepseek-chat',
          models: [],
          selectedModels: ['deepseek-chat'],
        },
      ],
      defaultChatModel: { providerId: NEW, model: 'deepseek-chat' },
      ttsProviders: [],
    },
    { [NEW]: '' },
  ],
  [
    'one chat configuration',
    { apiFormat: 'anthropic', baseUrl: 'https://own', model: 'm', apiKey: 'k' },
    { chatProviders: [{ apiFormat: 'anthropic', baseUrl: 'https://own', selectedModels: ['m'] }] },
    { [NEW]: 'k' },
  ],
  [
    'a chat configuration in the wrong format',
    { apiFormat: 'anthropic', baseUrl: 'https://own/compatible-mode/v1', model: 'm' },
    { chatProviders: [{ apiFormat: 'openai-compatible' }] },
    { [NEW]: '' },
  ],
  [
    'chat providers with one model each',
    {
      chatProviders: [chat('a', 'm1'), chat('b', 'm2'), chat('c', '')],
      defaultChatProviderId: 'b',
      fallbackChatProviderIds: ['a', 'c', 'gone'],
    },
    { defaultChatModel: { providerId: 'b', model: 'm2' }, fallbackChatModels: [{ providerId: 'a', model: 'm1' }] },
    {},
  ],
  [
    'a default model whose provider is gone',
    {
      chatProviders: [chat('a', 'm1'), chat('b', 'm2')],
      defaultChatModel: { providerId: 'gone', model: 'm' },
      chatProviderKeys: { b: 'k' },
    },
    { defaultChatModel: { providerId: 'b', model: 'm2' } },
    { b: 'k' },
  ],
  [
    'a default provider without a model',
    { chatProviders: [chat('a', ''), chat('b', 'm')], defaultChatProviderId: 'a' },
    { defaultChatModel: { providerId: 'b', model: 'm' } },
    {},
  ],
  [
    'two speech outputs',
    {
      chatProviders: [chat('a', 'm')],
      mimoTtsApiKey: 'k1',
      minimaxApiKey: 'k2',
      minimaxVoice: 'mine',
      ttsProvider: 'minimax',
    },
    {
      ttsProviders: [
        {
          id: 'prov_tts_mimo',
          name: 'MiMo TTS（小米）',
          apiFormat: 'mimo',
          baseUrl: ADDRESSES.mimo,
          voice: 'mimo_default',
        },
        {
          id: 'prov_tts_minimax',
          apiFormat: 'minimax',
          baseUrl: '',
          model: 'speech-2.8-hd',
          voice: 'mine',
          voiceDesignPrompt: '',
        },
      ],
      defaultTtsProviderId: 'prov_tts_minimax',
      asrProviders: [],
    },
    { prov_tts_mimo: 'k1', prov_tts_minimax: 'k2' },
  ],
  [
    'one key and address for speech in and out',
    { chatProviders: [chat('a', 'm')], mimoApiKey: 'k', mimoBaseUrl: 'https://own', asrProvider: 'mimo' },
    {
      ttsProviders: [{ id: 'prov_tts_mimo', baseUrl: 'https://own' }],
      asrProviders: [
        { id: 'prov_asr_mimo', name: '小米 MiMo', apiFormat: 'mimo', baseUrl: 'https://own', model: 'mimo-v2.5-asr' },
      ],
      defaultAsrProviderId: 'prov_asr_mimo',
    },
    { prov_tts_mimo: 'k', prov_asr_mimo: 'k' },
  ],
  [
    'one key for two services',
    { chatProviders: [chat('a', 'm')], dashscopeApiKey: 'k', asrProvider: 'aliyun' },
    { ttsProviders: [{ id: 'prov_tts_dashscope' }], asrProviders: [{ id: 'prov_asr_aliyun' }], asrApiKey: 'k' },
    { prov_tts_dashscope: 'k', prov_asr_aliyun: 'k' },
  ],
])('an old record with %s is migrated, once', async (_, old, becomes, keys) => {
  emptyStore({ [RECORD]: old });
  await start();
  expect(state.settings).toMatchObject(becomes);
  expect(state.settings.chatProviderKeys).toEqual(keys);

  // A start puts a new object into `state.settings`, so `first` keeps the result of the migration
  // for comparison.
  const first = state.settings;
  await start();
  expect(state.settings).toEqual(first);
  // The second load still ends in `persistSettings`, so this holds only if saving unchanged
  // content doesn't reach the store.
  expect(written).toEqual([]);
});

test('what earlier versions left of replaced and deleted keys goes with the next change of any key', async () => {
  emptyStore({
    [RECORD]: {
      apiKey: 'chat',
      minimaxApiKey: 'voice',
      openaiTtsApiKey: 'other',
      asrApiKey: 'in',
      asrProvider: 'mimo',
    },
  });
  await start();
  const { [NEW]: chatKey, 'prov_tts_openai-tts': voiceKey } = state.settings.chatProviderKeys;
  expect([chatKey, voiceKey]).toEqual(['chat', 'other']);
  // Stands for edits by the user. Of the old fields, "chat" and "voice" are now in no entry of the
  // map, while "other" still is.
  state.settings.chatProviderKeys = { [NEW]: 'replaced', 'prov_tts_openai-tts': 'other' };
  setProviderSecret('new', 'k');
  expect(state.settings).toMatchObject({ apiKey: '', minimaxApiKey: '', openaiTtsApiKey: 'other', asrApiKey: 'in' });
});

// Only the first address has the service's own host. The others have its name at the start of a
// longer host, in the path, or share just the parent domain, and must not receive the key.
test.each([
  [`${ADDRESSES.dashscope}/compatible-mode/v1`, 'speech key'],
  ['https://dashscope.aliyuncs.com.foreign.test', ''],
  ['https://foreign.test/dashscope.aliyuncs.com', ''],
  ['https://bucket.aliyuncs.com', ''],
])('an old chat configuration at %s gets the key of DashScope’s speech services: "%s"', async (baseUrl, key) => {
  emptyStore({ [RECORD]: { baseUrl, dashscopeApiKey: 'speech key' } });
  await start();
  expect(getProviderSecret(NEW)).toBe(key);
  setProviderSecret(NEW, '');
  // Makes sure that there is a key to copy at the next start. The provider's key must stay deleted
  // all the same.
  state.settings.dashscopeApiKey = 'speech key';
  await saveApiSecrets(state.settings);
  await start();
  expect(getProviderSecret(NEW)).toBe('');
});

test('keys in an old settings record move to the web secrets, unless these have newer ones', async () => {
  // Each value contains the word "secret", so one search of the stored record finds any key left
  // in it.
  const old = Object.fromEntries(API_SECRET_NAMES.map((name) => [name, `secret of ${name}`]));
  const chatMembers = { chatProviders: [chat('a', 'm')], chatProviderKeys: { a: 'secret a', b: 'secret b' } };
  emptyStore({
    [RECORD]: { ...old, ...chatMembers, searchApiKey_tavily: '', tavilyApiKey: 'secret search' },
    [TABLE]: { asrApiKey: 'newer', chatProviderKeys: '{"b":"newer"}', tomorrow: 'x' },
  });
  await start();
  // This covers `tavilyApiKey` too, which `withoutSecrets` alone would let through, as it isn't
  // among `API_SECRET_NAMES`.
  expect(values.get(RECORD)).not.toContain('secret');
  const table = stored(TABLE);
  // Key maps are merged by provider: "a" comes from the record, and "b" from the table, which
  // wins. The match is partial because the speech migrations may add entries of their own.
  expect(JSON.parse(table.chatProviderKeys)).toMatchObject({ a: 'secret a', b: 'newer' });
  const rest = { searchApiKey_tavily: 'secret search', asrApiKey: 'newer', tomorrow: 'x' };
  expect(table).toEqual({ ...old, ...rest, chatProviderKeys: expect.any(String) });
  expect(state.settings).toMatchObject({
    visionApiKey: 'secret of visionApiKey',
    searchApiKey_tavily: 'secret search',
  });
});

test('unreadable records are backed up before they are replaced', async () => {
  // The first text is cut off. The second is valid JSON but no record, and counts as unreadable as
  // well.
  emptyStore({ [RECORD]: '{"model":', [TABLE]: '["secret"]' });
  await start();
  expect(values.get(`ostrel_unreadable_${RECORD}`)).toBe('{"model":');
  expect(values.get(`ostrel_unreadable_${TABLE}`)).toBe('["secret"]');
  expect(stored(RECORD)).toMatchObject({ model: 'deepseek-chat' });
});

test('a save changes only the given keys', async () => {
  emptyStore({ [TABLE]: { apiKey: 'k', tomorrow: 'x' } });
  await start();
  setProviderSecret('a', ' new ');
  // The start has copied "k" to this provider. Without the removal, the stored map would have a
  // second entry beside "a".
  setProviderSecret(NEW, '');
  await saveApiSecrets({ chatProviderKeys: state.settings.chatProviderKeys, searchApiKey_tavily: ' s ' });
  expect(stored(TABLE)).toMatchObject({
    apiKey: 'k',
    chatProviderKeys: '{"a":"new"}',
    searchApiKey_tavily: 's',
    tomorrow: 'x',
  });
  expect([getProviderSecret('a'), getProviderSecret('b'), state.settings.searchApiKey_tavily]).toEqual([
    'new',
    '',
    's',
  ]);

  written.length = 0;
  // Without any names the table isn't written at all, and the record is the same as the stored
  // one.
  await saveApiSecrets({});
  persistSettings();
  expect(written).toEqual([]);
  await clearStoredApiSecrets();
  expect([values.has(TABLE), getProviderSecret('a')]).toEqual([false, '']);
});

test('a change on another device is loaded without a write, and keys are never missing meanwhile', async () => {
  emptyStore({ [TABLE]: { apiKey: 'k' } });
  await start();
  const seen: string[] = [];
  const leave = changes.settings.add(() => void seen.push(`${state.settings.model} ${state.settings.apiKey}`));
  written.length = 0;
  changeElsewhere(RECORD, { ...stored(RECORD), model: 'm', chatProviders: [] });
  changeElsewhere(TABLE, { apiKey: 'k2' });
  leave();
  // The new model first shows up with the old key "k", not with an empty one: `loadSettings` keeps
  // the keys in memory until the table is read again.
  expect(seen).toEqual(['m k', 'm k', 'm k2']);
  // Settings that are already migrated are reloaded without migrations and without
  // `persistSettings`, which could overwrite what the other device is changing.
  expect(written).toEqual([]);
});

test('a second start writes nothing', async () => {
  emptyStore({ [RECORD]: { chatProviders: [chat('a', 'm'), chat('b', 'm')] } });
  await start();
  state.settings.defaultChatModel = { providerId: 'b', model: 'm' };
  // This also derives `defaultChatProviderId` from the new default model, so both name "b" at the
  // next start.
  persistSettings();
  await start();
  expect(state.settings.defaultChatModel.providerId).toBe('b');
  expect(written).toEqual([]);
});

test('an old record is migrated even if the server was away at the start', async () => {
  await start();
  // The record in memory is rebuilt from this one, which has no `ttsProviderMigrated`. That makes
  // the reload a full load with migrations.
  changeElsewhere(RECORD, { model: 'm', apiKey: 'k', mimoTtsApiKey: 't' });
  // Nothing is awaited here. Without a phone, the load runs through the migrations and the write
  // of the table before its first pause. The record is stored only after that, so this test
  // doesn't look at it.
  expect(state.settings).toMatchObject({ chatProviders: [{ model: 'm' }], ttsProviders: [{ id: 'prov_tts_mimo' }] });
  expect(JSON.parse(stored(TABLE).chatProviderKeys)).toEqual({ [NEW]: 'k', prov_tts_mimo: 't' });
});
