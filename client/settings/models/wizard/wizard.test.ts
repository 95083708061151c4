/*
 * Drives the wizard from typed text to stored provider, with real requests to a fake service. The
 * global fetch is replaced, so that even a vendor's address is answered by that service. Most
 * tests open a draft on the last step, fill it by typing or directly, and then detect, fetch or
 * save. They check the draft, the settings and the requests that arrived. Service and settings are
 * shared, so they are reset before each test, and an answer set in one test doesn't reach the
 * next. Only setTimeout and clearTimeout are faked: typing pauses pass by hand, while requests
 * take real time.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Answer, type FakeProvider, json, silence, startFakeProvider } from '../../../../test/fake-provider.ts';
import { emptyStore } from '../../../../test/memory-store.ts';
import { ollama } from '../../../../test/ollama.ts';
import { fetchFrom, speaks } from '../../../../test/provider-dialects.ts';
import { state } from '../../../state/app-state.ts';
import { freshSettings } from '../../../state/settings/defaults.ts';
import { openLayers } from '../../../ui/layers.ts';
import { settingsSections } from '../../frame/sections.ts';
import { modelBindingCurrentId, modelCurrentProvider } from '../bindings.ts';
import { kindRow, type ModelKind, modelProviderList } from '../kinds.ts';
import { modelsPage, openProviderDetail, setModelSectionView } from '../navigation.ts';
import { addProvider } from '../providers.ts';
import { tidyAddress } from '../../pasted.ts';
import { createModelFromAdd, fetchModelAddModels, isOnlyChoice } from './add.ts';
import { doubtAbout, findGap, programGap, protocolStatus } from './doubts.ts';
import {
  candidatesOf,
  changeDraft,
  chooseKind,
  chooseModel,
  chooseService,
  closeModelAddPage,
  currentDraft,
  dropDraft,
  modelAddInput,
  openModelAddPage,
  runModelAddDetect,
  settleAddress,
  stepBack,
} from './draft.ts';
import { startModelWizard } from './index.ts';

// Without a local server, requests go straight to the service.
vi.stubGlobal('location', new URL('file:///index.html'));

/** The fake service, which answers all requests, also those to a vendor's own address. */
let service: FakeProvider;
beforeAll(async () => {
  service = await startFakeProvider();
  vi.stubGlobal('fetch', vi.fn(fetchFrom(service)));
});
afterAll(() => service.close());

// mockClear forgets the counted calls but keeps the replacement of fetch, which is installed only
// once. The list of requests is emptied in place, because the service goes on writing to the same
// array.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.mocked(fetch).mockClear();
  emptyStore();
  state.settings = freshSettings();
  setModelSectionView('overview');
  service.requests.length = 0;
  // Unless a test sets another answer, the service offers 'm' and 'n' and expects the key 'sk'.
  service.answer(speaks({ key: 'sk', models: ['m', 'n'] }));
});

/**
 * Leads straight to the third step. Without a preset it takes the way of the user's own address.
 * The wizard keeps changing the returned object, also when it goes back and forth, so tests can go
 * on reading it.
 */
function begin(kind: ModelKind, preset?: string) {
  openModelAddPage(kind);
  chooseService(preset);
  return currentDraft()!;
}

/** A service that answers when `speak` is called. */
function hesitant(answer: Answer) {
  // The request counts as arrived while its answer still waits. A test can therefore wait for the
  // request, change something and only then let the service speak. Once released, the promise
  // stays resolved, and later requests are answered without delay.
  const { promise, resolve } = Promise.withResolvers<void>();
  const late: Answer = async (request, response) => {
    await promise;
    await answer(request, response);
  };
  return { late, speak: resolve };
}
/**
 * Waits until exactly this many requests have arrived. While timers are faked, waitFor also moves
 * the fake clock with each check, so a typing pause may run out here.
 */
const asked = (count: number) => vi.waitFor(() => expect(service.requests).toHaveLength(count));
const refusal = json({ error: { message: 'no' } }, 401);
/**
 * Refuses whoever doesn't send the x-api-key header, so a request with a bearer token alone gets
 * the 401 and only Anthropic's dialect leads to a list.
 */
