/*
 * Sends conversations through callChatAPI to a fake provider and looks at the messages that arrive
 * once the service has refused something. A test scripts the answers, the call repeats its request
 * in a form that meets the complaint, and provider.requests keeps the bodies for inspection. What
 * a service has demanded is remembered across calls, so tests that script their own refusals use a
 * model name of their own to start with nothing learned. The provider is shared by all tests, and
 * its record of requests is emptied before each.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { answersAs, REAL_SERVICES, type RealServiceName } from '../../../test/real-services.ts';
import { callChatAPI } from '../call-chat.ts';
import type { RequestMessage, RequestToolCall } from '../types.ts';

// Stands in for the browser's location, as for a page opened from disk.
vi.stubGlobal('location', new URL('file:///index.html'));
// Besides keeping the output quiet, this spy is read by the test about the log.
vi.spyOn(console, 'warn').mockImplementation(() => {});
vi.spyOn(console, 'info').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
// Empties the array in place, since the provider goes on writing to the same one.
beforeEach(() => void (provider.requests.length = 0));
afterAll(() => provider.close());

/**
 * A function, because the provider has no address until beforeAll has run. Thoughts count as the
 * service's own when this host equals the one that is asked.
 */
const own = () => ({ service: new URL(provider.url).host, text: '先看看' });
/**
 * Has the same text as own(), so that nothing but the service tells them apart.
 */
const foreign = { service: 'elsewhere.test', text: '先看看' };

const user: RequestMessage = { role: 'user', content: '看看桌面' };
const call = (id: string): RequestToolCall => ({ id, type: 'function', function: { name: 'look', arguments: '{}' } });
const result = (id: string, content: string): RequestMessage => ({ role: 'tool', tool_call_id: id, content });

/** A turn with two calls at once, whose ids another service has given, and the words after it. */
const turn = (thoughts?: RequestMessage['thoughts']): RequestMessage[] => [
  user,
  { role: 'assistant', content: ' ', tool_calls: [call('functions.look:0'), call('functions.look:1')], thoughts },
  result('functions.look:1', '两张图'),
  result('functions.look:0', '三个文件'),
  { role: 'assistant', content: '有三个文件。', thoughts },
];

/** Asks twice, and returns the messages of the last request. */
async function ask(name: RealServiceName, messages: RequestMessage[], thinking: boolean) {
  const { format, model } = REAL_SERVICES[name];
  provider.answer(answersAs(name, { text: '好。' }));
  const target = { apiFormat: format, baseUrl: `${provider.url}/v1`, model, apiKey: 'sk' };
  // The first round may take several requests while the demands are found out. The record is
  // emptied before each round, so what is left afterwards belongs to the second, which gets the
  // unchanged messages again.
  for (const _ of [1, 2]) {
    provider.requests.length = 0;
    expect(await callChatAPI(messages, { thinking }, target)).toBe('好。');
  }
  // What the service wants is asked for only once.
  expect(provider.requests).toHaveLength(1);
  return provider.requests[0]!.json.messages;
}

/**
 * Collects the ids in the order of the messages. The empty defaults vanish in flatMap, so messages
 * without calls or results add nothing.
 */
const pairs = (messages: any[]) => {
  const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls.map(({ id }: RequestToolCall) => id));
  const results = messages.flatMap(({ tool_call_id = [] }) => tool_call_id);
  return { calls, results };
};

test('a service that thinks on from its thoughts gets them back, and no others', async () => {
  // Both replies of the turn carry their thoughts, the one with calls and the one with words; the
  // undefined entries are the messages of the user and the tools.
  const sent = await ask('deepseek', [...turn(own()), user], true);
  expect(sent.map((message: any) => message.reasoning_content)).toEqual([
    undefined,
    '先看看',
    undefined,
    undefined,
    '先看看',
    undefined,
  ]);
  expect(JSON.stringify(await ask('deepseek', [...turn(foreign), user], false))).not.toContain('先看看');
});

