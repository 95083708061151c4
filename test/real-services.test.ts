/*
 * Checks how the imitated chat services answer, over real HTTP to one fake provider that the tests
 * share. `ask` first sets the provider to answer as one service, then posts a body to the path of
 * that service's format and returns the status and raw text. The small constants and builders make
 * messages in the OpenAI and Anthropic shapes, and each table row takes from them a body to accept
 * and one to refuse. Two further tests look at the replies: what a token limit leaves of them, and
 * whether they can be sent back. The provider's answer is shared state, so calls of `ask` are
 * awaited one after another.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { answersAs, REAL_SERVICES, type RealServiceName } from './real-services.ts';

let provider: FakeProvider;
// `void` drops the assigned provider, so the hook returns nothing; Vitest would take a returned
// function for a teardown.
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

/**
 * The last segment of each path must be the resource name that `formatOf` looks for, since it
 * tells the format from that alone. With another ending the request would be answered without any
 * refusals.
 */
const PATHS = { 'openai-compatible': '/chat/completions', anthropic: '/messages', 'openai-responses': '/responses' };

async function ask(service: RealServiceName, body: object) {
  // Set before the request goes out, since this answer decides whether to refuse. Text and a call
  // come together, so one reply serves the tests of words and those of calls.
  provider.answer(answersAs(service, { text: '好。', toolCalls: [{ name: 'look', arguments: '{}' }] }));
  const { format, model } = REAL_SERVICES[service];
  const address = `${provider.url}/v1${PATHS[format]}`;
  const response = await fetch(address, { method: 'POST', body: JSON.stringify({ model, ...body }) });
  // The text stays unparsed, because a refusal can be an event line such as mimo's `data:{...}`,
  // which `JSON.parse` would reject.
  return { status: response.status, text: await response.text() };
}

const user = { role: 'user', content: '看看' };
const system = { role: 'system', content: '你是猫。' };
/**
 * The default id has nine letters and digits, which the mistral rows accept where `call_1` is
 * refused. `more` is spread last and can replace a field: mimo refuses calls with empty content,
 * so its row passes `{ content: ' ' }`.
 */
const calls = (id = 'a1b2c3d4e', more = {}) => ({
  role: 'assistant',
  content: '',
  tool_calls: [{ id, type: 'function', function: { name: 'look', arguments: '{}' } }],
  ...more,
});
/**
 * Shares its default id with `calls`, so `calls(), result()` is a matching pair; a row that names
 * an id gives it to both.
 */
const result = (tool_call_id = 'a1b2c3d4e') => ({ role: 'tool', tool_call_id, content: '三个文件' });
const said = { role: 'assistant', content: '有三个文件。' };
/**
 * Spread into an assistant message, while `off` below is spread into the request body.
 */
const thoughts = { reasoning_content: '先看看' };
const off = { thinking: { type: 'disabled' } };

/**
 * In this format a call is a block of an assistant message, and its result is a block of the user
 * message that follows, tied to it by id.
 */
const used = (id: string) => ({ role: 'assistant', content: [{ type: 'tool_use', id, name: 'look', input: {} }] });
const answered = (tool_use_id: string) => ({
  role: 'user',
  content: [{ type: 'tool_result', tool_use_id, content: '三个文件' }],
});
/**
 * Accepted by both Anthropic models in the table, since it has the required `max_tokens` and one
 * call answered in the next message. It ends with the result, so turning `thinking` on breaks the
 * older model's rule that the calling message starts with a thinking block.
 */
const anthropicTurn = { max_tokens: 4096, messages: [user, used('toolu_1'), answered('toolu_1')] };
const offered = [{ type: 'function', function: { name: 'look' } }];
/**
 * `path` has no type and the object no `additionalProperties`, which passes until a row adds
 * `strict: true`.
 */
const tool = { type: 'function', name: 'look', parameters: { type: 'object', properties: { path: {} } } };

