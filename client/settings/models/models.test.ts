/*
 * Checks the rules for choosing, replacing and deleting models and their providers, mostly by
 * changing the shared state and reading it back. Before each test the store is emptied and the
 * settings are replaced by a small fixture with two chat providers; many tests then put in
 * settings of their own. Changes mostly go through changeSettings, as they do in the program, so
 * that their consequences for other settings are covered as well. A few tests press real buttons
 * and wait for the question that opens, and they cancel it before they end.
 */
import { beforeEach, expect, test } from 'vitest';
import { emptyStore, values } from '../../../test/memory-store.ts';
import { modelsNamed } from '../../providers/models/model-list.ts';
import { noteRefusal } from '../../providers/models/successor.ts';
import { activeChatSettings, chatModelKey } from '../../providers/models/pairs.ts';
import { tickModel } from '../../providers/models/successor.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { openSettings, startSettings } from '../index.ts';
import { changeSettings } from '../save.ts';
import {
  addModelFallback,
  applyModelBinding,
  bindVision,
  describeModelOverview,
  embeddingChoiceNote,
  memoryChoice,
  modelCurrentProvider,
  moveModelFallback,
  shownFallbacks,
  recallChoice,
  recallChoices,
  repairReferences,
  visionChoice,
  visionChoices,
} from './bindings.ts';
import { elements } from '../../ui/elements.ts';
import { openLayers } from '../../ui/layers.ts';
import { draw } from '../../ui/template.ts';
import { kindRow, KINDS, type ModelKind, modelProviderList } from './kinds.ts';
import { openMissingField } from './detail-fields.ts';
import { askToDelete, providerList } from './provider-list.ts';
import {
  addOfferedModels,
  addProvider,
  editMember,
  removeChatProviderModelById,
  removeProvider,
  takeOfferedModel,
} from './providers.ts';
import { changeDraft, chooseService, currentDraft, openModelAddPage } from './wizard/draft.ts';

/**
 * Both lists are the same array, so code that changed one in place would change the other too. The
 * model is left empty, which the tests of gaps rely on.
 */
const chat = (id: string, ...selectedModels: string[]): ProviderProfile => {
  return {
    id,
    name: id,
    apiFormat: 'openai-compatible',
    baseUrl: `https://${id}.test`,
    model: '',
    models: selectedModels,
    selectedModels,
  };
};
const pair = (providerId: string, model: string) => ({ providerId, model });

/**
 * Starts from fresh settings, so nothing of the fixture remains unless it is passed in.
 * Conversations aren't part of it: a test that needs some sets them itself.
 */
function have(settings: Partial<Settings> = {}) {
  emptyStore();
  state.settings = { ...freshSettings(), ...settings };
}
// Both providers offer a model named m, so code that compared names without the provider would be
// caught. Only a has a key.
beforeEach(() =>
  have({
    chatProviders: [chat('a', 'm', 'n'), chat('b', 'm')],
    chatProviderKeys: { a: 'key' },
    defaultChatModel: pair('a', 'm'),
  }),
);

/**
 * A protocol for each kind, as one that fits chat needn't exist for the others.
 */
const PROTOCOLS: Record<ModelKind, string> = {
  chat: 'anthropic',
  asr: 'mimo',
  tts: 'minimax',
  embedding: 'openai-compatible',
  rerank: 'rerank',
};

// Runs the same life for all kinds: two providers are added, the first is chosen, then both are
// deleted one after the other.
test.each(KINDS)('a provider of kind %s comes into use, and goes with its key', (kind) => {
  have();
  // The spaces around the name must be gone afterwards: ' 甲 ' is expected back as '甲'.
  const add = () =>
    changeSettings(() => addProvider(kind, PROTOCOLS[kind], { name: ' 甲 ', apiKey: ' secret ', model: 'x' }));
  const [first, second] = [add(), add()];
  // A chat binding names provider and model, as in 'id|x'. The other kinds are bound to the
  // provider alone.
  changeSettings(() => applyModelBinding(kind, kind === 'chat' ? `${first}|x` : first));
  expect(modelProviderList(kind)).toHaveLength(2);
  expect(modelCurrentProvider(kind)?.provider).toMatchObject({ id: first, name: '甲', apiFormat: PROTOCOLS[kind] });
  // The key may show up only in the store of secrets, not in the settings that are saved beside
  // it.
  expect([values.get('ostrel_open_settings'), values.get('didevurude_open_api_secrets')]).toEqual([
    expect.not.stringContaining('secret'),
    expect.stringContaining('secret'),
  ]);

  changeSettings(() => removeProvider(kind, first));
  // Speech recognition sends recordings away, so only the user chooses its provider.
  expect(modelCurrentProvider(kind)?.provider.id).toBe(kind === 'asr' ? undefined : second);
  changeSettings(() => removeProvider(kind, second));
  expect(modelCurrentProvider(kind)).toBeNull();
  // Deleting the provider must also remove its key from what is stored, not just from the list.
  expect(values.get('didevurude_open_api_secrets')).not.toContain('secret');
});