test.each(['openrouter with deepseek', 'kimi older'] as const)(
  '%s reads calls without its thoughts as plain text',
  async (name) => {
    // Of three turns, the first has no thoughts and the last has another service's. Just the
    // middle one keeps its two calls, and the other two yield four retold results.
    const sent = await ask(name, [...turn(), ...turn(own()), ...turn(foreign), user], true);
    expect(pairs(sent).calls).toHaveLength(2);
    const retold = sent.filter(({ role, content }: any) => role === 'user' && /^【系统内部观察结果/.test(content));
    // The first line is the heading and is cut off. Behind it, each result stands with its call,
    // in the order of the results, which turn() lists the other way round than the calls.
    expect(retold.map(({ content }: any) => content.split('\n').slice(1))).toEqual([
      ['look {}', '两张图'],
      ['look {}', '三个文件'],
      ['look {}', '两张图'],
      ['look {}', '三个文件'],
    ]);
  },
);

test('a service that refuses the thoughts that it sent doesn’t get them again', async () => {
  expect(JSON.stringify(await ask('groq', [...turn(own()), user], false))).not.toContain('先看看');
});

test('calls get ids that the service takes: each its own, and its result the same', async () => {
  // The same two ids occur in both turns, so an id alone doesn't say which call a result belongs
  // to.
  const twice = [...turn(), ...turn(), user];
  const { calls, results } = pairs(await ask('mistral', twice, false));
  expect(new Set(calls).size).toBe(4);
  // The results of each turn come in reverse, so a match by position instead of by id would fail
  // here.
  expect(results).toEqual([calls[1], calls[0], calls[3], calls[2]]);
  // It is enough that ask gets its answer, the second time with a single request.
  await ask('anthropic', twice, false);
});

test('her words stand between a result and the user’s next message where a service wants it', async () => {
  // Without its last message, the turn ends in a result, and the user's words would follow it
  // directly. The assistant in the fifth place is the one put in between.
  const sent = await ask('mistral', [...turn().slice(0, -1), user], false);
  expect(sent.map(({ role }: any) => role)).toEqual(['user', 'assistant', 'tool', 'tool', 'assistant', 'user']);
});

/**
 * The model's name is also what learned demands are kept under, together with the address, so a
 * reused name would bring along what an earlier test has taught.
 */
const askPlainly = (model: string, messages = [...turn(), user]) =>
  callChatAPI(messages, {}, { apiFormat: '', baseUrl: `${provider.url}/v1`, model, apiKey: 'sk' });
const refusal = (message: string, status = 400) => json({ error: { message } }, status);

test('signed thoughts can’t be given back, so all calls are read as plain text', async () => {
  const unsigned = refusal('Function call is missing a thought_signature in functionCall parts.');
  // Refuses as long as a single call is left. Thoughts of the service's own don't save a call
  // here, unlike in the demand for mere thoughts.
  provider.answer((request, response) => {
    const calls = pairs(request.json.messages).calls;
    return (calls.length > 0 ? unsigned : speaks({ text: '好。' }))(request, response);
  });
  // A gateway passes the thoughts on, but not their signature.
  expect(await askPlainly('gateway', [...turn(own()), user])).toBe('好。');
});

test('a model that knows only the user and itself, by turns, still reads all that was said and done', async () => {
  const greeting: RequestMessage = { role: 'assistant', content: '你回来啦。' };
  const picture: RequestMessage = {
    role: 'user',
    content: [{ type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }],
  };
  const messages = [{ role: 'system', content: '你是猫。' } as const, greeting, ...turn(), user, picture];
  const sent = await ask('gemma behind vllm', messages, false);
  // Nine messages become five: the instructions turn into the user's first words, the retold calls
  // join the request before them, and the picture joins the last question.
  expect(sent.map(({ role }: any) => role)).toEqual(['user', 'assistant', 'user', 'assistant', 'user']);
  // The dot doesn't match a line break, so this also checks that each heading takes one line.
  expect(sent[2].content).toMatch(/^看看桌面\n\n【系统内部观察结果.*\nlook \{\}\n两张图\n\n【.*\nlook \{\}\n三个文件$/);
  // Text joined with a list of parts becomes a part itself, in front of the picture.
  expect(sent[4].content).toEqual([{ type: 'text', text: '看看桌面' }, ...picture.content]);

  // Here the instructions may stay. The greeting would then be the first to speak, so a line of
  // the user's is put before it.
  const [instructions, opening] = await ask('mistral in llama.cpp', messages, false);
  expect([instructions.role, opening.role]).toEqual(['system', 'user']);
});

