/*
 * Runs `tidyAddress` and `tidyKey` over tables of text as users type or paste it, and compares
 * each result with the bare address or key. The rows call the two functions directly, without any
 * set-up.
 */
import { expect, test } from 'vitest';
import { tidyAddress, tidyKey } from './pasted.ts';

test.each([
  [' https://a.test/v1/chat/completions/\n', 'https://a.test/v1'],
  ['api.a.test/v1/embeddings', 'https://api.a.test/v1'],
  ['https：//api。a。test／v1', 'https://api.a.test/v1'],
  ['https//a.test', 'https://a.test'],
  ['HTTP:/a.test', 'HTTP://a.test'],
  ['192.168.1.5:11434/v1', 'http://192.168.1.5:11434/v1'],
  ['localhost:1234', 'http://localhost:1234'],
  ['deepseek', 'deepseek'],
  ['', ''],
  ['地址：https://a.test/v1，密钥：sk-1', 'https://a.test/v1'],
  ['https://a.test/v1/models sk-1', 'https://a.test/v1'],
  ['https://"https://a.test/v1#"', 'https://a.test/v1'],
  ['https://a.test/v1\u200b。', 'https://a.test/v1'],
  ['“https://a.test/v1”', 'https://a.test/v1'],
  ['「a.test/v1」', 'https://a.test/v1'],
])('%j means %s', (typed, address) => {
  expect(tidyAddress(typed)).toBe(address);
});

test('an address for speech keeps its path, which isn’t that of chat', () => {
  expect(tidyAddress('api.xiaomimimo.com', 'tts')).toBe('https://api.xiaomimimo.com');
});

// A line break within the key, as in 'sk-\n1', is removed last, with all other whitespace.
test.each([
  'sk-1\n',
  'Bearer sk-1',
  's\u200bk-1',
  'ｓｋ－１',
  '"sk-1",',
  '“sk-1”。',
  '`sk-1`.',
  'API Key：sk-1',
  'API 密钥: sk-1',
  '你的Key是sk-1，请保存好',
  'key=sk-1',
  'sk：sk-1',
  'Authorization: Bearer sk-1',
  '"Authorization": "Bearer sk-1"',
  'x-api-key: sk-1',
  'export OPENAI_API_KEY=sk-1',
  '$env:ANTHROPIC_AUTH_TOKEN = "sk-1"',
  '"apiKey": "sk-1",',
  'sk-\n1',
  'Sk-1',
  'deepseek sk-1',
  'DeepSeek: sk-1',
  'DeepSeek:sk-1',
  'sk-1（备用）',
  '<sk-1>',
  'OpenAI(api_key="sk-1", base_url="https://a.test/v1")',
  'https://a.test/v1 sk-1',
  'sk-1 https://a.test/v1',
  'curl https://a.test/v1/models -H "Authorization: Bearer sk-1" -d \'{"stream": false}\'',
  'curl https://a.test --header "x-api-key: sk-1" --header "a: b"',
])('%j means a key', (typed) => {
  expect(tidyKey(typed)).toBe('sk-1');
});

// Here the name before the key has to be recognised and removed. Punctuation is trimmed only at
// the end, so the inner dot stays.
test.each([
  'c0ffee.Token,',
  'Bearer c0ffee.Token',
  'API Key：c0ffee.Token',
  '你的Key是c0ffee.Token，请保存好',
  '"Authorization": "Bearer c0ffee.Token"',
  'export ZHIPU_API_KEY="c0ffee.Token"',
  'curl https://a.test -H "Authorization: Bearer c0ffee.Token" -d \'{"stream": false}\'',
])('%j means a key with a beginning of its own', (typed) => {
  expect(tidyKey(typed)).toBe('c0ffee.Token');
});

// Without a second argument the earlier key is empty, hence the two results.
test.each(['•', '●●●●', ' ******* ', 'sk-12••••89', 'Bearer sk-***'])(
  '%j is no key, so the one before stays',
  (typed) => {
    expect([tidyKey(typed), tidyKey(typed, 'sk-1')]).toEqual(['', 'sk-1']);
  },
);

// 'disk-1*2' keeps its first letters, because a known beginning counts only where no letter or
// digit precedes it.
test.each([
  'sk-proj-A_b-c.D',
  'disk-1*2',
  'AIzaSy-1_2',
  'token-abc123',
  'key_1:2/3+4==',
  'bce-v3/ALTAK-1/2',
  'c0ffee.Token',
  '0f1e2d3c-aaaa:9f8e/+=',
  '+/8=',
  'sk-1,sk-2',
])('%s stays as it is', (key) => {
  expect(tidyKey(key)).toBe(key);
});