test('a finger that taps a provider twice isn’t asked whether to delete it', async () => {
  const box = document.createElement('div');
  draw(box, providerList('chat'));
  // The detail of a click event is its count: 2 is the second click of a double tap, 1 a single
  // one.
  const press = (detail: number) =>
    box.querySelector('.prov-del')!.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
  press(2);
  // Gives a question that was wrongly asked the time to open, so that the check below can't pass
  // too early.
  await new Promise((done) => setTimeout(done));
  expect(openLayers()).toEqual([]);
  press(1);
  await expect.poll(openLayers).toHaveLength(1);
  // Closes the question, so that no layer stays open for the tests that follow.
  elements.customModalCancelBtn!.click();
});

// The model a|m is put to every use at once, so that one deletion shows what becomes of each of
// them.
test('whatever used a model lets go of it, and the default falls to the next', () => {
  Object.assign(state.settings, {
    fallbackChatModels: [pair('a', 'm'), pair('b', 'm')],
    memoryModelPair: pair('a', 'm'),
    autoMemory: true,
    visionEnabled: true,
    visionProviderId: 'a',
    visionModel: 'm',
  });
  // One conversation uses the model that goes, one uses another model of the same provider, and
  // one has no model of its own.
  state.conversations = [pair('a', 'm'), pair('a', 'n'), null].map((modelPair, at) => ({
    id: `c${at}`,
    messages: [],
    modelPair,
  }));
  const ownModels = () => state.conversations.map(({ modelPair }) => modelPair?.model);
  changeSettings(() => removeChatProviderModelById('a', 'm'));
  // The first conversation loses its model and isn't given another; the second keeps n.
  expect(ownModels()).toEqual([undefined, 'n', undefined]);
  // The default moves on to n of the same provider. The fallbacks just lose their entry, memory
  // goes back to no model of its own, and pictures are switched off instead of being sent to a
  // model that nobody chose.
  expect(state.settings).toMatchObject({
    defaultChatModel: pair('a', 'n'),
    fallbackChatModels: [pair('b', 'm')],
    memoryModelPair: null,
    visionEnabled: false,
    visionModel: '',
  });
  changeSettings(() => removeProvider('chat', 'a'));
  expect(state.settings.defaultChatModel).toEqual(pair('b', 'm'));
  changeSettings(() => removeProvider('chat', 'b'));
  // A pair of two empty strings is how the settings say that there is no default model.
  expect(state.settings).toMatchObject({ defaultChatModel: pair('', ''), fallbackChatModels: [] });
});

// The refused model a|m is the default, a fallback, and the model for memory and pictures, while
// b|m and a|n stand beside it to show that they are left alone.
test('a model takes the place of those that its service has refused, and of no other', () => {
  const refused = { ...pair('a', 'm'), apiFormat: '', baseUrl: '', apiKey: '' };
  noteRefusal(refused, true);
  Object.assign(state.settings, {
    fallbackChatModels: [pair('b', 'm'), pair('a', 'm'), pair('a', 'n')],
    memoryModelPair: pair('a', 'm'),
    visionProviderId: 'a',
    visionModel: 'm',
  });
  state.conversations = [pair('a', 'm'), pair('a', 'n')].map((modelPair, at) => ({
    id: `c${at}`,
    messages: [],
    modelPair,
  }));
  // An embedding model can't chat, so ticking it must not make it the successor.
  changeSettings(() => tickModel('a', 'bge-m3'));
  expect(state.settings.defaultChatModel).toEqual(pair('a', 'm'));
  changeSettings(() => tickModel('a', 'new'));
  // The new model takes the exact place of the refused one: of the fallbacks b|m, a|m and a|n only
  // the middle one changes, and the order stays.
  expect(state.settings).toMatchObject({
    defaultChatModel: pair('a', 'new'),
    fallbackChatModels: [pair('b', 'm'), pair('a', 'new'), pair('a', 'n')],
    memoryModelPair: pair('a', 'new'),
    visionModel: 'new',
  });
  expect(state.conversations.map(({ modelPair }) => modelPair?.model)).toEqual(['new', 'n']);
  // Takes back the refusal noted at the start, so that it can't affect later tests.
  noteRefusal(refused, false);
});