test.each([
  'deepseek-reasoner does not support successive user or assistant messages (messages[1] and messages[2] in your input).',
  'After the (optional) system message(s), user or tool message(s) should alternate with assistant message(s).',
  'messages 中 user（tool） 和 assistant 角色需交替出现 (一问一答)，以 user 提问开始， user（tool）提问结束, tool 可以连续出现多次',
])('neighbours of one role are joined after the words: %s', async (words) => {
  provider.answer(refusal(words), speaks());
  await askPlainly(words, [user, user]);
  // Two messages are sent at first, and one after the refusal.
  expect(provider.requests.map(({ json }) => json.messages.length)).toEqual([2, 1]);
});

/** What the template of an early Mistral says of messages. It knows no instructions. */
const strictTemplate = (messages: { role: string }[]) =>
  messages.map(({ role }, at) => {
    // A system message in an even place gets this complaint, and the other one in an odd place.
    // The wording therefore doesn't tell that instructions are the trouble.
    if ((role === 'user') !== (at % 2 === 0))
      return 'Conversation roles must alternate user/assistant/user/assistant/...';
    return role === 'system' ? 'Only user and assistant roles are supported!' : '';
  });
/** Takes instructions at the start, and nowhere else. */
const laxTemplate = ([first, ...others]: { role: string }[]) =>
  strictTemplate(first?.role === 'system' ? others : [first!, ...others]);

const says = (role: RequestMessage['role'], content: string): RequestMessage => ({ role, content });

test.each([
  [
    'counts the instructions among them',
    strictTemplate,
    ['你是猫。\n\n（对话从你开始。）', '喵。', '天黑了。\n\n在吗'],
  ],
  ['takes them at the start', laxTemplate, ['你是猫。', '（对话从你开始。）', '喵。', '天黑了。\n\n在吗']],
])('a template that wants roles by turns and %s gets all words', async (name, template, contents) => {
  provider.answer((request, response) => {
    const complaint = template(request.json.messages).find(Boolean);
    // The status 500 has to count as a refusal too, whereas 503 further down does not.
    return (complaint ? refusal(complaint, 500) : speaks({ text: '好。' }))(request, response);
  });
  // Rearranging gives instructions, opening, reply and the joined last words, which satisfies the
  // lax template. The strict one complains again, and then the instructions are joined with the
  // opening, leaving three messages.
  const messages = [
    says('system', '你是猫。'),
    says('assistant', '喵。'),
    says('system', '天黑了。'),
    says('user', '在吗'),
  ];
  expect(await askPlainly(name, messages)).toBe('好。');
  expect(provider.requests.at(-1)!.json.messages.map(({ content }: any) => content)).toEqual(contents);
});

test.each([
  [5, 'Too many images provided. This model supports up to 5 images'],
  [1, 'At most 1 image(s) may be provided in one prompt.'],
  [1, 'vision model only supports a single image per message'],
])('of a long picture, a model that takes %i parts reads that there are more: %s', async (most, words) => {
  const part = (at: number) => ({ type: 'image_url', image_url: { url: `data:image/jpeg;base64,AAA${at}` } }) as const;
  const picture: RequestMessage = {
    role: 'user',
    content: [{ type: 'text', text: '写了什么？' }, ...[0, 1, 2, 3, 4, 5, 6].map(part)],
  };
  const partsOf = ({ json }: { json: any }) => json.messages[0].content.filter(({ type }: any) => type === 'image_url');
  // Refuses until few enough parts are left. Where one is the limit, the seven parts are first cut
  // to five, refused again, and then cut to one.
  provider.answer((request, response) =>
    (partsOf(request).length > most ? refusal(words) : speaks({ text: '好。' }))(request, response),
  );
  expect(await askPlainly(words, [picture])).toBe('好。');
  const sent = provider.requests.at(-1)!;
  expect(partsOf(sent)).toEqual([0, 1, 2, 3, 4].slice(0, most).map(part));
  const texts = sent.json.messages[0].content.flatMap(({ text }: any) => text ?? []);
  // The note must occur once, even when the parts were cut twice.
  expect(texts).toEqual(['写了什么？', expect.stringContaining('后面还有几段')]);
});

