/*
 * Checks how settings turn into what a chat request needs: URL, format, model and key for the
 * default model, a conversation, the memory and the fallback chain. The functions read the shared
 * `state`, so each test starts from new settings and changes the pair that it's about. The last
 * tables need no state: they check how pasted addresses are cleaned or rejected and how the vendor
 * is recognised.
 */
import { beforeEach, expect, test } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { state } from '../../state/app-state.ts';
import type { ChatModelPair, Conversation, ProviderProfile } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { getChatBaseUrl, stripChatFunctionSuffix } from '../base-url.ts';
import { callChatAPI } from '../call-chat.ts';
import { detectThinkingVendor } from '../chat/thinking.ts';
import {
  activeChatSettings,
  conversationChatSettings,
  effectiveConversationModel,
  fallbackChatChainSettings,
  memoryChatSettings,
} from './pairs.ts';

/**
 * The profile's model 'old' differs from the pair's 'usual', so a result shows which of them was
 * read.
 */
const provider = (id: string, changes: Partial<ProviderProfile> = {}): ProviderProfile => {
  return { id, name: id, apiFormat: 'anthropic', baseUrl: `https://${id}.test`, model: 'old', ...changes };
};
const pair = (providerId: string, model = 'usual'): ChatModelPair => ({ providerId, model });

beforeEach(() => {
  // 'flat key' belongs to no provider and shows up when the settings outside the profiles are
  // used. 'bare' has no URL, no key and an unknown format, so anything borrowed from elsewhere
  // would be noticed.
  state.settings = {
    ...freshSettings(),
    apiKey: 'flat key',
    chatProviders: [provider('a'), provider('bare', { baseUrl: '', apiFormat: 'unheard-of' })],
    chatProviderKeys: { a: 'key of a' },
    defaultChatModel: pair('a'),
  };
});

test('URL, format and key come from the chosen provider', () => {
  expect(activeChatSettings()).toMatchObject({
    apiFormat: 'anthropic',
    baseUrl: 'https://a.test',
    model: 'usual',
    apiKey: 'key of a',
  });
  state.settings.defaultChatModel = pair('a', ' typed by hand ');
  expect(activeChatSettings().model).toBe('typed by hand');
});

test('a provider without a URL or key never gets another provider’s', () => {
  state.settings.defaultChatModel = pair('bare');
  expect(activeChatSettings()).toMatchObject({ apiFormat: 'openai-compatible', baseUrl: '', apiKey: '' });
  expect(() => getChatBaseUrl(activeChatSettings())).toThrow('请先在设置中填写 API Base URL');
});

test.each([pair('deleted'), pair('a', ' '), pair(''), null])(
  'an invalid pair falls back to the default: %j',
  (broken) => {
    const conversation: Conversation = { id: 'c', messages: [], modelPair: broken };
    expect(conversationChatSettings(conversation)).toBeNull();
    expect(effectiveConversationModel(conversation)).toBe('');
    state.settings.memoryModelPair = broken;
    expect(memoryChatSettings()).toMatchObject({ model: 'usual', apiKey: 'key of a' });
    // The default is broken last, because the memory above still falls back to it. With no valid
    // pair left, model and key come from the flat settings.
    state.settings.defaultChatModel = broken ?? pair('');
    expect(activeChatSettings()).toMatchObject({ model: state.settings.model, apiKey: 'flat key' });
  },
);

test('a request without a chosen model says so, or that there is no provider', async () => {
  // Providers exist here, but no model is chosen. Emptying the list of providers below changes the
  // error, which then also carries the kind of provider.
  Object.assign(state.settings, { defaultChatModel: pair(''), ttsProviderMigrated: true });
  await expect(callChatAPI([])).rejects.toThrow('还没有可以对话的模型');
  state.settings.chatProviders = [];
  await expect(callChatAPI([])).rejects.toMatchObject({
    message: expect.stringMatching(/^还没有对话服务/),
    provider: { kind: 'chat', id: '' },
  });
});

