/*
 * Sends chat messages through `callChatWriting` to a fake provider and checks, by the requests
 * that arrive there, how refused requests are reworded and what is remembered for the next
 * message. A test sets the provider's behaviour, often with `refuses`, then calls `say`, which
 * returns one string of field names per request. What is learnt about an address outlives a test,
 * so `beforeEach` makes up a new host. Within a test the order of messages matters, since each
 * starts from what the earlier ones have found out.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { callChatWriting } from '../call-chat.ts';
import { fetchModelList } from '../models/model-list.ts';
import { freshReplyInfo, type ChatCallOptions, type FunctionTool } from '../types.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
// Each reworded request logs a warning, which would fill the test output.
for (const method of ['info', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});

let provider: FakeProvider;
/**
 * Kept before the stub goes in: the stub sends through this, and would call itself otherwise.
 */
const send = fetch;
beforeAll(async () => {
  provider = await startFakeProvider();
  // Swaps scheme and host for those of the fake provider and keeps the path. So tests can use
  // made-up or well-known hosts, and still tell by the path which format was asked.
  vi.stubGlobal('fetch', (address: string, request: RequestInit) =>
    send(address.replace(/^https:\/\/[^/]+/, provider.url), request),
  );
});
afterAll(() => provider.close());

let address = '';
let tests = 0;
// Empties the list in place, as it belongs to the provider.
beforeEach(() => {
  provider.requests.length = 0;
  address = `https://gateway-${++tests}.test/v1`;
});

type Request = Record<string, any>;

/**
 * Fields that are left out of the strings from `say`. `stream` can be negotiated too, but has a
 * test of its own that reads it from the requests.
 */
const NO_WISHES = ['model', 'messages', 'input', 'stream'];

/** A service that refuses some requests, in words that say nothing. */
const refuses = (isRefused: (request: Request) => unknown, status = 400, message = 'ERR-7') =>
  provider.answer((request, response) =>
    (isRefused(request.json) ? json({ error: { message } }, status) : speaks({ text: '好。' }))(request, response),
  );

const tool = (name: string, properties: object = { at: { type: 'string' } }): FunctionTool => ({
  type: 'function',
  function: { name, description: '看', parameters: { type: 'object', properties } },
});

/** Sends a message, and returns what each of its requests has asked for. */
async function say(options: ChatCallOptions = {}, apiFormat = '', baseUrl = address): Promise<string[]> {
  // Earlier messages of a test stay in the list, because some refusals depend on its length.
  const before = provider.requests.length;
  const target = { apiFormat, baseUrl, model: 'm', apiKey: 'sk' };
  // The text shows which prompt was written: the first word when the model can call tools, the
  // second when it is taught tags.
  const write = (canCallTools: boolean) => [{ role: 'user' as const, content: canCallTools ? '工具' : '标签' }];
  // The options come last, so an explicit `undefined` takes a default away.
  const asked = { tools: [tool('look')], temperature: 0.5, maxTokens: 900, ...options };
  // Where the call fails, its error passes through here, and tests can expect `say` to reject.
  expect(await callChatWriting(write, asked, target)).toBe('好。');
  // The names keep their order in the request body, so the expected strings depend on that order
  // too.
  return provider.requests.slice(before).map((request) =>
    Object.keys(request.json)
      .filter((name) => !NO_WISHES.includes(name))
      .join(' '),
  );
}

const ALL = 'temperature max_tokens tools thinking';

// `next` lists the messages after the first, each with its requests. One doubted thing comes back
// per message, thinking before temperature. If thinking is refused, message two tries it, fails
// and goes on without; message three then tries the temperature and gets through.
test.each<[string, isRefused: (request: Request) => unknown, next: string[][]]>([
  [
    'thinking',
    ({ thinking }) => thinking,
    [['max_tokens tools thinking', 'max_tokens tools'], ['temperature max_tokens tools']],
  ],
  [
    'the temperature',
    ({ temperature }) => temperature,
    [['max_tokens tools thinking'], [ALL, 'max_tokens tools thinking'], ['max_tokens tools thinking']],
  ],
  ['nothing but one request, by chance', () => provider.requests.length === 1, [['max_tokens tools thinking'], [ALL]]],
])('what a service refuses in unknown words is found out, and all else comes back: %s', async (_, isRefused, next) => {
  refuses(isRefused, 422);
  // The first guess drops thinking and temperature together, so one retry is enough, whichever of
  // them was the cause.
  expect(await say()).toEqual([ALL, 'max_tokens tools']);
  for (const asked of next) expect(await say()).toEqual(asked);
});