const FIRST = { id: 'first', name: '默认', apiFormat: 'openai-compatible', baseUrl: 'https://api.deepseek.com/v1' };
// An empty key and a missing entry differ here. With { first: '' } the provider never had a key
// and doesn't count; with {} its key was lost, and it does. An address on the user's own computer
// counts without a key.
test.each<[string, Partial<ProviderProfile>, keys: Record<string, string>, isThere: boolean]>([
  ['that no key was ever for', {}, { first: '' }, false],
  ['that has a key', {}, { first: 'k' }, true],
  ['that has lost its key', {}, {}, true],
  ['that runs at home', { baseUrl: 'http://127.0.0.1:11434/v1' }, { first: '' }, true],
])('the first provider, %s, counts as one', async (_, fields, chatProviderKeys, isThere) => {
  have({
    chatProviders: [{ ...FIRST, model: 'm', selectedModels: ['m'], ...fields }],
    chatProviderKeys,
    defaultChatModel: pair('first', 'm'),
    fallbackChatModels: [pair('first', 'm')],
    ttsProviderMigrated: true,
  });
  expect(modelProviderList('chat').length > 0).toBe(isThere);
  expect(activeChatSettings().missing).toBe(isThere ? undefined : 'provider');
  const id = changeSettings(() => addProvider('chat', 'anthropic', { apiKey: 'k', model: 'own' }));
  // A first provider that doesn't count gives way to the one that is added. One that counts stays
  // ahead of it and remains the default.
  expect(state.settings.chatProviders.map((provider) => provider.id)).toEqual(isThere ? ['first', id] : [id]);
  expect(state.settings.defaultChatModel).toEqual(isThere ? pair('first', 'm') : pair(id, 'own'));
  expect(state.settings.fallbackChatModels).toHaveLength(isThere ? 1 : 0);
});

test('whoever fills in the wizard is asked before a notice leads them elsewhere', async () => {
  openModelAddPage('chat');
  chooseService();
  changeDraft({ key: 'sk' });
  // Leads away from the wizard, which has a key typed in by now, so a question is expected before
  // the draft is given up.
  openMissingField({ kind: 'chat', id: 'a' });
  await expect.poll(openLayers).toHaveLength(1);
  elements.customModalCancelBtn!.click();
  await expect.poll(openLayers).toEqual([]);
  // Cancelling must leave the draft as it was, with the key still in it.
  expect(currentDraft()?.key).toBe('sk');
});

const OLD = 'claude-sonnet-4-20250514';
// The last column is a text that the message to the user must contain. Where it is empty, nothing
// was replaced and there must be no message.
test.each<[string, Partial<ProviderProfile>, ticked: string[], note: string]>([
  ['a preset’s model gives way', { models: [], selectedModels: [OLD] }, ['claude-sonnet-5'], OLD],
  ['also beside another', { models: [OLD], selectedModels: [OLD, 'own'] }, ['claude-sonnet-5', 'own'], OLD],
  ['one added by hand stays', { models: [], selectedModels: ['own', OLD] }, ['own', OLD], ''],
  ['the user’s only one stays', { models: [], selectedModels: ['own'] }, ['own'], ''],
])('a fetched list without the provider’s model: %s', (_, fields, ticked, note) => {
  have({
    chatProviders: [{ ...chat('a'), ...fields }],
    defaultChatModel: pair('a', fields.selectedModels![0]!),
    fallbackChatModels: [pair('a', OLD), pair('a', 'claude-sonnet-5')],
    memoryModelPair: pair('a', OLD),
  });
  state.conversations = [{ id: 'c', messages: [], modelPair: pair('a', OLD) }];
  // The successor isn't simply the first name offered: claude-opus-5 comes first, but the old
  // Sonnet model is followed by claude-sonnet-5.
  const told = changeSettings(() => addOfferedModels('a', ['claude-opus-5', 'claude-sonnet-5', 'text-embedding-5']));
  // Every string includes the empty one, so the first half proves nothing for an empty note. The
  // second half then demands that the message is empty too.
  expect(told.includes(note) && Boolean(told) === Boolean(note)).toBe(true);
  expect(state.settings.chatProviders[0]!.selectedModels).toEqual(ticked);
  expect(state.settings.defaultChatModel).toEqual(pair('a', ticked[0]!));
  if (!note) return;
  const next = pair('a', 'claude-sonnet-5');
  // Replacing the old model would leave claude-sonnet-5 twice among the fallbacks, so the two
  // entries must become one.
  expect(state.settings).toMatchObject({ fallbackChatModels: [next], memoryModelPair: next });
  expect(state.conversations[0]!.modelPair).toEqual(next);
});

