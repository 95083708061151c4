import { beforeEach, expect, test } from 'vitest';
import { ADDRESSES } from '../../../common/addresses.ts';
import { state } from '../../state/app-state.ts';
import type { ChatModelPair, Conversation, ProviderProfile } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { getChatBaseUrl, stripChatFunctionSuffix } from './base-url.ts';
import { cachedModelImageVerdict, rememberModelImageVerdict } from './image-verdict.ts';
import {
  activeChatSettings,
  conversationChatSettings,
  effectiveConversationModel,
  fallbackChatChainSettings,
  memoryChatSettings,
} from './pairs.ts';
import { buildThinkingParams, detectThinkingVendor } from './thinking.ts';

const provider = (id: string, changes: Partial<ProviderProfile> = {}): ProviderProfile => {
  return { id, name: id, apiFormat: 'anthropic', baseUrl: `https://${id}.test`, model: 'old', ...changes };
};
const pair = (providerId: string, model = 'm'): ChatModelPair => ({ providerId, model });

beforeEach(() => {
  state.settings = {
    ...freshSettings(),
    apiKey: 'flat key',
    chatProviders: [provider('a'), provider('b', { baseUrl: '', apiFormat: 'unheard-of' })],
    chatProviderKeys: { a: 'key of a' },
    defaultChatModel: pair('a'),
  };
});

test('a request takes everything from the provider that its pair names', () => {
  expect(activeChatSettings()).toMatchObject({
    apiFormat: 'anthropic',
    baseUrl: 'https://a.test',
    model: 'm',
    apiKey: 'key of a',
  });
  state.settings.defaultChatModel = pair('a', ' typed by hand ');
  expect(activeChatSettings().model).toBe('typed by hand');
});

test('a provider without an address gets no other’s, and no other’s key', () => {
  state.settings.defaultChatModel = pair('b');
  expect(activeChatSettings()).toMatchObject({ apiFormat: 'openai-compatible', baseUrl: '', apiKey: '' });
  expect(() => getChatBaseUrl(activeChatSettings())).toThrow('请先在设置中填写 API Base URL');
});

test.each([pair('deleted'), pair('a', ' '), pair(''), null])(
  'a pair that points nowhere gives way to the default: %j',
  (broken) => {
    const conversation: Conversation = { id: 'c', messages: [], modelPair: broken };
    expect(conversationChatSettings(conversation)).toBeNull();
    expect(effectiveConversationModel(conversation)).toBe('');
    state.settings.memoryModelPair = broken;
    expect(memoryChatSettings()).toMatchObject({ model: 'm', apiKey: 'key of a' });
    state.settings.defaultChatModel = broken ?? pair('');
    expect(activeChatSettings()).toBe(state.settings);
  },
);

test('the conversation on screen and the memory may have their own model', () => {
  state.conversations = [{ id: 'c', messages: [], modelPair: pair('a', 'own') }];
  state.currentConversationId = 'c';
  expect(effectiveConversationModel()).toBe('own');
  state.settings.memoryModelPair = pair('a', 'cheap');
  expect(memoryChatSettings()).toMatchObject({ model: 'cheap', apiKey: 'key of a' });
});

test('the fallback chain keeps its order and leaves out what has just failed', () => {
  state.settings.fallbackChatModels = [pair('b'), pair('a'), pair('deleted'), pair('a', 'n'), pair('b')];
  const chain = () => fallbackChatChainSettings().map(({ baseUrl, model }) => `${baseUrl} ${model}`);
  expect(chain()).toEqual([' m', 'https://a.test n', ' m']);
  state.settings.defaultChatModel = pair('deleted');
  expect(chain()).toEqual([' m', 'https://a.test m', 'https://a.test n', ' m']);
});

