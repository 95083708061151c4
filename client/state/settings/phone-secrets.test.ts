/*
 * Loads and saves API keys against a fake key store of the phone and an in-memory web store, and
 * checks where each key ends up: in the state, on the phone or in the web secrets. Tests steer the
 * fake through `keys`, `unreadable` and `refused`, which are reset before each test. Most begin
 * with start(), which loads the settings record before the keys, and then save, fail or change
 * something in between. The recurring rule is that a key that could not be read or written must
 * not be lost by a later save.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { changeElsewhere, emptyStore, values } from '../../../test/memory-store.ts';
import type { PhonePlugins } from '../../platform/phone/shell.ts';
import { state } from '../app-state.ts';
import { freshSettings } from './defaults.ts';
import {
  getProviderSecret,
  loadApiSecrets,
  loadSettings,
  saveApiSecrets,
  secretsLost,
  secretsRefused,
  setProviderSecret,
} from './index.ts';
import { noteKeysImport, takeImportedSecrets } from './phone-secrets.ts';

/**
 * Hoisted above the imports, so that the shell is already there when the settings modules are
 * evaluated. Tests swap the key store by changing this same object.
 */
const { plugins } = vi.hoisted(
  () => (globalThis.OstrelShell = { isNativePlatform: () => true, plugins: {} as PhonePlugins }),
);

const RECORD = 'ostrel_open_settings';
const TABLE = 'didevurude_open_api_secrets';
/**
 * With a chat provider in the record, the migration doesn't make a first one under a new id, which
 * would add an entry to chatProviderKeys and break the exact comparisons below.
 */
const PROVIDER = { id: 'a', name: 'a', apiFormat: 'anthropic', baseUrl: 'https://own', model: 'm' };

/** The fake key store of the phone, and the error codes of keys that can't be read. */
let keys: Record<string, string>;
let unreadable: Record<string, string>;
/**
 * Names that can't be written. Reading them still works unless they are in `unreadable` too.
 */
let refused: string[];

