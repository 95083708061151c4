/*
 * Checks that an API key which the user replaced, emptied or deleted is gone for good, even if it
 * came from settings in an old layout. Each case puts such settings in the store, starts the page,
 * ends the key's life, and then looks for it in both stored entries and in the requests sent by
 * `askEveryone`. It looks twice, before and after another start, because a copy that was left
 * behind might be taken up again only on loading.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { emptyStore, values } from '../../../test/memory-store.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { callEmbeddingAPI } from '../../providers/auxiliary/embedding.ts';
import { callRerankAPI } from '../../providers/auxiliary/rerank.ts';
import { callChatAPI } from '../../providers/call-chat.ts';
import { activeAsrProvider, asrTarget, sendRecording } from '../../providers/speech/input.ts';
import { generateTtsAudio, readyTtsProvider } from '../../providers/speech/output.ts';
import { describeImageWithVision } from '../../providers/vision.ts';
import { searchKey } from '../../providers/web-search/providers.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { getProviderSecret, loadApiSecrets, loadSettings } from '../../state/settings/index.ts';
import { changeSettings } from '../save.ts';
import { editSearchKey } from '../web-search/search-settings.ts';
import { KINDS, modelProviderList, type ModelKind } from './kinds.ts';
import { editMember, removeProvider } from './providers.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
// Many of the requests below are meant to fail, and their messages would bury the test's own
// output.
for (const method of ['log', 'info', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});

/**
 * Settings and keys are stored under separate names, so a key has to vanish from both.
 */
const RECORD = 'ostrel_open_settings';
const TABLE = 'didevurude_open_api_secrets';
const OLD = 'sk-old';

const vendors = fakeVendors();
beforeEach(() => vendors.answer(speaks()));

/** Starts the page anew. */
async function start() {
  // Memory is cleared first, so that what is there afterwards can only have come from the store.
  state.settings = freshSettings();
  loadSettings();
  await loadApiSecrets();
}

/** Makes the page send every kind of request. Those that lack a provider or a key fail. */
async function askEveryone() {
  // The array is emptied in place and returned itself, not as a copy. Look at one call's result
  // before making the next.
  vendors.requests.length = 0;
  // Without a provider for speech input, `asrTarget` may throw at once. The async wrapper turns
  // that into a rejection, which `allSettled` accepts like the others.
  const hear = async () => sendRecording(asrTarget(activeAsrProvider()!), 'AAAA');
  await Promise.allSettled([
    callChatAPI([{ role: 'user', content: '在吗' }]),
    readyTtsProvider().then((provider) => generateTtsAudio('你好', provider)),
    hear(),
    callEmbeddingAPI('海'),
    callRerankAPI('海', ['山', '海']),
    describeImageWithVision('', ['data:image/png;base64,AAAA']),
  ]);
  return vendors.requests;
}

/**
 * Finds providers by the key they hold, not by id, since the ids of providers made from old
 * settings aren't known beforehand.
 */
const holders = () =>
  KINDS.flatMap((kind) =>
    modelProviderList(kind)
      .filter(({ id }) => getProviderSecret(id) === OLD)
      .map(({ id }) => ({ kind, id })),
  );

const entry = { id: 'p', name: '', apiFormat: 'openai-compatible', baseUrl: `${ADDRESSES.openai}/p`, model: 'm' };
const DASHSCOPE_CHAT = { apiFormat: 'dashscope', baseUrl: `${ADDRESSES.dashscope}/compatible-mode/v1`, model: 'm' };