/** What a service takes, what it refuses instead, and some of its words. */
const CASES: [RealServiceName, accepted: object, refused: object, words: string][] = [
  [
    'deepseek',
    { messages: [user, calls('1'), result('1'), said, user] },
    { messages: [user, calls('1'), result('1')] },
    'must be passed back',
  ],
  ['deepseek', { messages: [user, calls(), result()], ...off }, { messages: [user, calls(), result()] }, 'passed back'],
  ['deepseek', { messages: [user, said] }, { messages: [user, calls('1', thoughts), user] }, 'insufficient tool'],
  [
    'kimi older',
    { messages: [user, calls('1', thoughts), result('1'), said, user] },
    { messages: [user, calls()] },
    'message at index 1',
  ],
  ['kimi', { messages: [user], temperature: 1 }, { messages: [user], temperature: 1, ...off }, 'only 0.6 is allowed'],
  ['z.ai', { messages: [user], thinking: { type: 'enabled' } }, { messages: [user], ...off }, 'always'],
  [
    'groq',
    { messages: [user, said, user] },
    { messages: [user, { ...said, ...thoughts }, user] },
    "'reasoning_content'",
  ],
  ['mistral', { messages: [user, calls(), result()] }, { messages: [user, calls(), result(), user] }, '"code":"3230"'],
  ['mistral', { messages: [user] }, { messages: [user, calls('call_1'), result('call_1')] }, '"code":"3280"'],
  ['mistral', { messages: [user] }, { messages: [user], ...off }, '"loc":["body","thinking"]'],
  [
    'gemini',
    { messages: [user, calls('1', {}), result('1'), user] },
    { messages: [user, calls('1'), result('1')] },
    'missing a thought_signature',
  ],
  [
    'openai',
    { messages: [user], max_completion_tokens: 900 },
    { messages: [user], max_tokens: 900 },
    "Use 'max_completion",
  ],
  [
    'openai',
    { messages: [user, said] },
    { messages: [user, calls('x'.repeat(41)), result('x'.repeat(41))] },
    'length 41',
  ],
  ['openai responses', { tools: [tool] }, { tools: [{ ...tool, strict: true }] }, "'additionalProperties'"],
  ['anthropic', anthropicTurn, { ...anthropicTurn, reasoning: {} }, 'reasoning: Extra inputs'],
  [
    'anthropic',
    anthropicTurn,
    { max_tokens: 9, messages: [user, used('functions.look:0'), answered('functions.look:0')] },
    'messages.1.content.0.tool_use.id: String should match',
  ],
  ['anthropic', anthropicTurn, { max_tokens: 9, messages: [user, used('a'), user] }, 'without `tool_result` blocks'],
  [
    'anthropic',
    anthropicTurn,
    { max_tokens: 9, messages: [user, used('a'), answered('a'), used('a'), answered('a')] },
    'messages.3: `tool_use` ids must be unique',
  ],
  [
    'anthropic older',
    anthropicTurn,
    { ...anthropicTurn, thinking: { type: 'enabled', budget_tokens: 1024 } },
    'but found `tool_use`',
  ],
  [
    'openai',
    { messages: [user], tools: offered, reasoning_effort: 'none' },
    { messages: [user], tools: offered },
    "use /v1/responses or set reasoning_effort to 'none'",
  ],
  [
    'openai always thinking',
    { messages: [user] },
    { messages: [user], reasoning_effort: 'none' },
    "'low', 'medium', 'high', and 'xhigh'.",
  ],
  [
    'openai always thinking',
    { messages: [user], reasoning_effort: 'low' },
    { messages: [user], reasoning_effort: 'low', tools: offered },
    'for gpt-6-astra in',
  ],
  [
    'openai older',
    { messages: [user], tools: offered },
    { messages: [user], tools: offered, reasoning_effort: 'low' },
    'Please use /v1/responses instead.',
  ],
  [
    'openai responses',
    { input: [], reasoning: { effort: 'none' }, temperature: 0.5 },
    { input: [], temperature: 0.5 },
    "'temperature' is not supported",
  ],
  ['anthropic', { ...anthropicTurn, thinking: { type: 'between_tools' } }, { ...anthropicTurn, ...off }, 'To turn'],
  [
    'mimo',
    { messages: [user, calls('1', { content: ' ' }), result('1')], ...off },
    { messages: [user, calls('1', { content: ' ' }), result('1')], stream: true },
    'data:{"error":{"code":"400","message":"Param Incorrect","param":"The reasoning_content',
  ],
  ['minimax', { messages: [system, user] }, { messages: [system, system, user] }, 'invalid chat setting (2013)'],
  ['minimax', { messages: [system, user] }, { messages: [user, system] }, 'invalid message role: system (2013)'],
  ['hunyuan', { messages: [system, user, said, user] }, { messages: [system, said, user] }, '需交替出现'],
  ['hunyuan', { messages: [user, calls(), result(), result()] }, { messages: [user, user] }, '需交替出现'],
  ['ark', { messages: [user], ...off }, { messages: [user], ...off, reasoning_effort: 'high' }, 'high + disabled'],
  [
    'openrouter with deepseek',
    { messages: [user, calls(), result()], reasoning: { effort: 'none' } },
    { messages: [user, calls(), result(), said, user] },
    'Provider returned error',
  ],
];