// A name is matched without the part before the slash, so bge-m3 becomes BAAI/bge-m3. An own model
// that isn't offered stays, and an empty one takes the first embedding model, passing over chat-m.
test.each([
  ['bge-m3', ['BAAI/bge-m3', 'Qwen/Qwen3-8B'], 'BAAI/bge-m3'],
  // Its vectors are kept under the name that it has.
  ['bge-m3', ['bge-large', 'bge-m3:latest'], 'bge-m3'],
  ['own', ['BAAI/bge-m3'], 'own'],
  ['', ['chat-m', 'e5-large'], 'e5-large'],
])('an embedding provider with the model "%s", of a service that offers %j, uses "%s"', (model, names, next) => {
  have({ embeddingProviders: [{ ...chat('a'), model }] });
  takeOfferedModel('embedding', 'a', modelsNamed(names));
  expect(state.settings.embeddingProviders[0]!.model).toBe(next);
});

// The provider called near has an address on localhost, so choosing it sends nothing to a company
// and needs no note.
test.each([
  ['', true],
  ['far', true],
  ['near', false],
])('who chooses the embedding provider "%s" reads that it gets all conversations: %s', (choice, isTold) => {
  const near = { ...chat('near'), baseUrl: 'http://localhost:11434/v1' };
  have({ embeddingProviders: [chat('far'), near] });
  expect(embeddingChoiceNote(choice)).toBe(isTold ? '选用后，全部对话和记忆都会发给这家服务商。' : '');
});

test('no embedding model becomes the default by itself', () => {
  have({ chatProviders: [chat('a', 'm', 'bge-m3')], defaultChatModel: pair('a', 'm') });
  changeSettings(() => removeChatProviderModelById('a', 'm'));
  // Only bge-m3 is left, which can't chat, so the default becomes empty. The next chat model that
  // is ticked fills it again.
  expect(state.settings.defaultChatModel).toEqual(pair('', ''));
  changeSettings(() => tickModel('a', 'n'));
  expect(state.settings.defaultChatModel).toEqual(pair('a', 'n'));
});

// Speech recognition is left out, because no other provider takes over there when the one in use
// is deleted.
test.each<[ModelKind, protocol: string]>([
  ['chat', 'anthropic'],
  ['tts', 'openai-tts'],
  ['embedding', 'openai-compatible'],
  ['rerank', 'rerank'],
])('the deleted default of kind %s is followed by the first that can answer', (kind, protocol) => {
  have();
  // The second of the three has no key. After the first is deleted, the third must be chosen
  // although the second comes earlier in the list.
  const ids = ['k', '', 'k'].map((apiKey) => addProvider(kind, protocol, { apiKey, model: 'm' }));
  applyModelBinding(kind, kind === 'chat' ? `${ids[0]}|m` : ids[0]!);
  changeSettings(() => removeProvider(kind, ids[0]!));
  expect(modelCurrentProvider(kind)?.provider.id).toBe(ids[2]);
  // If none can answer, the first one is used, and shows what it lacks.
  changeSettings(() => removeProvider(kind, ids[2]!));
  expect(modelCurrentProvider(kind)?.provider.id).toBe(ids[1]);
});

