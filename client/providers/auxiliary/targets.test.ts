/*
 * Checks how a binding and the settings lead to a provider and model, and which vectors the
 * keyword hash gives. The tests send no requests: they set the state, resolve a binding, and
 * compare the target or its fingerprint. Both matter for stored vectors, which are comparable only
 * while fingerprint and hash stay the same.
 */
import { beforeEach, expect, test } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { state } from '../../state/app-state.ts';
import type { ChatModelPair, Conversation, ProviderProfile } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { chatKeywordVector } from './embedding.ts';
import { resolveModelFingerprint, resolveModelProvider } from './targets.ts';

/**
 * The spaces around address and model must be gone from every resolved target.
 */
const provider = (id: string, more: Partial<ProviderProfile> = {}): ProviderProfile => {
  return { id, name: id, apiFormat: '', baseUrl: ` https://${id}.test/v1 `, model: ` ${id}-model `, ...more };
};
const talk = (modelPair?: ChatModelPair): Conversation => ({ id: 'talk', messages: [], modelPair });

beforeEach(() => {
  state.settings = freshSettings();
  Object.assign(state.settings, {
    chatProviders: [provider('chat', { selectedModels: ['ticked'] }), provider('other')],
    embeddingProviders: [provider('first'), provider('second')],
    defaultChatModel: { providerId: 'chat', model: 'default' },
  });
  // The current conversation has its own model, which takes precedence over the default one.
  state.conversations = [talk({ providerId: 'other', model: 'own' })];
  state.currentConversationId = 'talk';
});

// A dedicated id that is gone falls back to another provider, but a pinned chat model whose
// provider is gone leads to none. Only the first two colons separate, so "chat:chat:qwen:7b" means
// the model "qwen:7b" of the provider "chat".
test.each([
  ['', ''],
  ['second', 'direct|second|second-model|https://second.test/v1'],
  ['stale', 'direct|first|first-model|https://first.test/v1'],
  ['chat:', 'chat|other|own|https://other.test/v1'],
  ['chat:chat:qwen:7b', 'chat|chat|qwen:7b|https://chat.test/v1'],
  ['chat:chat:', ''],
  ['chat::model', ''],
  ['chat:deleted:model', ''],
])('the binding "%s" leads to "%s"', (binding, fingerprint) => {
  state.settings.defaultEmbeddingProviderId = binding;
  expect(resolveModelFingerprint('embedding')).toBe(fingerprint);
  expect(resolveModelProvider('rerank')).toBeNull();
});

test.each([
  ['siliconflow', 'bge-m3', 'BAAI/bge-m3'],
  ['siliconflow', 'BAAI/bge-m3', 'BAAI/bge-m3'],
  ['jina', 'jina-ai/jina-embeddings-v3', 'jina-embeddings-v3'],
  ['jina', 'jina-embeddings-v3', 'jina-embeddings-v3'],
  ['openai', 'bge-m3', 'bge-m3'],
  ['openai', 'jina-ai/jina-embeddings-v3', 'jina-ai/jina-embeddings-v3'],
] as const)('at %s, the model "%s" is asked for, and its vectors kept, as "%s"', (vendor, model, name) => {
  const baseUrl = `${ADDRESSES[vendor]}/v1`;
  // Passing "p" as the binding below makes the defaults in the settings irrelevant.
  state.settings.embeddingProviders = state.settings.rerankProviders = [provider('p', { model, baseUrl })];
  expect(resolveModelFingerprint('embedding', 'p')).toBe(`direct|p|${name}|${baseUrl}`);
  expect(resolveModelProvider('rerank', 'p')).toMatchObject({ model: name });
});

// A pair without a model still counts if its provider has selected models: the first of them,
// "ticked", is used before the default pair is tried.
test.each([
  ['its provider was deleted', talk({ providerId: 'deleted', model: 'own' }), 'default'],
  ['it has no model of its own', talk(), 'default'],
  ['its pair names only a provider', talk({ providerId: 'chat', model: '' }), 'ticked'],
])('the binding "chat:" follows the given conversation: %s', (_, conversation, model) => {
  expect(resolveModelProvider('embedding', 'chat:', conversation)).toMatchObject({ isChat: true, model });
});

// The slots are fixed numbers because a changed hash would make stored vectors useless. "你好世界"
// gives three pairs, 你好, 好世 and 世界, in three slots, so each is 1/√3 after scaling to length 1.
// Empty text stays all zeros, without a division by zero.
test.each([
  ['abc', { 11: 1 }],
  ['你好世界', { 102: 1 / Math.sqrt(3), 26: 1 / Math.sqrt(3), 255: 1 / Math.sqrt(3) }],
  ['', {}],
])('keyword vector of "%s"', (text, filled) => {
  const expected = Object.assign(Array(256).fill(0), filled);
  chatKeywordVector(text).forEach((value, at) => expect(value).toBeCloseTo(expected[at], 12));
});

test('case makes no difference between words, letters do', () => {
  expect(chatKeywordVector('GPT-4o と猫')).toEqual(chatKeywordVector('gpt-4o，と猫！'));
  // A hyphen belongs to its word: "gpt-4o" is one word, "gpt 4o" two.
  expect(chatKeywordVector('gpt 4o')).not.toEqual(chatKeywordVector('gpt-4o'));
});