test.each(CASES)('%s answers %j, and refuses %j', async (service, accepted, refused, words) => {
  // Status and words are both checked, because a reply that spent its limit on thoughts is also a
  // 200 but has no text.
  expect(await ask(service, accepted)).toMatchObject({ status: 200, text: expect.stringContaining('好。') });
  const refusal = await ask(service, refused);
  expect(refusal.status).toBeOneOf([400, 422]);
  // Compared with the serialised body, so words from a JSON refusal need its exact spacing and key
  // order, as in `"code":"3230"`.
  expect(refusal.text).toContain(words);
});

test('where a model thinks, a low limit leaves no room for words', async () => {
  // Four characters 500 times make 2000, above the 1000 under which `isSpentOnThoughts` counts a
  // request as short. Thoughts then take 1500 tokens instead of 200, unless the service sets its
  // own number or the effort is low.
  const persona = { role: 'system', content: '你是猫。'.repeat(500) };
  const saidWithin = async (service: RealServiceName, more: object) =>
    JSON.parse((await ask(service, { messages: [persona, user], ...more })).text).choices[0];
  // `thinking: disabled` does not stop this service from thinking, so 900 tokens run out before
  // the first word.
  expect(await saidWithin('ollama', { max_tokens: 900, ...off })).toMatchObject({
    finish_reason: 'length',
    message: { content: null, reasoning: expect.any(String) },
  });
  // Either way out works: no thoughts within the same 900 tokens, or a limit that holds both
  // thoughts and words.
  for (const enough of [{ max_tokens: 900, reasoning_effort: 'none' }, { max_tokens: 4096 }])
    expect(await saidWithin('ollama', enough)).toMatchObject({ message: { content: '好。' } });
  // This service writes its thoughts into the content, so they arrive in a `<think>` block before
  // the words rather than in a field of their own.
  expect((await saidWithin('minimax', { max_tokens: 4096 })).message.content).toMatch(
    /^<think>\n.*\n<\/think>\n\n好。$/,
  );
});

test('what a service sends with a call, it takes back', async () => {
  for (const service of ['deepseek', 'kimi older', 'mimo', 'minimax', 'groq', 'mistral', 'gemini', 'openai'] as const) {
    const { message } = JSON.parse((await ask(service, { messages: [user] })).text).choices[0];
    // The message goes back untouched, with whatever the service put beside its call. Dropping
    // deepseek's thoughts, for instance, would bring on the refusal `must be passed back` from the
    // table above.
    const again = await ask(service, { messages: [user, message, result(message.tool_calls[0].id)] });
    // Paired with the name, so that a failure in this loop shows which service refused.
    expect([service, again.status]).toEqual([service, 200]);
  }
});