// Each row gives the field that is expected to be missing, or null for a provider that is ready.
// An address in the home network needs no key, and an address of mere spaces counts as none.
test.each<[ModelKind, Partial<ProviderProfile>, key: string, gap: string | null]>([
  ['chat', {}, '', 'key'],
  ['chat', { baseUrl: 'http://192.168.1.5:11434' }, '', null],
  ['chat', { baseUrl: ' ' }, 'k', 'baseUrl'],
  ['asr', { apiFormat: 'mimo' }, '', 'key'],
  ['tts', { apiFormat: 'minimax' }, 'k', 'voice'],
  ['tts', { apiFormat: 'mimo', model: 'mimo-v2.5-tts-voicedesign' }, 'k', 'voiceDesignPrompt'],
  ['embedding', {}, 'k', 'model'],
  ['rerank', { model: 'm' }, 'k', null],
])('a provider of kind %s with %o and the key "%s" lacks: %s', (kind, fields, key, gap) => {
  state.settings.chatProviderKeys = { p: key };
  // The provider is passed in directly and isn't in the settings. Only its key is found there, by
  // the id p.
  expect(kindRow(kind).gap({ ...chat('p'), ...fields })).toBe(gap);
});

// The default a|m, the second b|m and the empty '|' aren't taken, which leaves b|m and a|n. The
// first move puts a|n in front; the other two would go beyond an end of the list and change
// nothing.
test('the fallback chain takes each model once and keeps the order that it is given', () => {
  for (const key of ['a|m', 'b|m', 'b|m', 'a|n', '|']) addModelFallback(key);
  moveModelFallback('a|n', -1);
  moveModelFallback('a|n', -1);
  moveModelFallback('b|m', 1);
  expect(state.settings.fallbackChatModels.map(chatModelKey)).toEqual(['a|n', 'b|m']);
});

test('the default model isn’t shown among the fallbacks, and has its place there again once another is the default', () => {
  state.settings.defaultChatModel = pair('b', 'm');
  state.settings.fallbackChatModels = [pair('a', 'm'), pair('b', 'm'), pair('a', 'n')];
  const shown = () => shownFallbacks().map(chatModelKey);
  expect(shown()).toEqual(['a|m', 'a|n']);
  // The move counts in the list as shown, where a|m and a|n are neighbours although b|m is stored
  // between them.
  moveModelFallback('a|m', 1);
  expect(shown()).toEqual(['a|n', 'a|m']);
  moveModelFallback('a|m', 1);
  // With a|m as the default, b|m comes into view again, behind a|n.
  state.settings.defaultChatModel = pair('a', 'm');
  expect(shown()).toEqual(['a|n', 'b|m']);
});

test.each(['', 'a|m'])(
  'a separate address for pictures stays until "%s" is chosen, and goes with its key',
  (choice) => {
    Object.assign(state.settings, {
      visionBaseUrl: 'https://v.test',
      visionApiKey: 'k',
      visionModel: 'eye',
      visionEnabled: true,
    });
    expect(visionChoices().at(-1)).toEqual({ value: visionChoice(), label: '独立地址 · eye' });
    // A separate address has no provider id, and the repair must not take that for a reference to
    // a provider that is gone.
    repairReferences();
    expect(state.settings).toMatchObject({ visionEnabled: true, visionModel: 'eye', visionProviderId: '' });
    changeSettings(() => bindVision(choice));
    expect([visionChoice(), visionChoices().length]).toEqual([choice, 4]);
    // Either choice clears address and key. The empty one also switches pictures off, while a|m
    // leaves them on.
    expect(state.settings).toMatchObject({ visionEnabled: choice !== '', visionBaseUrl: '', visionApiKey: '' });
  },
);

test('a separate address for pictures that an older version has kept beside another choice goes with the next change', () => {
  const leftover = { visionBaseUrl: 'https://v.test', visionApiKey: 'k' };
  Object.assign(state.settings, { ...leftover, visionProviderId: 'b', visionModel: 'm', visionEnabled: true });
  // While a provider is chosen for pictures, the leftover address isn't offered as a choice.
  expect(visionChoices()).toHaveLength(4);
  // Deleting that provider must not bring the old address back into use: pictures go off, and the
  // address and its key are cleared.
  changeSettings(() => removeProvider('chat', 'b'));
  expect(state.settings).toMatchObject({ visionEnabled: false, visionBaseUrl: '', visionApiKey: '' });
});