const anthropicOnly: Answer = (request, response) =>
  ('x-api-key' in request.headers ? speaks({ models: ['claude'] }) : refusal)(request, response);

// Each letter is followed by 2000 ms, far more than the typing pause of 420 ms. So it isn't the
// timer that holds the request back, but that the address hasn't been marked as complete.
test('no half-typed address gets the key, however slowly it is typed', async () => {
  const draft = begin('chat');
  modelAddInput('key', 'sk');
  for (let length = 1; length <= service.url.length; length += 1) {
    modelAddInput('url', service.url.slice(0, length));
    vi.advanceTimersByTime(2000);
  }
  expect(protocolStatus(draft)).toBe('填写接口地址后自动识别');

  settleAddress(draft);
  // Settling has already started the detection. With address and key unchanged, this call joins it
  // instead of asking again, which is why fetch is counted once.
  await runModelAddDetect(draft);
  expect(fetch).toHaveBeenCalledTimes(1);
  expect(service.requests).toMatchObject([{ path: '/models', headers: { authorization: 'Bearer sk' } }]);
  expect([protocolStatus(draft), candidatesOf(draft)]).toEqual(['识别为「OpenAI 兼容」', ['m', 'n']]);
});

// The third argument marks the pasted address as complete. Each of the three inputs restarts the
// pause, so the 420 ms count from the last one: nothing after 419, one request after one more.
test('a pasted address is asked after a pause, once for a burst of keys', async () => {
  begin('chat');
  modelAddInput('url', `${service.url}/v1`, true);
  for (const key of ['s', 'sk']) modelAddInput('key', key);
  vi.advanceTimersByTime(419);
  expect(service.requests).toEqual([]);
  vi.advanceTimersByTime(1);
  await asked(1);
});

// The columns are the preset, the path added to the fake service's address, the key, the answer,
// the stored format and the status. With an empty path the preset keeps its own address, which the
// replaced fetch answers as well.
test.each<[string, string | undefined, string, string, Answer, string, string]>([
  [
    'a refusal proves nothing against a vendor at home',
    'anthropic',
    '',
    'wrong',
    refusal,
    'anthropic',
    '识别为「Anthropic Claude」（地址连通但 Key 被拒，保存后请检查 Key）',
  ],
  [
    'where no key was given, none was refused',
    'deepseek',
    '',
    '',
    refusal,
    'openai-compatible',
    '识别为「OpenAI 兼容」',
  ],
  [
    'a relay in the vendor’s place speaks for itself',
    'deepseek',
    '/relay',
    'sk',
    anthropicOnly,
    'anthropic',
    '识别为「Anthropic Claude」',
  ],
  [
    'a relay that says nothing is taken for the vendor',
    'anthropic',
    '/relay',
    'sk',
    json({}, 500),
    'anthropic',
    '识别为「Anthropic Claude」',
  ],
  [
    'an unknown service that says nothing',
    undefined,
    '/x',
    'sk',
    json({}, 404),
    'openai-compatible',
    '未能识别，将按「OpenAI 兼容」保存',
  ],
])('%s', async (_, preset, path, key, answer, format, status) => {
  service.answer(answer);
  const draft = begin('chat', preset);
  if (path) modelAddInput('url', service.url + path);
  modelAddInput('key', key);
  // The user was told what is wrong with the key, and saves nevertheless.
  changeDraft({ name: '甲', doubtedKey: key });
  modelAddInput('model', 'm');
  // The detection has no answer yet.
  const saving = createModelFromAdd(draft);
  // The save was pressed first and has to wait for this same detection. Otherwise the relay in
  // DeepSeek's place would be stored with the preset's 'openai-compatible' and not with
  // 'anthropic'.
  await runModelAddDetect(draft);
  expect(protocolStatus(draft)).toBe(status);
  expect(await saving).toBe(true);
  expect(state.settings.chatProviders).toMatchObject([{ apiFormat: format, selectedModels: ['m'] }]);
});

