/*
 * Sends chat calls in every format to a fake provider over HTTP and checks both what was sent and
 * what came back. Before each test a new provider starts and a new gateway name is made up, and a
 * stubbed `fetch` leads that name to the provider. `ask` makes one call with fields that a service
 * may refuse, and `sent` lists which of them each recorded request carried. Tests about refusals
 * make several calls through the same gateway, because a later call depends on what an earlier one
 * has learned.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { freshReplyInfo, type ChatCallOptions, type FunctionTool } from '../types.ts';
import { ChatProviders } from './for-plugins.ts';
import { isCutOff, reachedOutputLimit } from './reply.ts';

// Code that reads `location` sees a page opened from disk, which has no web origin.
vi.stubGlobal('location', new URL('file:///index.html'));

let provider: FakeProvider;
/** The address of a gateway, which isn't taken for a server of the user's own. No test meets what another has learned. */
let gateway: string;
/**
 * Grows over the whole file and is not reset: the first test gets gateway-1.test, the second
 * gateway-2.test. What is learned about a service is kept by its address, so a repeated name would
 * carry refusals from one test into the next.
 */
let gateways = 0;
/**
 * Keeps the real `fetch` before the stub replaces it. If the stub called `fetch` by its global
 * name, it would call itself without end.
 */