test.each<[string, string, string]>([
  ['a provider that is gone', 'prov_emb_gone', ''],
  ['the chat model in use', 'chat:', 'chat:'],
  ['a chat model of an older version', 'chat:p1:m1', 'chat:p1:m1'],
])('recall bound to %s', (_, binding, choice) => {
  // A provider id that leads nowhere is reset to ''. Bindings that begin with 'chat:' survive the
  // repair, even where the provider p1 doesn't exist.
  state.settings.defaultEmbeddingProviderId = binding;
  repairReferences();
  expect([recallChoice('embedding'), state.settings.defaultEmbeddingProviderId]).toEqual([choice, choice]);
  // The choice must be among those offered, or the list would have nothing to mark as chosen.
  expect(recallChoices('embedding').map(({ value }) => value)).toContain(choice);
});

test('a memory model that is gone counts as the chat model, also after the next start', async () => {
  Object.assign(state.settings, { autoMemory: true, memoryModelPair: pair('a', 'removed') });
  // The missing model is only read as '' at this point; the stored pair is cleared by the next
  // start, with memory still switched on.
  expect(memoryChoice()).toBe('');
  await startSettings();
  openSettings();
  expect(JSON.parse(values.get('ostrel_open_settings')!)).toMatchObject({ autoMemory: true, memoryModelPair: null });
});

test('an emptied field takes what the provider’s template says, where it has one', () => {
  have();
  const [speech, vectors] = [
    addProvider('tts', 'mimo', { baseUrl: 'https://own.test', model: 'own' }),
    addProvider('embedding', 'openai-compatible', {}),
  ];
  // Both providers get the same three fields emptied. Speech takes the values of its template
  // again, while embedding keeps empty fields and only gets a general name.
  for (const member of ['name', 'baseUrl', 'model'] as const) {
    editMember('tts', speech, member, '');
    editMember('embedding', vectors, member, '');
  }
  expect(modelProviderList('tts')[0]).toMatchObject({
    name: 'MiMo TTS（小米）',
    baseUrl: expect.stringMatching(/^https/),
    model: 'mimo-v2.5-tts',
  });
  expect(modelProviderList('embedding')[0]).toMatchObject({ name: '未命名', baseUrl: '', model: '' });
});

test('speech at another address asks for what that service has, and keeps what the user has typed', () => {
  have();
  const id = addProvider('tts', 'openai-tts', {});
  const [provider] = modelProviderList('tts');
  // Changes the address and reads model and voice from the provider object fetched before, so the
  // edit must happen in that object and not in a copy.
  const at = (address: string) => {
    editMember('tts', id, 'baseUrl', address);
    return [provider!.model, provider!.voice];
  };
  expect(at('https://api.siliconflow.cn/v1')).toEqual(['FunAudioLLM/CosyVoice2-0.5B', 'alex']);
  // An address of no known service brings back the template's own model and voice.
  expect(at('http://localhost:8880/v1')).toEqual(['tts-1', 'alloy']);
  editMember('tts', id, 'voice', 'af_heart');
  // The typed voice af_heart stays, while the model, which nobody typed, still follows the
  // address.
  expect(at('https://api.siliconflow.cn/v1')).toEqual(['FunAudioLLM/CosyVoice2-0.5B', 'af_heart']);
});

test('the whole state in one line', () => {
  expect(describeModelOverview()).toBe('2 个提供商 · 1 / 5 类已配置');
  // Without keys both providers are still counted, but chat is no longer a kind that is set up.
  state.settings.chatProviderKeys = {};
  expect(describeModelOverview()).toBe('2 个提供商 · 0 / 5 类已配置');
  have();
  expect(describeModelOverview()).toBe('还没有添加模型');
});

test('only the deletion of the speech recogniser in use is said to end speech recognition', async () => {
  const asrProviders = ['used', 'other'].map((id) => ({ ...chat(id), apiFormat: 'aliyun' }));
  have({ asrProviders, defaultAsrProviderId: 'used' });
  // Opens the question for one provider, reads its text and cancels it, so that nothing is
  // deleted.
  const isToldOf = async (id: string) => {
    const asked = askToDelete('asr', id);
    const text = () => document.getElementById('customModal')!.textContent;
    // Waits for the provider's own name, so that the text of the question before isn't read by
    // mistake.
    await expect.poll(text).toContain(`删除「${id}」？`);
    const isSaid = text().includes('删除后云端语音转文字随之关闭');
    elements.customModalCancelBtn!.click();
    // The question has to be over before the next one opens, as both use the same element.
    await asked;
    return isSaid;
  };
  expect([await isToldOf('used'), await isToldOf('other')]).toEqual([true, false]);
});