// The list that 'sk' obtained ties the Anthropic format to the address. When 'skk' is refused
// there, the status has to add the complaint about the key and still name that format.
test('a key that is refused takes back nothing that another has shown', async () => {
  service.answer(anthropicOnly);
  const draft = begin('chat');
  // Written directly into the draft, so that no typing timer is started beside the detection that
  // the test runs itself.
  Object.assign(draft, { url: service.url, key: 'sk' });
  await runModelAddDetect(draft);
  service.answer(refusal);
  modelAddInput('key', 'skk');
  await runModelAddDetect(draft);
  expect(protocolStatus(draft)).toContain('识别为「Anthropic Claude」（地址连通但 Key 被拒');
});

// The request with key 'a' hangs while the one with 'b' is answered with 'claude'. When the first
// finally brings 'old', its detection is no longer the draft's current one, and its result is
// dropped. Its promise completes all the same, so it can be awaited.
test('a late answer to an earlier detection is ignored', async () => {
  const first = hesitant(speaks({ models: ['old'] }));
  service.answer(first.late, anthropicOnly);
  const draft = begin('chat');
  Object.assign(draft, { url: `${service.url}/v1`, key: 'a' });
  const early = runModelAddDetect(draft);
  await asked(1);
  draft.key = 'b';
  await runModelAddDetect(draft);
  first.speak();
  await early;
  expect([protocolStatus(draft), candidatesOf(draft)]).toEqual(['识别为「Anthropic Claude」', ['claude']]);
});

// The number tells how many providers are stored in the end. A second press during the save must
// not add another, hence 1. In the other rows the draft is closed or replaced, and the waiting
// save has to notice that and store nothing.
test.each<[string, () => void, number]>([
  ['pressing again adds no second one', () => void createModelFromAdd(currentDraft()!), 1],
  ['going back adds nothing', closeModelAddPage, 0],
  ['closing the panel adds nothing', dropDraft, 0],
  ['another wizard is another matter', () => openModelAddPage('chat'), 0],
])('while a save waits for the service, %s', async (_, meanwhile, count) => {
  const answer = hesitant(speaks({ models: ['m'] }));
  service.answer(answer.late);
  const draft = begin('chat', 'deepseek');
  draft.key = 'sk';
  const saving = createModelFromAdd(draft);
  // Makes sure that the save is really waiting for an answer before something else happens.
  await asked(1);
  expect(draft.isSaving).toBe(true);
  meanwhile();
  answer.speak();
  expect(await saving).toBe(count === 1);
  expect(state.settings.chatProviders).toHaveLength(count);
});

test('a service that never answers delays the save by a timeout only', async () => {
  service.answer(silence);
  const draft = begin('chat');
  Object.assign(draft, { name: '甲', url: service.url, model: 'm' });
  const saving = createModelFromAdd(draft);
  // Nothing has started a detection before the save, so the save itself must have done it, and
  // before its first pause, as the status is read right after the call.
  expect(protocolStatus(draft)).toBe('正在识别…');
  // Moves the fake clock by 20 seconds and lets promises settle between the timers. The request
  // has to be given up within that time.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await saving).toBe(true);
});

// Choosing the same kind and service again keeps the texts. Another kind empties them, although
// the draft is still the same object.
test('going back a step keeps what was typed', () => {
  const draft = begin('chat');
  changeDraft({ name: '甲', url: 'https://a.test', key: 'sk' });
  stepBack();
  chooseService();
  expect(draft).toMatchObject({ step: 3, name: '甲', url: 'https://a.test', key: 'sk' });
  stepBack();
  chooseKind('embedding');
  chooseService();
  expect(draft).toMatchObject({ step: 3, name: '', url: '', key: '' });
});

// The key goes when the vendor changes, from DeepSeek to OpenAI in the first round and from there
// to the user's own address in the second. It is typed anew in each round, or the second would
// find it empty already.
test('a key is kept for the vendor for which it was typed, and no other', () => {
  const draft = begin('chat', 'deepseek');
  modelAddInput('key', 'sk');
  stepBack();
  chooseService('deepseek');
  expect(draft.key).toBe('sk');
  for (const other of ['openai', undefined]) {
    modelAddInput('key', 'sk');
    stepBack();
    chooseService(other);
    expect(draft.key).toBe('');
  }
});