/** Settings as the oldest versions stored them, with the key among them. */
const OLDEST: [string, ModelKind[], object][] = [
  ['a chat model', ['chat'], { baseUrl: `${ADDRESSES.openai}/p`, model: 'm', apiKey: OLD }],
  ['a chat model with the key of its vendor', ['chat', 'tts'], { ...DASHSCOPE_CHAT, dashscopeApiKey: OLD }],
  ['the voice of MiniMax', ['tts'], { minimaxApiKey: OLD, minimaxVoice: 'v', ttsProvider: 'minimax' }],
  ['the voice of OpenAI', ['tts'], { openaiTtsApiKey: OLD, ttsProvider: 'openai-tts' }],
  ['speech in and out with one key', ['asr', 'tts'], { mimoApiKey: OLD, asrProvider: 'mimo' }],
  ['speech in and out with one key', ['asr', 'tts'], { dashscopeApiKey: OLD, asrProvider: 'aliyun' }],
  ['speech input', ['asr'], { asrApiKey: OLD, asrProvider: 'aliyun' }],
  [
    'an embedding',
    ['embedding'],
    { embeddingProviders: [entry], defaultEmbeddingProviderId: 'p', chatProviderKeys: { p: OLD } },
  ],
  ['a rerank', ['rerank'], { rerankProviders: [entry], defaultRerankProviderId: 'p', chatProviderKeys: { p: OLD } }],
];

/**
 * Each entry takes the kind and id of one holder, the signature of `removeProvider`, which can
 * therefore stand here as it is.
 */
const ENDS: [string, (kind: ModelKind, id: string) => void][] = [
  ['replaced', (kind, id) => editMember(kind, id, 'key', 'sk-new')],
  ['emptied', (kind, id) => editMember(kind, id, 'key', '')],
  ['deleted with its provider', removeProvider],
  [
    'replaced, and then deleted with its provider',
    (kind, id) => {
      // When the provider is deleted, its current key is already the new one. A copy of the old
      // key that the first step missed would thus survive the second.
      editMember(kind, id, 'key', 'sk-new');
      removeProvider(kind, id);
    },
  ],
];

// Pairs every kind of old settings with every way to end a key: nine times four gives 36 cases.
test.each(OLDEST.flatMap(([what, kinds, stored]) => ENDS.map(([how, end]) => ({ what, kinds, stored, how, end }))))(
  'the key of $what, once $how, is neither stored nor sent',
  async ({ kinds, stored, how, end }) => {
    emptyStore({ [RECORD]: stored });
    await start();
    const before = holders();
    // One key may belong to several providers, so kinds are compared without duplicates and in
    // alphabetical order. The lists in `OLDEST` must be in that order, too.
    expect([...new Set(before.map(({ kind }) => kind))].toSorted()).toEqual(kinds);
    // Shows that the old key really is in use at first. Without this, its absence later on would
    // prove nothing.
    expect(JSON.stringify(await askEveryone())).toContain(OLD);

    // The holders were collected before the first change. Looking them up again in between could
    // miss one whose key had already gone.
    for (const { kind, id } of before) changeSettings(() => end(kind, id));
    // The first round sees the page in which the change was made. The `start` at its end loads the
    // store again for the second.
    for (const _ of ['this page', 'the next']) {
      expect([values.get(RECORD), values.get(TABLE)].join()).not.toContain(OLD);
      const asked = await askEveryone();
      expect(JSON.stringify(asked)).not.toContain(OLD);
      if (how.includes('deleted')) {
        // Once the holders are deleted, no request may go out at all, not even one without a key.
        // Nor may a provider come back under its old id.
        expect(asked).toEqual([]);
        expect(KINDS.flatMap(modelProviderList).filter(({ id }) => before.some((gone) => gone.id === id))).toEqual([]);
        // The chat list must be quite empty, which also rules out a provider made again from the
        // old settings under a new id.
        if (kinds.includes('chat')) expect(modelProviderList('chat')).toEqual([]);
      }
      await start();
    }
  },
);

// This key belongs to no model provider, so it takes another path, through `editSearchKey`, and
// needs a test of its own.
test('an emptied key of web search doesn’t come back either', async () => {
  emptyStore({ [RECORD]: { tavilyApiKey: OLD } });
  await start();
  expect(searchKey('tavily')).toBe(OLD);
  changeSettings(() => editSearchKey('tavily', ''));
  await start();
  // `join` turns an absent entry into an empty string, so a store without one of the two entries
  // passes as well.
  expect([searchKey('tavily'), values.get(RECORD), values.get(TABLE)].join()).not.toContain(OLD);
});