beforeEach(() => {
  emptyStore({ [RECORD]: { chatProviders: [PROVIDER] } });
  keys = {};
  unreadable = {};
  refused = [];
  // Built anew for each test, since some tests replace its methods or delete it.
  plugins.ByokSecrets = {
    async getSecret({ name }) {
      // The code decides what the tests expect: after BUSY the stored key must survive,
      // SECRET_UNREADABLE means that it is lost and the user is told, and UNKNOWN_NAME comes from
      // a shell that doesn't know the name.
      if (unreadable[name]) throw Object.assign(new Error('keystore'), { code: unreadable[name] });
      return { value: keys[name] };
    },
    async setSecret({ name, value }) {
      if (refused.includes(name)) throw new Error(`refused ${name}`);
      keys[name] = value;
      // A key written anew can be read again. An entry that is still in `unreadable` therefore
      // shows that nothing has overwritten the key.
      delete unreadable[name];
    },
    async clearSecrets() {
      keys = {};
    },
  };
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(() => {
  vi.clearAllMocks();
  vi.restoreAllMocks();
});

/**
 * One listener serves the whole file, so its calls have to be cleared after each test.
 */
const told = vi.fn();
secretsLost.add(told);

/** Starts the page anew. */
async function start() {
  // Only the state is replaced. The modules stay loaded, so this is not quite a new page; the last
  // test resets them for that.
  state.settings = freshSettings();
  loadSettings();
  await loadApiSecrets();
}

/** Saves the keys, as the settings panel does after each change. */
const savePanel = () => saveApiSecrets(state.settings);

// The phone's value wins where it has one, so apiKey stays 'newer'. Its empty entry for provider a
// doesn't count as a key, so the 'k' from the web secrets fills it.
test('keys in the web secrets move to the phone, and a deleted one does not come back', async () => {
  keys = { chatProviderKeys: '{"a":""}', apiKey: 'newer' };
  values.set(
    TABLE,
    JSON.stringify({ chatProviderKeys: '{"a":"k"}', searchApiKey_tavily: 's', apiKey: 'old', visionApiKey: 'v' }),
  );
  refused = ['visionApiKey'];
  await start();
  expect(state.settings).toMatchObject({
    chatProviderKeys: { a: 'k' },
    searchApiKey_tavily: 's',
    apiKey: 'newer',
    visionApiKey: 'v',
  });
  expect(keys).toMatchObject({ chatProviderKeys: '{"a":"k"}', searchApiKey_tavily: 's', apiKey: 'newer' });
  // What the phone has taken leaves the web secrets; only the refused key stays behind.
  expect(values.get(TABLE)).toBe('{"visionApiKey":"v"}');
  // A refused key doesn't keep the rest from being saved.
  expect(JSON.parse(values.get(RECORD)!)).toMatchObject({ ttsProviderMigrated: true });

  await saveApiSecrets({ searchApiKey_tavily: '' });
  await start();
  expect(state.settings).toMatchObject({ searchApiKey_tavily: '', visionApiKey: 'v' });
  // The phone still refuses this name, so the deletion has to reach the copy in the web secrets,
  // or the next start would read 'v' again.
  await saveApiSecrets({ visionApiKey: '' });
  await start();
  expect(state.settings.visionApiKey).toBe('');
});

test('a key that could not be read survives saves until the next start', async () => {
  keys = { chatProviderKeys: '{"a":"k"}', minimaxApiKey: 'm' };
  unreadable = { chatProviderKeys: 'BUSY', minimaxApiKey: 'BUSY' };
  await start();
  expect(getProviderSecret('a')).toBe('');
  // The state has no keys at this point, and the panel saves all of it. Written as it is, it would
  // empty both keys on the phone.
  await savePanel();
  expect(told).not.toHaveBeenCalled();

  unreadable = {};
  await start();
  // The old minimax key becomes that of a speech provider, which migrateSpeechOutput does only
  // while ttsProviderMigrated is unset. The start without readable keys must therefore not have
  // stored that mark.
  expect(state.settings.chatProviderKeys).toEqual({ a: 'k', prov_tts_minimax: 'm' });
  unreadable = { chatProviderKeys: 'BUSY' };
  // A failed read after a good one leaves the value in the state alone.
  await loadApiSecrets();
  expect(getProviderSecret('a')).toBe('k');
});

test('keys entered and deleted while the others could not be read change nothing else', async () => {
  keys = { chatProviderKeys: '{"a":"k","gone":"k"}' };
  unreadable = { chatProviderKeys: 'BUSY' };
  await start();
  setProviderSecret('b', 'new');
  setProviderSecret('gone', '');
  unreadable = {};
  // The save has to apply the two changes to the stored map: a is untouched, b is added and gone
  // is removed.
  await savePanel();
  expect(keys.chatProviderKeys).toBe('{"a":"k","b":"new"}');
});

test('the user is told of lost keys until they are entered, except those without a field', async () => {
  unreadable = { apiKey: 'SECRET_UNREADABLE', chatProviderKeys: 'SECRET_UNREADABLE' };
  await start();
  expect(told).toHaveBeenCalledExactlyOnceWith(['apiKey', 'chatProviderKeys']);
  await savePanel();
  // The lost apiKey has been overwritten, while the providers' keys wait until one is entered.
  expect(unreadable).toEqual({ chatProviderKeys: 'SECRET_UNREADABLE' });

  setProviderSecret('a', 'new');
  await savePanel();
  await start();
  expect(getProviderSecret('a')).toBe('new');
  expect(told).toHaveBeenCalledOnce();
});

test('providers that another page has deleted stay deleted', async () => {
  await start();
  changeElsewhere(RECORD, { ...JSON.parse(values.get(RECORD)!), chatProviders: [] });
  // The state still held provider a when the record changed. The empty list must also not be
  // mistaken for an old configuration, for which the migration would make a first provider.
  await savePanel();
  expect(state.settings.chatProviders).toEqual([]);
});

test('a key typed during a save or a load stays', async () => {
  await start();
  state.settings.searchApiKey_tavily = 'first';
  const saving = savePanel();
  // Typed after the save has begun but before it ends, so the save must not put 'first' back into
  // the state.
  state.settings.searchApiKey_tavily = 'second';
  await saving;
  expect(state.settings.searchApiKey_tavily).toBe('second');

  const loading = loadApiSecrets();
  state.settings.searchApiKey_tavily = 'third';
  await Promise.all([loading, savePanel()]);
  expect([state.settings.searchApiKey_tavily, keys.searchApiKey_tavily]).toEqual(['third', 'third']);
});

test('a save made while the keys are being read does not empty them', async () => {
  keys = { chatProviderKeys: '{"a":"k"}', minimaxApiKey: 'm' };
  state.settings = freshSettings();
  loadSettings();
  await Promise.all([loadApiSecrets(), savePanel()]);
  expect(keys.chatProviderKeys).toBe('{"a":"k","prov_tts_minimax":"m"}');
});

test('a refused key fails the save, but the others are stored', async () => {
  await start();
  refused = ['apiKey'];
  // The refused key comes first, so a save that gave up at the first error would miss the other
  // two.
  await expect(saveApiSecrets({ apiKey: 'k', searchApiKey_tavily: 's', searchApiKey_custom: 'c' })).rejects.toThrow(
    'refused apiKey',
  );
  expect(keys).toMatchObject({ searchApiKey_tavily: 's', searchApiKey_custom: 'c' });
});

test('the user is told once of a key that the phone doesn’t keep, and it serves until the app ends', async () => {
  const tellRefused = vi.fn();
  secretsRefused.add(tellRefused);
  await start();
  refused = ['chatProviderKeys'];
  // Each keystroke causes a failing save, but only the first one tells the user.
  for (const typed of ['s', 'sk', 'sk-1']) {
    setProviderSecret('a', typed);
    await expect(savePanel()).rejects.toThrow('refused');
  }
  expect([getProviderSecret('a'), tellRefused.mock.calls.length]).toEqual(['sk-1', 1]);

  refused = [];
  // A successful save ends the series of refusals, so the next refusal is told again and the count
  // goes from 1 to 2.
  await savePanel();
  expect(keys.chatProviderKeys).toBe('{"a":"sk-1"}');
  refused = ['chatProviderKeys'];
  setProviderSecret('a', 'sk-2');
  await expect(savePanel()).rejects.toThrow('refused');
  expect(tellRefused).toHaveBeenCalledTimes(2);

  refused = [];
  await savePanel();
  refused = ['chatProviderKeys'];
  // The only key is deleted, which the next start wouldn't know.
  for (const typed of ['', 'sk-3']) {
    setProviderSecret('a', typed);
    await expect(savePanel()).rejects.toThrow('refused');
    expect(tellRefused).toHaveBeenCalledTimes(3);
  }
});

test('a key whose name the phone’s shell is too old to know is kept in the web secrets, until a newer one takes it', async () => {
  refused = ['visionApiKey'];
  unreadable = { visionApiKey: 'UNKNOWN_NAME' };
  await start();
  // Unlike a refusal of a known name, this doesn't reject: the key goes to the web secrets
  // instead.
  await saveApiSecrets({ visionApiKey: 'v' });
  await start();
  expect([state.settings.visionApiKey, values.get(TABLE)]).toEqual(['v', '{"visionApiKey":"v"}']);
  refused = [];
  unreadable = {};
  await start();
  expect([state.settings.visionApiKey, keys.visionApiKey, values.get(TABLE)]).toEqual(['v', 'v', '{}']);
});

test('of two quick saves the newer one wins, even if the phone is slow with the first', async () => {
  await start();
  const setSecret = plugins.ByokSecrets!.setSecret;
  plugins.ByokSecrets!.setSecret = async (secret) => {
    // Without a fixed order of writes, 'second' would be stored at once and 'first' would replace
    // it 20 ms later.
    if (secret.value === 'first') await new Promise((wait) => setTimeout(wait, 20));
    return setSecret(secret);
  };
  await Promise.all(['first', 'second'].map((key) => saveApiSecrets({ searchApiKey_tavily: key })));
  expect(keys.searchApiKey_tavily).toBe('second');
});

// Merging keeps a, which the backup lacks, and c, for which it has only an empty key. Replacing
// takes the backup's map as it is, so a disappears and c becomes empty.
test.each([
  ['merge', { a: 'own', b: 'new', c: 'own' }],
  ['replace', { b: 'new', c: '' }],
] as const)('the providers’ keys after an import (%s)', async (mode, expected) => {
  keys = { chatProviderKeys: '{"a":"own","b":"old","c":"own"}' };
  await takeImportedSecrets(plugins.ByokSecrets!, { chatProviderKeys: '{"b":"new","c":""}' }, mode);
  expect(JSON.parse(keys.chatProviderKeys!)).toEqual(expected);
});

test('after an import that the app didn’t survive, the backup’s keys count, once', async () => {
  keys = { chatProviderKeys: '{"a":"own"}', apiKey: 'old' };
  // Reverses the usual precedence for one import: the keys that then arrive in the web secrets
  // beat those on the phone.
  noteKeysImport('replace');
  // The server comes later than the page.
  await start();
  changeElsewhere(TABLE, { chatProviderKeys: '{"a":"new"}' });
  await vi.waitFor(() => expect([keys.chatProviderKeys, values.get(TABLE)]).toEqual(['{"a":"new"}', '{}']));
  // The import is over by now, so the phone's own apiKey counts again.
  values.set(TABLE, '{"apiKey":"left by an older version"}');
  await start();
  expect([getProviderSecret('a'), keys.apiKey]).toEqual(['new', 'old']);
});

test('a key store that never answers for one key holds nothing up', async () => {
  keys = { chatProviderKeys: '{"a":"k"}', searchApiKey_tavily: 's' };
  const { getSecret } = plugins.ByokSecrets!;
  // This promise never settles, so loading can only end by a time limit of its own, which must
  // pass within the 5000 ms of faked time.
  plugins.ByokSecrets!.getSecret = (secret) =>
    secret.name === 'chatProviderKeys' ? new Promise(() => {}) : getSecret(secret);
  vi.useFakeTimers();
  const started = start();
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await started;
  expect(state.settings.searchApiKey_tavily).toBe('s');
  expect(keys.chatProviderKeys).toBe('{"a":"k"}');
});

test('keys in a key store that comes after the page are read then, and none is erased before', async () => {
  // Fresh modules know of no key store yet. They also have a state of their own, so the test must
  // look at `late` and not at the `state` imported above.
  vi.resetModules();
  const settings = await import('./index.ts');
  const { state: late } = await import('../app-state.ts');
  const keyStore = plugins.ByokSecrets!;
  keys = { chatProviderKeys: '{"a":"k"}', searchApiKey_tavily: 's' };
  delete plugins.ByokSecrets;
  vi.useFakeTimers();
  settings.loadSettings();
  await settings.loadApiSecrets();
  plugins.ByokSecrets = keyStore;
  // The keys have not been read yet, so the state is still without them, and saving it must not
  // erase what the phone has.
  await settings.saveApiSecrets(late.settings);
  expect(keys).toMatchObject({ searchApiKey_tavily: 's', chatProviderKeys: '{"a":"k"}' });
  // Nothing here calls loadApiSecrets again: the settings have to notice the key store by
  // themselves within this time.
  await vi.advanceTimersByTimeAsync(200);
  vi.useRealTimers();
  expect(late.settings).toMatchObject({ searchApiKey_tavily: 's', chatProviderKeys: { a: 'k' } });
});