// A model of ' ' counts as not filled in. The result is the number of models in the list, here 2,
// while the form gets the one that fits the kind, although it stands second.
test('the fetched models fill the form, unless the user has changed the address', async () => {
  service.answer(speaks({ key: 'sk', models: ['chat-m', 'text-embedding-n'] }));
  const draft = begin('embedding', 'openai-compatible');
  Object.assign(draft, { url: service.url, key: 'sk', model: ' ' });
  expect(await fetchModelAddModels(draft)).toBe(2);
  expect([draft.model, candidatesOf(draft)]).toEqual(['text-embedding-n', ['chat-m', 'text-embedding-n']]);
  draft.key = 'wrong';
  await expect(fetchModelAddModels(draft)).rejects.toThrow('Incorrect API key');

  // Once the address has changed, a late list and a late refusal are treated alike: the result is
  // 0, nothing is thrown, the model stays and the fetch is marked as over.
  for (const answer of [speaks({ models: ['late'] }), refusal]) {
    const { late, speak } = hesitant(answer);
    service.answer(late);
    // The earlier requests are removed, or the wait for one request below would not be for the one
    // of this round.
    service.requests.length = 0;
    draft.url = service.url;
    const fetching = fetchModelAddModels(draft);
    await asked(1);
    draft.url = 'https://other.test';
    speak();
    expect(await fetching).toBe(0);
    expect(draft).toMatchObject({ model: 'text-embedding-n', isFetching: false });
  }
});

// The preset brings 'claude-sonnet-4-5'. It is replaced only if the list lacks it and has a chat
// model to offer, and then by 'claude-sonnet-5' and not by the first of the list. A typed name
// stays, even one that the list doesn't have.
test.each<[string, typed: string, models: string[], model: string, note: boolean]>([
  ['a preset’s model that is gone is replaced', '', ['claude-haiku-5', 'claude-sonnet-5'], 'claude-sonnet-5', true],
  ['a preset’s model that is there stays', '', ['claude-sonnet-4-5', 'claude-sonnet-5'], 'claude-sonnet-4-5', false],
  ['what the user has typed stays', 'claude-own', ['claude-sonnet-5'], 'claude-own', false],
  ['no chat model among them: it stays', '', ['bge-m3'], 'claude-sonnet-4-5', false],
])('the list that comes with the wire format: %s', async (_, typed, models, model, isReplaced) => {
  service.answer(speaks({ key: 'sk', models }));
  const draft = begin('chat', 'anthropic');
  if (typed) modelAddInput('model', typed);
  modelAddInput('key', 'sk');
  // Saved before the list has come.
  expect(await createModelFromAdd(draft)).toBe(true);
  const [provider] = state.settings.chatProviders;
  expect(provider).toMatchObject({ models, selectedModels: [model] });
  // The default has to name the replaced model as well, or it would point to one that the provider
  // doesn't offer.
  expect(state.settings.defaultChatModel).toEqual({ providerId: provider!.id, model });
  expect(draft.lackedModel !== '').toBe(isReplaced);
});

