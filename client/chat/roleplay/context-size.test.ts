/*
 * Checks how a prompt's size in bytes, the token count reported for it and the server's address
 * together decide whether the prompt counts as cut.
 */
import { expect, test } from 'vitest';
import type { RequestMessage } from '../../providers/types.ts';
import { isPromptCut } from './context-size.ts';

const OWN = 'http://127.0.0.1:11434/v1';
/** 18,000 bytes, which the models of our time read as 4,000 to 5,100 tokens. */
const prompt: RequestMessage[] = [{ role: 'system', content: '你是欧丝翠。'.repeat(1000) }];

// At 5.5 bytes a token, 18,000 bytes need about 3,273 tokens: 3100 falls short, 4082 doesn't, and
// 4096 counts as cut only because it is a power of two.
test.each([
  ['cut to Ollama’s usual context', OWN, 4096, true],
  ['cut to half a context', OWN, 3100, true],
  ['read whole by a model with long tokens', OWN, 4082, false],
  ['read whole by a model with short tokens', OWN, 5073, false],
  ['of unknown length', OWN, 0, false],
  ['of which the beginning was still in memory', OWN, 240, false],
  ['elsewhere', 'https://ai.test/v1', 4096, false],
])('a prompt %s', (_, baseUrl, tokens, isCut) => {
  expect(isPromptCut({ apiFormat: '', baseUrl, model: 'm', apiKey: '' }, prompt, tokens)).toBe(isCut);
});
