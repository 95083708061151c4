import { expect, test } from 'vitest';
import { closestModel } from './closest-model.ts';

const CLAUDE = ['claude-haiku-4-5-20251001', 'claude-opus-4-6', 'claude-sonnet-4-5-20250929', 'claude-sonnet-4-6'];
const GPT = [
  'gpt-4o-mini',
  'gpt-5-codex',
  'gpt-5-mini',
  'gpt-5-mini-2025-08-07',
  'gpt-5-nano',
  'gpt-5.2',
  'gpt-6-preview',
];
const QWEN = ['Qwen/Qwen2.5-7B-Instruct', 'Qwen/Qwen3-235B-A22B-Instruct-2507', 'Qwen/Qwen3-Coder-480B-A35B-Instruct'];
const GEMINI = [
  'models/gemini-2.5-flash',
  'models/gemini-3.1-pro-preview',
  'models/gemini-pro-latest',
  'models/gemma-3-4b-it',
];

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
  ['nothing of nothing', 'mimo-v2.5', [], undefined],
])('%s', (_, wanted, models, closest) => {
  expect(closestModel(wanted, models)).toBe(closest);
  expect(closestModel(wanted, models.toReversed())).toBe(closest);
});
