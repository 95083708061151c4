/*
 * Checks which model closestModel picks from a service's list when the wanted one is not there
 * under exactly that name. Each row of the table gives the wanted name, the list and the expected
 * pick, and the test asks twice, with the list in both directions. The rows weigh line, size,
 * price, purpose and release state against each other, from an exact match under a longer name
 * down to an empty list.
 */
import { expect, test } from 'vitest';
import { closestModel } from './closest-model.ts';

const CLAUDE = ['claude-haiku-4-5-20251001', 'claude-opus-4-6', 'claude-sonnet-4-5-20250929', 'claude-sonnet-4-6'];
/**
 * For gpt-4.1-mini the pick is gpt-5-mini: the size has to match, and the undated name wins over
 * the dated one. For a model of another vendor it is gpt-5.2, not the preview with the higher
 * number.
 */
const GPT = [
  'gpt-4o-mini',
  'gpt-5-codex',
  'gpt-5-mini',
  'gpt-5-mini-2025-08-07',
  'gpt-5-nano',
  'gpt-5.2',
  'gpt-6-preview',
];
/**
 * The wanted 72B model leads to the 235B one. The 480B model is larger but made for code, and the
 * 7B one is too small.
 */
const QWEN = ['Qwen/Qwen2.5-7B-Instruct', 'Qwen/Qwen3-235B-A22B-Instruct-2507', 'Qwen/Qwen3-Coder-480B-A35B-Instruct'];
const GEMINI = [
  'models/gemini-2.5-flash',
  'models/gemini-3.1-pro-preview',
  'models/gemini-pro-latest',
  'models/gemma-3-4b-it',
];
/** What services offered at the end of 2026. */
const TODAY = {
  alibaba: [
    'qwen3.8-max',
    'qwen3.8-plus',
    'qwen3.8-flash',
    'qwen3.7-flash',
    'qwen3-32b',
    'deepseek-v4-pro-0813',
    'glm-5.3',
  ],
  anthropic: ['claude-sonnet-5-5', 'claude-opus-5-5', 'claude-haiku-5-5', 'claude-fable-5-2', 'claude-sonnet-4-6'],
  ark: ['doubao-seed-2-1-pro-260628', 'doubao-seed-2-1-turbo-260628', 'doubao-seed-character-260628', 'kimi-k2.7-code'],
  groq: ['openai/gpt-oss-120b', 'openai/gpt-oss-20b', 'qwen/qwen3.6-27b', 'groq/compound-mini'],
  mimo: ['mimo-v2.6-flash', 'mimo-v2.6-pro', 'mimo-v2.6-pro-ultraspeed'],
  openai: ['gpt-6.2-astra', 'gpt-6.2-sol', 'gpt-6-luna', 'gpt-5.5', 'gpt-5.5-pro', 'gpt-5.4-mini', 'chat-latest'],
  silicon: [
    'deepseek-ai/DeepSeek-V3.2',
    'deepseek-ai/DeepSeek-V4-Flash',
    'deepseek-ai/DeepSeek-V4-Pro',
    'zai-org/GLM-5.2',
  ],
};

test.each<[string, string, readonly string[], string | undefined]>([
  ['the same model under its dated name', 'claude-sonnet-4-5', CLAUDE, 'claude-sonnet-4-5-20250929'],
  [
    'the same model with its owner',
    'bge-m3',
    ['BAAI/bge-large-zh-v1.5', 'BAAI/bge-m3', 'Pro/BAAI/bge-m3'],
    'BAAI/bge-m3',
  ],
  ['the newest of its line', 'claude-sonnet-4-20250514', CLAUDE, 'claude-sonnet-4-6'],
  ['of its size, and undated', 'gpt-4.1-mini', GPT, 'gpt-5-mini'],
  ['made for talk, and not tiny', 'Qwen/Qwen2.5-72B-Instruct', QWEN, 'Qwen/Qwen3-235B-A22B-Instruct-2507'],
  ['no preview', 'gemini-2.5-pro', GEMINI, 'models/gemini-pro-latest'],
  ['what its service answers with already', 'deepseek-chat', ['deepseek-flash', 'deepseek-v4-pro'], 'deepseek-flash'],
  ['of another vendor, where there is no other', 'mimo-v2.5', GPT, 'gpt-5.2'],
  ['as cheap as the old one', 'qwen-turbo', TODAY.alibaba, 'qwen3.8-flash'],
  ['as good as the old one', 'qwen-max', TODAY.alibaba, 'qwen3.8-max'],
  ['of the same line', 'claude-sonnet-4-20250514', TODAY.anthropic, 'claude-sonnet-5-5'],
  ['under its whole name', 'doubao-seed-2.1-pro', TODAY.ark, 'doubao-seed-2-1-pro-260628'],
  ['made for talk', 'doubao-seed-1-6', TODAY.ark, 'doubao-seed-2-1-turbo-260628'],
  ['the largest, where the family has left', 'llama-3.1-8b-instant', TODAY.groq, 'openai/gpt-oss-120b'],
  ['without extras', 'mimo-v2.5-pro', TODAY.mimo, 'mimo-v2.6-pro'],
  ['not dearer than it has to be', 'mimo-v2.5', TODAY.mimo, 'mimo-v2.6-flash'],
  ['the successor that its maker names', 'gpt-4.1-mini', TODAY.openai, 'gpt-6-luna'],
  ['the same for the larger one', 'gpt-4o', TODAY.openai, 'gpt-6-luna'],
  ['the next generation', 'deepseek-ai/DeepSeek-V3', TODAY.silicon, 'deepseek-ai/DeepSeek-V4-Flash'],
  ['nothing of nothing', 'mimo-v2.5', [], undefined],
])('%s', (_, wanted, models, closest) => {
  expect(closestModel(wanted, models)).toBe(closest);
  // The pick must not depend on the order in which a service lists its models. toReversed returns
  // a copy, which matters because several rows share one list; reversing in place would change it
  // for the rows that follow.
  expect(closestModel(wanted, models.toReversed())).toBe(closest);
});