test.each<[string, ChatModelPair[], string[]]>([
  ['no fallback', [], []],
  ['itself as a fallback', [pair('a', 'own'), pair('a', 'n')], ['m', 'n']],
  ['the default somewhere in the chain', [pair('a', 'n'), pair('a')], ['n', 'm']],
])('after a conversation’s own model comes the default, with %s', (_, fallbackChatModels, models) => {
  Object.assign(state.settings, { fallbackChatModels });
  const chain = fallbackChatChainSettings({ id: 'c', messages: [], modelPair: pair('a', 'own') });
  expect(chain.map(({ model }) => model)).toEqual(models);
});

test.each([
  [' https://a.test/v4/chat/completions/ ', 'https://a.test/v4'],
  ['https://a.test/v1/Messages', 'https://a.test/v1'],
  ['https://a.test/v1/responses//', 'https://a.test/v1'],
  ['https://a.test/completions', 'https://a.test'],
  ['https://a.test/v1/models', 'https://a.test/v1/models'],
])('a pasted endpoint %j is taken below %s', (pasted, baseUrl) => {
  expect(stripChatFunctionSuffix(pasted)).toBe(baseUrl);
});

test.each([
  ['a.test/v1', 'API Base URL 格式不正确'],
  ['ftp://a.test', 'API Base URL 必须使用 HTTP 或 HTTPS'],
])('no chat goes to %s', (baseUrl, message) => {
  expect(() => getChatBaseUrl({ baseUrl })).toThrow(message);
});

test.each([
  [`${ADDRESSES.openai}/v1`, 'claude-sonnet-4', 'openai'],
  ['https://eu.anthropic.com', 'gpt-5', 'anthropic'],
  [ADDRESSES.deepseek, 'm', 'deepseek'],
  ['https://api.deepseek.com.a.test', 'm', 'generic'],
  ['https://notdeepseek.com/api.deepseek.com', 'm', 'generic'],
  ['https://a.test', 'Claude-Opus', 'anthropic'],
  ['https://a.test', 'o3-mini', 'openai'],
  ['no address', 'deepseek-reasoner', 'deepseek'],
])('whose conventions hold at %s for %s', (baseUrl, model, vendor) => {
  expect(detectThinkingVendor({ baseUrl, model })).toBe(vendor);
});

test.each([
  ['openai-compatible', 'm', true, 'max', { thinking: { type: 'enabled' }, reasoning_effort: 'max' }],
  ['openai-compatible', 'gpt-5', true, 'max', { thinking: { type: 'enabled' }, reasoning_effort: 'high' }],
  ['openai-compatible', 'm', true, 'medium', { thinking: { type: 'enabled' } }],
  ['openai-compatible', 'm', false, 'max', { thinking: { type: 'disabled' } }],
  ['anthropic', 'm', true, ' High ', { reasoning: { effort: 'high' }, output_config: { effort: 'high' } }],
  ['anthropic', 'm', true, 'off', { reasoning: { effort: 'high' } }],
  ['anthropic', 'm', false, 'max', { reasoning: { effort: 'none' } }],
  ['openai-responses', 'gpt-5', true, 'max', { reasoning: { effort: 'high' } }],
  ['openai-responses', 'm', true, undefined, { reasoning: { effort: 'medium' } }],
  ['openai-responses', 'm', undefined, 'max', {}],
])('thinking as %s for %s: %s, %j', (format, model, thinking, level, fields) => {
  expect(buildThinkingParams(thinking, level, format, { baseUrl: 'https://a.test', model })).toEqual(fields);
});

test('the verdict on pictures holds for one model at one address', () => {
  expect(cachedModelImageVerdict()).toBeNull();
  rememberModelImageVerdict(false, 'https://a.test//', ' m ');
  expect(cachedModelImageVerdict()).toBe(false);
  state.settings.defaultChatModel = pair('a', 'n');
  expect(cachedModelImageVerdict()).toBeNull();
  state.settings.defaultChatModel = pair('a');
  rememberModelImageVerdict(null, 'https://a.test', 'm');
  expect(cachedModelImageVerdict()).toBeNull();
  expect(state.settings.chatModelVisionKey).toBe('');
});