test('the open conversation and the memory can have models of their own', () => {
  state.conversations = [{ id: 'c', messages: [], modelPair: pair('a', 'own') }];
  state.currentConversationId = 'c';
  expect(effectiveConversationModel()).toBe('own');
  state.settings.memoryModelPair = pair('a', 'cheap');
  expect(memoryChatSettings()).toMatchObject({ model: 'cheap', apiKey: 'key of a' });
});

test('the fallback chain keeps its order and skips the model that has just failed', () => {
  // Without a conversation, the default pair of 'a' and 'usual' counts as the one that failed and
  // is skipped. 'deleted' drops out for want of a provider, and the repeated 'bare' stays. Its
  // empty URL explains the leading spaces below.
  state.settings.fallbackChatModels = [pair('bare'), pair('a'), pair('deleted'), pair('a', 'other'), pair('bare')];
  const chain = () => fallbackChatChainSettings().map(({ baseUrl, model }) => `${baseUrl} ${model}`);
  expect(chain()).toEqual([' usual', 'https://a.test other', ' usual']);
  // Now that the default is another pair, 'a' with 'usual' is no longer the failed one and returns
  // to its place.
  state.settings.defaultChatModel = pair('deleted');
  expect(chain()).toEqual([' usual', 'https://a.test usual', 'https://a.test other', ' usual']);
});

// The default is put first unless the chain already holds it, in which case it keeps its place
// there. An empty chain stays empty, even without the default.
test.each<[string, ChatModelPair[], string[]]>([
  ['no fallback', [], []],
  ['itself as a fallback', [pair('a', 'own'), pair('a', 'other')], ['usual', 'other']],
  ['the default somewhere in the chain', [pair('a', 'other'), pair('a')], ['other', 'usual']],
])('after a conversation’s own model comes the default, with %s', (_, fallbackChatModels, models) => {
  Object.assign(state.settings, { fallbackChatModels });
  const chain = fallbackChatChainSettings({ id: 'c', messages: [], modelPair: pair('a', 'own') });
  expect(chain.map(({ model }) => model)).toEqual(models);
});

// Chat paths are cut off whatever their case and however many slashes follow; `/models` isn't one
// of them.
test.each([
  [' https://a.test/v4/chat/completions/ ', 'https://a.test/v4'],
  ['https://a.test/v1/Messages', 'https://a.test/v1'],
  ['https://a.test/v1/responses//', 'https://a.test/v1'],
  ['https://a.test/completions', 'https://a.test'],
  ['https://a.test/v1/models', 'https://a.test/v1/models'],
])('the base URL of the pasted endpoint %j is %s', (pasted, baseUrl) => {
  expect(stripChatFunctionSuffix(pasted)).toBe(baseUrl);
});

test.each([
  ['a.test/v1', 'API Base URL 格式不正确'],
  ['ftp://a.test', 'API Base URL 必须使用 HTTP 或 HTTPS'],
  ['https://platform.deepseek.com/api_keys', '请把接口地址改成：https://api.deepseek.com/v1'],
])('%s is no valid base URL', (baseUrl, message) => {
  expect(() => getChatBaseUrl({ baseUrl })).toThrow(message);
});

// A known host decides before the model's name, so OpenAI's address wins over a Claude model.
// Subdomains count, but not a longer host that merely begins with a known one, nor a known host in
// the path. With an unknown or unreadable address, the name decides.
test.each([
  [`${ADDRESSES.openai}/v1`, 'claude-sonnet-4', 'openai'],
  ['https://eu.anthropic.com', 'gpt-5', 'anthropic'],
  [ADDRESSES.deepseek, 'usual', 'deepseek'],
  ['https://api.deepseek.com.a.test', 'usual', 'generic'],
  ['https://notdeepseek.com/api.deepseek.com', 'usual', 'generic'],
  ['https://a.test', 'Claude-Opus', 'anthropic'],
  ['https://a.test', 'o3-mini', 'openai'],
  ['no address', 'deepseek-reasoner', 'deepseek'],
])('the vendor of %s with the model %s', (baseUrl, model, vendor) => {
  expect(detectThinkingVendor({ baseUrl, model })).toBe(vendor);
});