test('without tools, the prompt teaches tags, and the tools come back if they weren’t the cause', async () => {
  refuses(({ max_tokens }) => max_tokens);
  expect(await say()).toEqual([ALL, 'max_tokens tools', '']);
  expect(provider.requests.map(({ json: { messages } }) => messages[0].content)).toEqual(['工具', '工具', '标签']);
  // Each message brings back one thing: tools, thinking, stream, temperature, and at last the
  // limit, which is refused again. Six messages are enough for these five.
  for (let messages = 0; messages < 6; messages += 1) await say();
  expect(await say()).toEqual(['temperature tools thinking']);
});

const SUMMARY: ChatCallOptions = { tools: undefined, temperature: undefined };

// The `thinking` field here tells the model not to think. If it stayed away after one refusal, the
// model would think in all later requests.
test('one odd refusal doesn’t let a model think from then on', async () => {
  refuses(() => provider.requests.length === 1);
  expect(await say(SUMMARY)).toEqual(['max_tokens thinking', 'max_tokens']);
  expect(await say(SUMMARY)).toEqual(['max_tokens thinking']);
});

test('a request without tools doesn’t show that they are taken', async () => {
  refuses(({ tools }) => tools);
  await say();
  // It is the turn of the tools to come back, but a summary offers none. Its success must not
  // count as theirs, so they stay doubted, and the next full message tries them and is refused.
  for (let requests = 0; requests < 3; requests += 1) await say(SUMMARY);
  expect(await say()).toEqual(['tools', '']);
  for (let requests = 0; requests < 5; requests += 1) await say();
  expect(await say()).toEqual([ALL.replace('tools ', '')]);
});

test('what a service has refused once is asked for again on the next day', async () => {
  refuses(({ tools }) => tools, 400, 'tools is not supported');
  await say();
  // The service takes everything from here on. The tools still stay away, because its words named
  // them: what is left out for an understood reason isn't tried again with the next message.
  refuses(() => false);
  await say();
  expect(await say()).toEqual([ALL.replace('tools ', '')]);
  // The clock stands still at this value until `mockRestore`, so that later tests get the real
  // time.
  const tomorrow = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 24 * 3_600_000);
  expect(await say()).toEqual([ALL]);
  tomorrow.mockRestore();
});

test('a local server that takes all words for thoughts is understood from the second message on', async () => {
  provider.answer(speaks({ text: '', reasoning: '好。' }));
  const ask = (baseUrl: string, options = {}) => say(options, '', baseUrl);
  // Two failures at each address come first. After them, the local one's thoughts count as its
  // reply, unless thinking was asked for; the other address goes on failing.
  for (const baseUrl of ['https://nas.local/v1', 'https://nas.local/v1', address, address])
    await expect(ask(baseUrl)).rejects.toThrow('思考内容');
  await ask('https://nas.local/v1');
  await expect(ask('https://nas.local/v1', { thinking: true })).rejects.toThrow('思考内容');
  await expect(ask(address)).rejects.toThrow('思考内容');
});

test('what a refusal quotes of the request isn’t taken for its cause', async () => {
  // The answer repeats the whole request and has a note that blames the tools. Only `msg` may be
  // read, and it says nothing, so the usual first guess follows and the tools stay.
  const quote = ({ json: input }: { json: Request }) => ({ detail: [{ msg: 'ERR-7', input, note: 'invalid tools' }] });
  provider.answer((request, response) =>
    (request.json.thinking ? json(quote(request), 422) : speaks({ text: '好。' }))(request, response),
  );
  expect(await say()).toEqual([ALL, 'max_tokens tools']);
});

test('one that has begun earlier doesn’t undo what another has found out', async () => {
  const { promise: later, resolve: goOn } = Promise.withResolvers<void>();
  provider.answer(async (request, response) => {
    // The limit of 1 marks the summary, which is held back until the other message is done.
    if (request.json.max_tokens === 1) await later;
    return (request.json.tools ? json({}, 400) : speaks({ text: '好。' }))(request, response);
  });
  const summary = say({ ...SUMMARY, maxTokens: 1 });
  // The summary has to be under way, on the terms known at its start, before the next message
  // learns that tools are refused.
  await vi.waitFor(() => expect(provider.requests).toHaveLength(1));
  await say();
  goOn();
  await summary;
  // Had the late summary stored its older terms, this message would start with all fields again.
  // Instead it tries the tools once more and then goes without.
  expect(await say()).toEqual(['tools', '']);
});

// The last column counts requests. The fault that nothing mends takes three: the full one, one
// without thinking and temperature, and one without tools and limit as well. Then no guess is
// left, the first refusal is reported and nothing is learnt.
test.each([
  ['a wrong key', 401, 'Bad key', 1],
  ['an empty account', 400, 'Insufficient balance', 1],
  ['a broken service', 503, 'ERR-7', 1],
  ['a fault that no form of the request mends', 400, 'ERR-7', 3],
])('%s is told in the service’s words, and takes nothing away', async (_, status, message, requests) => {
  refuses(() => true, status, message);
  await expect(say()).rejects.toThrow(message);
  expect(provider.requests).toHaveLength(requests);
  refuses(() => false);
  expect(await say()).toEqual([ALL]);
});