const send = fetch;
beforeEach(async () => {
  provider = await startFakeProvider();
  gateway = `https://gateway-${++gateways}.test`;
  vi.stubGlobal('fetch', (address: string, request: RequestInit) =>
    send(address.replace(/^https:\/\/gateway-\d+\.test/, provider.url), request),
  );
  // Many tests fail on purpose, so what the code logs about that is kept out of the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => provider.close());

/**
 * Taken from the code under test, so a newly registered format joins all tests that loop over this
 * list.
 */
const FORMATS = ChatProviders.formats();
/**
 * The smallest tool that can be offered. The fake replies call it by the same name.
 */
const tools: FunctionTool[] = [{ type: 'function', function: { name: 'look' } }];

/** A request with every field that a gateway may refuse. */
async function ask(format: string, options: ChatCallOptions = {}, model = 'm') {
  // The call returns only the text. It writes the rest, such as the reasoning, tool calls and
  // finish reason, into this object, which is spread into the result below. It must be a new one
  // for each call, or values of the last reply could remain.
  const replyInfo = freshReplyInfo();
  const settings = { ...freshSettings(), baseUrl: `${gateway}/v1`, model, apiKey: 'key' };
  // `options` are spread last, so a test can replace any of the defaults, the tools and the
  // temperature included.
  const text = await ChatProviders.forFormat(format)(
    [{ role: 'user', content: '你好' }],
    { tools, temperature: 0.5, topP: 0.5, timeoutMs: 5000, replyInfo, ...options },
    settings,
  );
  return { text, ...replyInfo };
}

/** The refusable fields of each request. */
function sent() {
  // The order of this list sets the order of the words in every expected string, whatever the
  // order in the body. With `tools` and `thinking` in a request, the result is 'thinking tools'.
  // Output limits are not listed, so tests about them read the requests themselves.
  const refusable = ['thinking', 'reasoning_effort', 'reasoning', 'output_config', 'tools', 'temperature', 'top_p'];
  return provider.requests.map((request) => refusable.filter((field) => field in request.json).join(' '));
}

test('an unknown format means chat completions', () => {
  // 'toString' is a name that plain objects inherit, so a bare lookup would find a function that
  // is not a format. All three must lead to the very same function.
  expect([undefined, 'gemini', 'toString'].map((format) => ChatProviders.forFormat(format))).toEqual(
    Array(3).fill(ChatProviders.callOpenAICompatibleChat),
  );
});

/**
 * What a call looks like after reading: `args` is parsed, while `raw` keeps the text as it was
 * received.
 */
const look = { id: 'a', name: 'look', args: { at: '雪' }, badArgs: false, raw: '{"at":"雪"}' };

// Runs each format twice, since a streamed reply is put together from events and a plain one is
// read at once. Both ways must end in the same result.
test.each(
  FORMATS.flatMap(
    (format) =>
      [
        [format, 'streamed', true],
        [format, 'plain', false],
      ] as const,
  ),
)('a reply with everything in it: %s, %s', async (format, _, stream) => {
  provider.answer(
    speaks({
      text: '看一下',
      reasoning: '想',
      key: 'key',
      toolCalls: [{ id: 'a', name: 'look', arguments: look.raw }],
    }),
  );
  const reply = await ask(format, { stream });
  expect(reply).toMatchObject({ text: '看一下', reasoning: '想', toolCalls: [look], toolsSkipped: false });

  // A reply without text is not an empty reply if it has a call. This call is given no id, and the
  // expectation leaves the id open.
  provider.answer(speaks({ text: '', toolCalls: [{ name: 'look', arguments: '{}' }] }));
  expect(await ask(format, { stream })).toMatchObject({ text: '', toolCalls: [{ name: 'look', args: {} }] });
});

test.each(
  FORMATS.flatMap(
    (format) =>
      [
        [format, 'streamed', true],
        [format, 'plain', false],
      ] as const,
  ),
)(
  'a reply that reached the limit says so, and its last call is marked as incomplete: %s, %s',
  async (format, _, stream) => {
    // The reply counts 5000 tokens against the 4096 allowed below, so it arrives cut: of '看一下'
    // only '看' is left.
    provider.answer(
      speaks({
        text: '看一下',
        tokens: 5000,
        toolCalls: ['look', 'stop'].map((name) => ({ name, arguments: look.raw })),
      }),
    );
    const { text, finishReason, toolCalls } = await ask(format, { stream, maxTokens: 4096 });
    expect([text, reachedOutputLimit(finishReason)]).toEqual(['看', true]);
    // Only the last call can have been hit by the cut. The first one is complete and stays usable,
    // while the last must not be run with arguments that may lack their end.
    expect(toolCalls.map(({ badArgs }) => badArgs)).toEqual([false, true]);
  },
);

// Four cases for each format: streamed or plain, with or without words of refusal. Words are
// quoted to the user. Without them, the Anthropic format reports a refusal by the model and the
// others report a content filter.
test.each(
  FORMATS.flatMap((format) =>
    [true, false].flatMap((stream) =>
      (
        [
          ['I can’t help with that.', '模型拒绝了这次请求，它说：“I can’t help with that.”'],
          ['', format === 'anthropic' ? '模型拒绝了这次请求，没有说明理由。' : '服务商的内容审核没有通过。'],
        ] as const
      ).map(([words, told]) => ({ format, stream, words, told })),
    ),
  ),
)('a model that declines: $format, streamed: $stream, "$words"', async ({ format, stream, words, told }) => {
  // Collects the text that is reported while the reply arrives, to compare it with the final text.
  const heard: string[] = [];
  const options: ChatCallOptions = { stream, onDelta: ({ text }) => heard.push(text) };
  provider.answer(speaks({ declines: words }));
  await expect(ask(format, options)).rejects.toMatchObject({
    code: 'MODEL_DECLINED',
    message: told,
  });
  // A refusal by the model is final. Nothing in the request was at fault, so leaving out fields
  // and asking again would be of no use.
  expect(provider.requests).toHaveLength(1);

  // What it has written before stays, without its words of refusal.
  provider.answer(speaks({ text: '从前有座山', declines: words }));
  // Here the model stops after '从前', so the call succeeds with a text that counts as cut off, and
  // the words of refusal are returned apart from it.
  const { text, finishReason, refusal } = await ask(format, options);
  expect([text, isCutOff(finishReason), refusal]).toEqual(['从前', true, words]);
  // Streaming has shown the user the same two characters and none of the refusal. A plain reply
  // reports no text on the way.
  expect(heard.join('')).toBe(stream ? '从前' : '');
});

// The columns are the given arguments, then the expected `args`, `badArgs` and `raw`. Nothing at
// all means a call without arguments and is no error. An object is accepted and written out as
// JSON. '[1,2]' is valid JSON but not an object, so it is as bad as cut text: `args` is empty, and
// `raw` still shows what came.
test.each([
  ['', {}, false, ''],
  ['{"a":1}', { a: 1 }, false, '{"a":1}'],
  [{ a: 1 }, { a: 1 }, false, '{"a":1}'],
  [undefined, {}, false, ''],
  ['[1,2]', {}, true, '[1,2]'],
  ['{"cut', {}, true, '{"cut'],
])('the arguments of a call: %j', (given, args, badArgs, raw) => {
  // A missing id becomes an empty string, so `id` is a string in any case.
  expect(ChatProviders.toToolCall(undefined, 'look', given)).toEqual({ id: '', name: 'look', args, badArgs, raw });
});

const thinking = { thinking: true, thinkingEffort: 'low' };

// The columns are the format, the fields that the gateway refuses, the options, the requests of
// the first call and those of the next. Each refusal costs one more request. In the Anthropic row,
// `reasoning` gives way to `thinking`, then `output_config` and `tools` go, which makes four
// requests. The next call starts at the last of these and needs only one.
test.each<[string, string[], ChatCallOptions, string[], string[]]>([
  [
    'openai-compatible',
    ['thinking'],
    thinking,
    ['thinking reasoning_effort tools temperature top_p', 'reasoning_effort tools temperature top_p'],
    ['reasoning_effort tools temperature top_p'],
  ],
  [
    'openai-compatible',
    ['reasoning_effort'],
    thinking,
    ['thinking reasoning_effort tools temperature top_p', 'thinking tools temperature top_p'],
    ['thinking tools temperature top_p'],
  ],
  [
    'openai-compatible',
    ['tools'],
    {},
    ['thinking tools temperature top_p', 'thinking temperature top_p'],
    ['thinking temperature top_p'],
  ],
  [
    'openai-compatible',
    ['temperature'],
    {},
    ['thinking tools temperature top_p', 'thinking tools top_p'],
    ['thinking tools top_p'],
  ],
  [
    'anthropic',
    ['reasoning', 'output_config', 'tools'],
    thinking,
    ['reasoning output_config tools', 'thinking output_config tools', 'thinking tools', 'thinking'],
    ['thinking'],
  ],
  [
    'openai-responses',
    ['temperature', 'reasoning'],
    thinking,
    ['reasoning tools temperature top_p', 'reasoning tools top_p', 'tools top_p'],
    ['tools top_p'],
  ],
])('%s, a gateway that refuses %j: the first call, and the next one', async (format, refuses, options, first, next) => {
  provider.answer(speaks({ refuses, text: '好' }));
  // Losing the tools must be reported to the caller, while other refused fields go unmentioned in
  // `toolsSkipped`.
  const toolsSkipped = refuses.includes('tools');
  expect(await ask(format, options)).toMatchObject({ text: '好', toolsSkipped });
  expect(sent()).toEqual(first);
  // Empties the provider's record in place, so that `sent` shows the second call alone.
  provider.requests.length = 0;
  expect(await ask(format, options)).toMatchObject({ text: '好', toolsSkipped });
  expect(sent()).toEqual(next);

  // The agent passes the base URL as the user typed it.
  expect(ChatProviders.toolsAllowedFor(`${gateway}/v1/`, 'm')).toBe(!toolsSkipped);
  // What was learned holds for one model. Another model at the same address may still be offered
  // tools.
  expect(ChatProviders.toolsAllowedFor(`${gateway}/v1`, 'other')).toBe(true);
});

test('a refused output limit is omitted for that model only, and a lower one is sent', async () => {
  const tooLarge = json(
    { error: { message: 'max_tokens is too large: 4096. This model supports at most 2048 completion tokens.' } },
    400,
  );
  // `splice(0)` returns the recorded requests and empties the record, so each use sees only what
  // was sent since the last one.
  const limits = () => provider.requests.splice(0).map((request) => request.json.max_tokens);
  // Answers are given in order, and the last one serves all further requests. Only the very first
  // request is refused here.
  provider.answer(tooLarge, speaks());
  for (const model of ['small', 'small', 'large']) await ask('openai-compatible', { maxTokens: 4096 }, model);
  await ask('openai-compatible', { maxTokens: 900 }, 'small');
  // Four calls make five requests. The first sends 4096, is refused and repeats without a limit;
  // the second omits it at once. The model 'large' has refused nothing and gets 4096. The last
  // call sends 900 to 'small', because only a limit as high as the refused one is known to fail.
  expect(limits()).toEqual([4096, undefined, undefined, 4096, 900]);

  // Anthropic requires a limit.
  provider.answer(tooLarge);
  await expect(ask('anthropic', { maxTokens: 4096 })).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  // A set compares which limits were tried and ignores how often. Undefined in it would fail the
  // test, as a request without a limit is not allowed here.
  expect(new Set(limits())).toEqual(new Set([4096, 2048]));
});

// The message has the words 'invalid' and 'tools', but inside a quotation. Taking them for a
// refused field would switch the tools off for this model because of something said in a chat.
test('a refusal that only quotes the conversation takes no tools away', async () => {
  provider.answer(json({ error: { message: 'Blocked: "she has invalid tools"' } }, 400));
  await expect(ask('')).rejects.toThrow('Blocked');
  expect(ChatProviders.toolsAllowedFor(`${gateway}/v1`, 'm')).toBe(true);
});

// A refused value says nothing about lower ones. Three calls make four requests: 2 is refused and
// left out on the retry, the second call leaves 2 out at once, and the third sends 1.
test('a lower temperature is sent after a higher one was refused', async () => {
  const tooHigh = json(
    { error: { message: "Invalid 'temperature': decimal above maximum value.", param: 'temperature' } },
    400,
  );
  provider.answer(tooHigh, speaks());
  for (const temperature of [2, 2, 1]) await ask('openai-compatible', { temperature });
  expect(provider.requests.map((request) => request.json.temperature)).toEqual([2, undefined, undefined, 1]);
});

// The number is the count of requests before the call gives up. It must stay small even when the
// service complains about something new each time, as in the last row.
test.each([
  ['names no field', 'openai-compatible', ['the stars are wrong'], 3],
  ['names the same field again', 'openai-compatible', ['temperature: unknown'], 4],
  ['names a field that was not sent', 'anthropic', ['thinking: Extra inputs are not permitted'], 3],
  [
    'finds a fault in everything',
    'openai-compatible',
    ['temperature: unknown', 'top_p: unknown', 'tools: unknown', 'thinking is unknown'],
    6,
  ],
])('the service’s words reach the user after a few requests when it %s', async (_, format, messages, requests) => {
  // Each message answers one request, and the last is repeated for the rest, so the user is
  // expected to see that one.
  provider.answer(...messages.map((message) => json({ error: { message } }, 400)));
  await expect(ask(format)).rejects.toMatchObject({ code: 'BAD_REQUEST', message: messages.at(-1) });
  expect(provider.requests).toHaveLength(requests);
  // None of that was the cause, so all of it is sent again.
  provider.requests.length = 0;
  // The service now accepts everything. The one request expected below must have its tools back,
  // so guesses from a call that failed in the end are not kept.
  provider.answer(speaks());
  await ask(format);
  expect(sent()).toEqual([expect.stringContaining('tools')]);
});

// Each row has an error body and the field it blames, or null. A `param` is trimmed, and
// 'reasoning.effort' counts as its parent `reasoning`. Names are brought to the form used in
// requests, so `reasoningEffort` gives `reasoning_effort`. The last row blames nothing: it
// compares two values, and neither field is called unsupported.
test.each([
  ['a param of the error', { error: { param: ' tools ', message: 'no' } }, 'tools'],
  ['a param inside detail', { detail: { error: { param: 'top_p' } } }, 'top_p'],
  ['the level', { error: { message: 'reasoning_effort must be one of low, high' } }, 'reasoning_effort'],
  ['both', { detail: 'set both "thinking" and "reasoning_effort"' }, 'thinking'],
  ['the switch', { message: 'Unrecognized request argument supplied: thinking' }, 'thinking'],
  ['two words', { error: { message: 'top_p and temperature are unsupported' } }, 'top_p'],
  ['a local model’s words', { error: { message: '"gemma" does not support thinking', type: 'api_error' } }, 'thinking'],
  ['the same about tools', { error: { message: 'gemma does not support tools', type: 'api_error' } }, 'tools'],
  ['Anthropic’s words', { error: { message: 'output_config: Extra inputs are not permitted' } }, 'output_config'],
  [
    'its words about older models',
    { error: { message: 'This model does not support the effort parameter.' } },
    'output_config',
  ],
  [
    'Google’s words',
    [{ error: { message: 'Invalid JSON payload received. Unknown name "thinking": Cannot find field.' } }],
    'thinking',
  ],
  [
    'Groq’s words',
    { error: { message: "property 'thinking' is unsupported", type: 'invalid_request_error' } },
    'thinking',
  ],
  [
    'vLLM’s words',
    { message: '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set' },
    'tools',
  ],
  [
    'SiliconFlow’s words about thinking',
    { code: 20015, message: 'Value error, current model does not support parameter `enable_thinking`.', data: null },
    'enable_thinking',
  ],
  [
    'DashScope’s words about a model that always thinks',
    { error: { message: 'The value of the enable_thinking parameter is restricted to True.' } },
    'enable_thinking',
  ],
  ['SiliconFlow’s words', { code: 20037, message: 'Function call is not supported for this model.' }, 'tools'],
  [
    'OpenAI’s advice',
    { error: { message: "'max_tokens' is not supported. Use 'max_completion_tokens' instead.", param: 'max_tokens' } },
    'max_tokens',
  ],
  [
    'a limit out of range',
    { error: { message: 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]' } },
    'max_tokens',
  ],
  ['a word about the past', { error: { message: '`temperature` is deprecated for this model.' } }, 'temperature'],
  ['Chinese words', { error: { message: '参数 temperature 非法' } }, 'temperature'],
  ['NVIDIA’s words', { error: { message: 'Unsupported parameter(s): `thinking`' } }, 'thinking'],
  [
    'a model that always thinks',
    { error: { message: 'This model always engages in thinking and cannot be disabled, please remove it.' } },
    'thinking',
  ],
  [
    'a refused way of thinking',
    { error: { message: 'Unsupported thinking type for the current model: disabled' } },
    'thinking',
  ],
  ['a list of one', { error: { message: "The model does not support parameters: ['thinking']" } }, 'thinking'],
  [
    'Volcengine’s words',
    {
      error: {
        message:
          'The parameter `max_tokens` specified in the request are not valid: expected a value <= 12288, but got 16384 instead.',
        param: 'max_tokens',
      },
    },
    'max_tokens',
  ],
  ['xAI’s words', { error: 'Model grok-4 does not support parameter reasoningEffort.' }, 'reasoning_effort'],
  ['a member of the field', { error: { message: 'no', param: 'reasoning.effort' } }, 'reasoning'],
  ['a mere mention', { error: { message: 'max_tokens must be greater than thinking.budget_tokens' } }, null],
])('the refused field in %s', (_, payload, field) => {
  const reply = { ok: false, rawText: JSON.stringify(payload), payload };
  expect(ChatProviders.rejectedRequestParam({ ...reply, status: 400 })).toBe(field);
  // The same bodies with status 422 name no field, so the status matters as well as the words. The
  // next test has a 422 that does count, with the field in its `loc`.
  expect(ChatProviders.rejectedRequestParam({ ...reply, status: 422 })).toBeNull();
});

// Services differ in the status they send with a refusal. In the last row it is 200, the real code
// is in the body, and the useful words are JSON inside a string.
test.each([
  [422, { detail: [{ loc: ['body', 'thinking'], msg: 'Extra inputs are not permitted' }] }, 'thinking'],
  [500, { error: { message: 'tools param requires --jinja flag', type: 'server_error' } }, 'tools'],
  [404, { error: { message: 'No endpoints found that support tool use.', code: 404 } }, 'tools'],
  [
    200,
    {
      error: {
        message: 'Provider returned error',
        code: 400,
        metadata: { raw: '{"error":"m does not support tools"}' },
      },
    },
    'tools',
  ],
])('a refusal with the status %i counts, too', async (status, refusal, field) => {
  // The retry must lack just the blamed field. Removing 'tools ' with its space turns this into
  // 'thinking temperature top_p'. That works for any field but the last, which has no space after
  // it.
  const fields = 'thinking tools temperature top_p';
  provider.answer(json(refusal, status), speaks());
  expect(await ask('openai-compatible')).toMatchObject({ text: '你好。' });
  expect(sent()).toEqual([fields, fields.replace(`${field} `, '')]);
});

// Each answer goes to all formats, so the expected code must not depend on the format. The row
// 'nothing' therefore sets the main field of each format to null.
test.each([
  ['a failure', json({ error: { message: 'bad key' } }, 401), { code: 'APP_KEY_INVALID', message: 'bad key' }],
  ['a failure with status 200', json({ error: { message: 'No credit left' } }), { code: 'MINIMAX_QUOTA_EXHAUSTED' }],
  [
    'MiniMax’s kind of failure',
    json({ choices: null, base_resp: { status_code: 1004, status_msg: 'login fail' } }),
    { code: 'APP_KEY_INVALID' },
  ],
  ['no JSON', json(undefined), { code: 'UPSTREAM_UNAVAILABLE', message: expect.stringContaining('返回格式异常') }],
  [
    'nothing',
    json({ choices: null, content: null, output: null }),
    { code: 'EMPTY_MODEL_OUTPUT', message: '模型返回了空回复，请重试。' },
  ],
  [
    'reasoning only',
    speaks({ text: '', reasoning: '想' }),
    { code: 'EMPTY_MODEL_OUTPUT', message: expect.stringContaining('思考内容') },
  ],
])('a reply that is %s', async (_, answer, error) => {
  provider.answer(answer);
  for (const format of FORMATS) await expect(ask(format)).rejects.toMatchObject(error);
});

test('a missing key is an error, except for local services', async () => {
  provider.answer(speaks());
  // The key is a single space, which has to count as missing. The address is the fake provider's
  // own, which is local, and not the gateway's.
  const settings = { ...freshSettings(), baseUrl: provider.url, apiKey: ' ' };
  for (const format of FORMATS) {
    const call = ChatProviders.forFormat(format);
    await call([], {}, settings);
    // The same settings with a host elsewhere must fail for lack of a key.
    await expect(call([], {}, { ...settings, baseUrl: 'https://provider.test' })).rejects.toMatchObject({
      code: 'APP_KEY_MISSING',
    });
  }
  const keyHeaders = provider.requests.map(({ headers }) => [headers.authorization, headers['x-api-key']]);
  // One request for each format, with neither of the two key headers. The blank key must not be
  // sent as an empty header.
  expect(keyHeaders).toEqual(FORMATS.map(() => [undefined, undefined]));
});