test.each(['System role not supported', 'Only user and assistant roles are supported!'])(
  'what a service demands is done in the same order, whichever it names first: %s',
  async (words) => {
    // Met in the order of these refusals, the roles would be looked at while the instructions are
    // still a system message, and turning that into a user message afterwards would leave two in a
    // row.
    provider.answer(refusal('Conversation roles must alternate'), refusal(words), speaks());
    await askPlainly(words, [{ role: 'system', content: '你是猫。' }, user]);
    expect(provider.requests.at(-1)!.json.messages).toEqual([{ role: 'user', content: '你是猫。\n\n看看桌面' }]);
  },
);

// With the status 400, the same words would be a demand. Here the error is passed on after a
// single request.
test.each([401, 429, 503])('a failure with the status %i isn’t taken for a demand', async (status) => {
  provider.answer(refusal('reasoning_content is missing', status));
  await expect(askPlainly(`failing with ${status}`)).rejects.toThrow('reasoning_content is missing');
  expect(provider.requests).toHaveLength(1);
});

test('a refusal that only quotes the conversation changes no later request', async () => {
  // The quoted words match the complaint about thoughts, which would have the calls retold. That
  // both calls are still there in the later request shows that the failed attempt left nothing
  // behind.
  provider.answer(refusal('Blocked: "it must be passed back"'));
  await expect(askPlainly('quoting')).rejects.toThrow('Blocked');
  provider.answer(speaks({ text: '好。' }));
  await askPlainly('quoting');
  expect(pairs(provider.requests.at(-1)!.json.messages).calls).toHaveLength(2);
});

test('what a service quotes of her thoughts stays out of the log', async () => {
  // Forgets the calls of earlier tests but keeps the console silent.
  vi.mocked(console.warn).mockClear();
  await ask('mistral', [...turn(own()), user], false);
  // Wants a warning that names the field and has no thoughts after it. The earlier tests ask this
  // service without thoughts, so the refusal of the field still comes up here.
  expect(JSON.stringify(vi.mocked(console.warn).mock.calls)).toMatch(/reasoning_content(?!.*先看看)/);
});

test('a long hostile refusal doesn’t hold up the page', async () => {
  // These 1.3 million characters begin to match the complaint about ids again and again without
  // completing it, which is slow if a pattern allows long gaps.
  provider.answer(refusal('tool_callsid!'.repeat(100_000)));
  const start = process.cpuUsage();
  await expect(askPlainly('long')).rejects.toThrow('tool_callsid!');
  // Measures processor time, which doesn't grow while the test waits. cpuUsage counts
  // microseconds, so the limit is two seconds.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(2000);
});

test('results are told with their own calls, even if each reply counts its calls anew', async () => {
  provider.answer(refusal('reasoning_content is missing'), speaks({ text: '好。' }));
  // Both steps use the id "call_0", so a result belongs to the latest call with that id before it.
  const step = (path: string): RequestMessage[] => [
    {
      role: 'assistant',
      content: ' ',
      tool_calls: [{ id: 'call_0', type: 'function', function: { name: 'read', arguments: `{"path":"${path}"}` } }],
    },
    result('call_0', `这是 ${path}`),
  ];
  await askPlainly('counting', [user, ...step('a'), ...step('b'), user]);
  const told = provider.requests.at(-1)!.json.messages.map(({ content }: any) => content.split('\n').slice(1));
  // The user's question comes first and the replies hold nothing but a space, which is dropped, so
  // the two retold results are in places 1 and 2.
  expect(told.slice(1, 3)).toEqual([
    ['read {"path":"a"}', '这是 a'],
    ['read {"path":"b"}', '这是 b'],
  ]);
});