test('a program on the user’s own computer says which models it has, or else what to do first', async () => {
  const draft = begin('chat', 'ollama');
  // Nobody listens there.
  draft.url = 'http://127.0.0.1:1/v1';
  // Without an answer there is no list and so no model to save. The gap belongs to the model's
  // field, but its text tells the user to start the program.
  expect(await createModelFromAdd(draft)).toBe(false);
  expect(findGap(draft)).toEqual({ field: 'model', text: expect.stringMatching(/^Ollama 没有回应，请先启动它/) });

  draft.url = `${service.url}/v1`;
  service.answer(ollama(4096, null));
  await expect(fetchModelAddModels(draft)).rejects.toThrow('Ollama 里还没有模型');
  // The empty program is reported as a gap and not a second time as a doubt.
  expect([programGap(draft), doubtAbout(draft)]).toEqual([expect.stringMatching(/^Ollama 里还没有模型/), '']);

  service.answer(ollama(4096, ['nomic-embed-text:latest', 'qwen3:8b']));
  // The embedding model comes first in the list, yet the chat model is chosen. No key is entered
  // in this test, and the save succeeds without one.
  expect(await fetchModelAddModels(draft)).toBe(2);
  expect([programGap(draft), draft.model]).toEqual(['', 'qwen3:8b']);
  expect(await createModelFromAdd(draft)).toBe(true);
  expect(kindRow('chat').gap(state.settings.chatProviders[0]!)).toBe(null);
});

// 'n' was picked from the first service's list and not typed, so it gives way when the relay
// offers only 'relayed'. A typed name would have stayed.
test('a model that was chosen from one service’s list isn’t asked of another', async () => {
  const draft = begin('chat', 'deepseek');
  modelAddInput('key', 'sk');
  await runModelAddDetect(draft);
  chooseModel('n');
  service.answer(speaks({ models: ['relayed'] }));
  modelAddInput('url', `${service.url}/v1`);
  await runModelAddDetect(draft);
  expect(draft.model).toBe('relayed');
});

// For these kinds the address decides and not the preset: 'mimo' led to another host becomes
// 'openai-tts'. In 'minimax.relay.test' the vendor's name is followed by two more labels, so it
// isn't the vendor's domain, while 'api.minimax.chat' is. An empty address leaves the preset's own
// in place.
test.each<[ModelKind, string | undefined, string, string]>([
  ['tts', 'minimax', '', 'minimax'],
  ['tts', 'mimo', 'https://voice.test/v1', 'openai-tts'],
  ['tts', undefined, 'https://api.minimax.chat/v1', 'minimax'],
  ['tts', undefined, 'https://minimax.relay.test', 'openai-tts'],
  ['tts', undefined, 'https://dashscope.aliyuncs.com/api', 'dashscope'],
  ['asr', undefined, 'https://dashscope.aliyuncs.com/api', 'aliyun'],
  ['asr', 'aliyun', 'https://ear.test', 'mimo'],
  ['embedding', undefined, 'https://a.test/v1/embeddings', 'openai-compatible'],
  ['rerank', 'rerank', 'https://a.test/v1', 'rerank'],
])('%s, %s at %j is added as %s', async (kind, preset, url, protocol) => {
  // An earlier provider with nothing filled in. The new one is therefore second in the list, at
  // index 1, and the binding has to move to it at the end.
  addProvider(kind, protocol, {});
  const draft = begin(kind, preset);
  changeDraft({ name: ' 甲 ', model: 'm', key: 'sk', ...(url && { url }) });
  expect(await createModelFromAdd(draft)).toBe(true);
  const added = modelProviderList(kind)[1]!;
  expect(added).toMatchObject({ name: '甲', apiFormat: protocol, model: 'm', baseUrl: tidyAddress(url, kind) });
  expect(modelsPage).toEqual({ view: 'providers', kind, openId: added.id });
  // Protocols of these kinds are told from the address alone, so saving sends no request.
  expect(service.requests).toEqual([]);

  expect(modelBindingCurrentId(kind)).toBe(added.id);
});

// The address takes the speech away from the preset's service, so the preset's protocol, model and
// voice no longer fit. An empty model is filled with one that exists there, and a typed one stays;
// the voice is 'alex' in each row.
test.each([
  ['openai-tts', '', 'FunAudioLLM/CosyVoice2-0.5B'],
  ['mimo', '', 'FunAudioLLM/CosyVoice2-0.5B'],
  ['openai-tts', 'fnlp/MOSS-TTSD-v0.5', 'fnlp/MOSS-TTSD-v0.5'],
])('speech of %s, led to SiliconFlow with %j typed, asks for what is there', async (preset, typed, model) => {
  const draft = begin('tts', preset);
  modelAddInput('key', 'sk');
  modelAddInput('url', 'https://api.siliconflow.cn/v1');
  if (typed) modelAddInput('model', typed);
  settleAddress(draft);
  await createModelFromAdd(draft);
  expect(modelProviderList('tts')[0]).toMatchObject({ apiFormat: 'openai-tts', model, voice: 'alex' });
});