test('a service that refuses all fields in turn still answers', async () => {
  provider.answer((request, response) => {
    // Names the first field that is left, so each retry loses one more. All of them must be gone
    // within the ten requests that `onAgreedTerms` allows.
    const field = Object.keys(request.json).find((name) => !NO_WISHES.includes(name));
    const refusal = json({ error: { message: `Unrecognized request argument supplied: ${field}` } }, 400);
    return (field ? refusal : speaks({ text: '好。' }))(request, response);
  });
  await say({ topP: 0.5, thinking: true, thinkingEffort: 'high' });
  expect(await say({ topP: 0.5, thinking: true, thinkingEffort: 'high' })).toEqual(['']);
});

test('a model that can’t be kept from thinking gets room for its thoughts at once', async () => {
  refuses(({ thinking }) => thinking, 400, 'This model always engages in thinking.');
  await say({ temperature: undefined });
  expect(provider.requests.map(({ json: { max_tokens, reasoning_effort } }) => [max_tokens, reasoning_effort])).toEqual(
    [
      [900, undefined],
      [4096, undefined],
    ],
  );
});

test('one that thinks though it was told not to, gets it from the next message on', async () => {
  provider.answer(speaks({ text: '好。', reasoning: '想' }));
  await say();
  await say();
  // The first reply was usable, so it isn't asked for again; just the next message has the higher
  // limit.
  expect(provider.requests.map(({ json: { max_tokens } }) => max_tokens)).toEqual([900, 4096]);
});

const OPENAI = 'https://api.openai.com/v1';
/**
 * The text offers two ways out, another format or no reasoning, and the service below refuses
 * tools in chat completions whichever is tried there.
 */
const ADVICE = `Function tools with reasoning_effort are not supported in /v1/chat/completions. To use function tools, use /v1/responses or set reasoning_effort to 'none'.`;

test.each([
  ['which takes tools there', true, ['/responses']],
  ['where a gateway lacks that format', false, ['/chat/completions']],
])('tools that need another format get it, %s', async (_, hasResponses, next) => {
  provider.answer((request, response) => {
    const isOther = request.path.endsWith('/responses');
    if (isOther && !hasResponses) return json({ error: { message: 'Invalid URL' } }, 404)(request, response);
    const isRefused = request.json.tools && !isOther;
    return (
      isRefused ? json({ error: { message: ADVICE, param: 'reasoning_effort' } }, 400) : speaks({ text: '好。' })
    )(request, response);
  });
  const model = `https://openai.test/${hasResponses}/v1`;
  await say({}, '', hasResponses ? OPENAI : model);
  // Only the second message counts: it must go straight to where the first one ended up, without
  // another refusal.
  provider.requests.length = 0;
  await say({}, '', hasResponses ? OPENAI : model);
  expect(provider.requests.map(({ path }) => path.replace(/.*v1/, ''))).toEqual(next);
});

test('one tool that a service can’t read doesn’t cost the others', async () => {
  // Filling in missing types doesn't remove `oneOf`, so this tool has to go. The next one merely
  // lacks types, and can be completed and kept.
  const odd = tool('odd', { at: { oneOf: [{ type: 'string' }] } });
  const loose = tool('loose', { at: {}, list: { type: 'array' } });
  provider.answer((request, response) => {
    const text = JSON.stringify(request.json.tools);
    const wrong = text.includes('oneOf') ? 'oneOf' : text.includes('"at":{}') ? 'type is not defined' : '';
    const refusal = json({ error: { message: `tools.function.parameters is not a valid json schema: ${wrong}` } }, 400);
    return (wrong ? refusal : speaks({ text: '好。' }))(request, response);
  });
  // Plug-ins name their tools as they like.
  const options = { tools: [tool('look'), odd, loose, tool('draw(')], replyInfo: freshReplyInfo() };
  await say(options);
  provider.requests.length = 0;
  await say(options);
  const asked: Request = provider.requests[0]!.json;
  expect(asked.tools.map((each: FunctionTool) => each.function.name)).toEqual(['look', 'loose', 'draw(']);
  expect(asked.tools[1].function.parameters.properties).toEqual({
    at: { type: 'string' },
    list: { type: 'array', items: { type: 'string' } },
  });
  expect(options.replyInfo.toolsSkipped).toBe(false);
});

// Each inner list is one message, with the `stream` value of its requests. Without helpful words,
// the first guess keeps streaming and the second drops it. The next two messages bring back tools
// and thinking, so streaming isn't tried again yet.
test.each([
  ['says so', 'Your organization must be verified to stream this model.', [[true, undefined], [undefined]]],
  ['has no words for it', 'ERR-7', [[true, true, undefined], [undefined], [undefined]]],
])('a service that doesn’t stream answers in one piece, also where it %s', async (_, message, streamed) => {
  refuses(({ stream }) => stream, 400, message);
  for (const stream of streamed) {
    provider.requests.length = 0;
    await say();
    expect(provider.requests.map(({ json: asked }) => asked.stream)).toEqual(stream);
  }
});

// In the first text, 8100 tokens of messages and 900 for the reply exceed 8192. Without the limit
// the prompt fits, with 92 tokens left, so nothing else has to go.
test.each([
  'This model’s maximum context length is 8192 tokens. However, you requested 9000 tokens (8100 in the messages, 900 in the completion).',
  'max_total_tokens (9000) must be less than or equal to max_seq_len (8192)',
])('a prompt that fits only without a limit for the reply is sent so: %s', async (message) => {
  refuses(({ max_tokens }) => max_tokens, 400, message);
  expect(await say()).toEqual([ALL, 'temperature tools thinking']);
});

test('an account that can’t pay for the longest reply gets a shorter one', async () => {
  const refusal = 'This request requires more credits, or fewer max_tokens. You requested up to 65536 tokens.';
  refuses(({ max_tokens }) => !max_tokens, 402, refusal);
  // Without a limit the service reckons with its longest reply, so here the retry adds a field
  // instead of dropping one.
  await say({ maxTokens: undefined });
  expect(provider.requests.map(({ json: { max_tokens } }) => max_tokens)).toEqual([undefined, 4096]);
});

test('a model that is only there in another format is asked in that', async () => {
  const refusal = 'This model is only supported in v1/responses and not in v1/chat/completions.';
  provider.answer((request, response) => {
    const isThere = request.path.endsWith('/responses');
    return (isThere ? speaks({ text: '好。' }) : json({ error: { message: refusal } }, 404))(request, response);
  });
  await say();
  expect(provider.requests).toHaveLength(2);
});

test.each([
  ['a web page', 200, '<!doctype html><title>Welcome</title>', /^请检查接口地址[^]*打开的是网页/],
  ['the page of a website’s guard', 403, '<html><title>Just a moment...</title></html>', /网站防护.*换一个网络/],
  ['a plain text', 200, '上游负载已饱和', '上游负载已饱和'],
])('%s in place of a reply tells the user what is wrong', async (_, status, text, message) => {
  // The content type is the same for all three, so the body has to show whether it is a page or a
  // message.
  provider.answer((_request, response) => void response.writeHead(status, { 'content-type': 'text/html' }).end(text));
  await expect(say()).rejects.toThrow(message);
  expect(provider.requests).toHaveLength(1);
});

test('a call that the model has broken by chance is asked for once more, and no refusal of tools', async () => {
  const broken = json({ error: { message: 'Failed to call a function.', code: 'tool_use_failed' } }, 400);
  // The first broken call is answered by the same request again, the second by one without tools.
  // Terms reached after two such chances aren't stored, so the next message offers the tools
  // again.
  provider.answer(broken, broken, speaks({ text: '好。' }));
  expect(await say()).toEqual([ALL, ALL, ALL.replace(' tools', '')]);
  expect(await say()).toEqual([ALL]);
});

test.each([
  [
    'OpenRouter',
    'https://openrouter.ai/api/v1',
    '',
    { supported_parameters: ['tools', 'reasoning'], reasoning: { mandatory: true } },
    { reasoning: { effort: 'low' }, max_tokens: 4096 },
  ],
  [
    'Anthropic',
    'https://api.anthropic.com',
    'anthropic',
    { capabilities: { thinking: { types: { disabled: { supported: false }, between_tools: { supported: true } } } } },
    { thinking: { type: 'between_tools' }, temperature: 0.5 },
  ],
])(
  'what the list of %s says of a model is known before the first message',
  async (_, baseUrl, format, entry, asked) => {
    // The id must be the model that `say` asks for, or the entry wouldn't apply to it.
    provider.answer(json({ data: [{ id: 'm', ...entry }] }));
    await fetchModelList(baseUrl, 'sk', format);
    refuses(() => false);
    await say({}, format, baseUrl);
    expect(provider.requests.at(-1)!.json).toMatchObject(asked);
    // `toMatchObject` ignores additional fields, so a temperature that should be absent needs this
    // check. The first entry doesn't list it among its parameters.
    expect('temperature' in provider.requests.at(-1)!.json).toBe('temperature' in asked);
  },
);