// Each kind gets two providers, both with the default switched off. For chat and tts the first
// becomes the current one nevertheless, and the second doesn't displace it. The other kinds end
// without a current provider.
test.each<[ModelKind, isUsed: boolean]>([
  ['chat', true],
  ['tts', true],
  ['asr', false],
  ['embedding', false],
  ['rerank', false],
])(
  'a provider of kind %s becomes the default only when asked to, or where she can’t do without: %s',
  async (kind, isUsed) => {
    for (const name of ['甲', '乙']) {
      const draft = begin(kind, kindRow(kind).services[0]!.id);
      changeDraft({ name, key: 'sk', setDefault: false });
      // Has to be asked before the save, since the save adds the very provider that the answer
      // depends on.
      expect(isOnlyChoice(draft)).toBe(isUsed && name === '甲');
      await createModelFromAdd(draft);
    }
    const [first] = modelProviderList(kind);
    expect(modelCurrentProvider(kind)?.provider).toBe(isUsed ? first : undefined);
  },
);

// The user's own address brings no preset model. The choice passes over the first of the list and
// the embedding model, and a typed name comes before the list.
test.each([
  ['is chosen from the list', '', 'deepseek-v4-flash'],
  ['stays as the user has typed it', 'own', 'own'],
])('at an address of the user’s own, the model %s', async (_, typed, model) => {
  service.answer(speaks({ models: ['gpt-6.2-sol', 'deepseek-v4-flash', 'deepseek-v4-pro', 'bge-m3'] }));
  const draft = begin('chat');
  changeDraft({ name: '甲', url: service.url });
  if (typed) modelAddInput('model', typed);
  // The list hasn't come yet.
  expect(await createModelFromAdd(draft)).toBe(true);
  expect(state.settings.chatProviders[0]!.selectedModels).toEqual([model]);
});

// The rows fill one text after the other, which shows the order in which gaps are named: name,
// address, key, model. 'a.test' is accepted without a scheme, but 'deepseek' is not. At an address
// of the user's own computer no key is asked for, so the last row goes straight to the model.
test.each([
  [{}, 'name', '请填写名称'],
  [{ name: '甲' }, 'url', '请填写接口地址'],
  [{ name: '甲', url: 'deepseek' }, 'url', '接口地址不完整，应类似 https://api.example.com/v1'],
  [{ name: '甲', url: 'a.test' }, 'key', '还没有填 Key'],
  [{ name: '甲', url: 'a.test', key: 'sk' }, 'model', '请填写模型名'],
  [{ name: '甲', url: '127.0.0.1:1' }, 'model', '请填写模型名'],
])('%j lacks something', async (texts, field, text) => {
  const draft = begin('chat');
  changeDraft(texts);
  expect(findGap(draft)).toEqual({ field, text });
  expect(await createModelFromAdd(draft)).toBe(false);
});

/**
 * Has the look of a real key, unlike the short 'sk' elsewhere, because it must be recognised when
 * it stands in another field.
 */
const KEY = 'sk-0123456789abcdef0123';
test.each<[string, typed: Partial<Record<'name' | 'url' | 'key', string>>]>([
  ['key and address are mixed up', { url: KEY, key: 'https://api.deepseek.com' }],
  ['the key is in the field of the name', { name: KEY, key: '' }],
])('what was entered in the wrong field is put right: %s', async (_, typed) => {
  service.answer(speaks({ key: KEY, models: ['m'] }));
  const draft = begin('chat', 'deepseek');
  changeDraft(typed);
  // Settling the address is the moment when the fields are sorted out. Both rows have to end
  // alike: the name is the preset's again, and the address has its version segment.
  settleAddress(draft);
  expect(draft).toMatchObject({ name: 'DeepSeek', url: 'https://api.deepseek.com/v1', key: KEY });
});

// The model is empty too, but only because the refusal kept the list away. Naming the model as the
// gap would mislead the user. With another key that is accepted, the list supplies 'm' and the
// save succeeds.
test('where a refused key is why no model is known, the key is what is missing', async () => {
  service.answer(refusal);
  const draft = begin('chat');
  changeDraft({ name: '甲', url: service.url, key: KEY });
  expect(await createModelFromAdd(draft)).toBe(false);
  expect(findGap(draft)?.field).toBe('key');
  service.answer(speaks({ models: ['m'] }));
  modelAddInput('key', `${KEY}4`);
  expect(await createModelFromAdd(draft)).toBe(true);
});

// The first press only raises the doubt, and a second with the same key confirms it. Only the last
// doubted key is remembered: after the detour over the changed key, the first key has to be
// confirmed again.
test.each([
  ['that is refused', KEY],
  ['that is missing', ''],
])('a key %s is saved only by another press, unless it was changed', async (_, key) => {
  // Only 'sk' is accepted, so both the long key and its changed form are refused.
  service.answer(speaks({ key: 'sk', models: ['m'] }));
  const draft = begin('chat', 'deepseek');
  changeDraft({ key });
  expect(await createModelFromAdd(draft)).toBe(false);
  expect(findGap(draft)?.field).toBe('key');
  modelAddInput('key', `${KEY}4`);
  expect(await createModelFromAdd(draft)).toBe(false);
  modelAddInput('key', key);
  // The two saves run one after the other, as the second await starts only when the first has
  // completed.
  expect([await createModelFromAdd(draft), await createModelFromAdd(draft)]).toEqual([false, true]);
});

test.each([
  ['k', false],
  ['', true],
])('a provider without a key takes the place of one with the key "%s": %s', async (apiKey, isUsed) => {
  const first = addProvider('embedding', 'openai-compatible', { apiKey, model: 'm' });
  state.settings.defaultEmbeddingProviderId = first;
  const draft = begin('embedding', 'openai-compatible');
  // Equals the draft's empty key, so the missing key counts as already confirmed and the first
  // press saves.
  changeDraft({ doubtedKey: '' });
  expect(await createModelFromAdd(draft)).toBe(true);
  expect(state.settings.defaultEmbeddingProviderId !== first).toBe(isUsed);
});

// The wizard was opened from the detail page of a tts provider. Although the kind is changed to
// chat on the way, leaving the first step has to lead back to that very provider. The second
// provider makes sure that there is another one to confuse it with.
test('the way back leads to where the wizard was opened', () => {
  const id = addProvider('tts', 'mimo', {});
  addProvider('tts', 'mimo', {});
  openProviderDetail('tts', id);
  openModelAddPage('tts');
  chooseKind('chat');
  for (const step of [1, null]) {
    stepBack();
    expect(currentDraft()?.step ?? null).toBe(step);
  }
  expect(modelsPage).toEqual({ view: 'providers', kind: 'tts', openId: id });
});

test('going back leads through all steps, wherever the focus is, but not while the model is saved', () => {
  startModelWizard();
  // Sends Escape to the body and not to an element of the wizard. It returns the view, the step
  // and the number of open layers, which equals the step number, as each step has a layer of its
  // own.
  const goBack = () => {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    return [modelsPage.view, currentDraft()?.step, openLayers().length];
  };
  begin('chat');
  changeDraft({ isSaving: true });
  expect(goBack()).toEqual(['add', 3, 3]);
  changeDraft({ isSaving: false });
  // The three calls run from left to right, each leaving one step. The last one closes the wizard,
  // so there is neither a draft nor a layer any more.
  expect([goBack(), goBack(), goBack()]).toEqual([
    ['add', 2, 2],
    ['add', 1, 1],
    ['overview', undefined, 0],
  ]);
  begin('chat');
  // Closing the settings has to remove the layers of all three steps at once, without a press for
  // each.
  settingsSections.closing.call();
  expect(openLayers()).toEqual([]);
});
