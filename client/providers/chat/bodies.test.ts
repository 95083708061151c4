/*
 * Checks what writeRequest makes of a conversation in three wire formats: the body, the endpoint
 * and the fields about thinking. Nothing goes over a network, since writeRequest returns the body
 * and the tests look at it directly. The messages and options at the top are shared by rows of the
 * first table, so a change to one of them changes several expected bodies. Targets start from
 * freshSettings() and override the address or model where the case depends on it.
 */
import { expect, test } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import type { ChatCallOptions, RequestMessage } from '../types.ts';
import { anthropic } from './anthropic.ts';
import { wireFormatOf } from './formats.ts';
import { openAICompatible } from './openai-compatible.ts';
import { openAIResponses } from './openai-responses.ts';
import { writeRequest } from './request.ts';

/**
 * Anthropic's format takes this apart into media_type "image/png" and the data behind the comma.
 * The other two pass the URL on whole.
 */
const PNG = 'data:image/png;base64,iVBORw0KGgo=';
/**
 * A remote picture reaches Responses as it is, but becomes the text "[图片]" for Anthropic. The
 * file: address in the history becomes that text in both.
 */
const PICTURE = 'https://pictures.test/a.png';

/**
 * Has no system message, so the expected bodies built from it lack "system" and "instructions"
 * altogether.
 */
const hello: RequestMessage[] = [{ role: 'user', content: '你好' }];

/** Tool calls with their results, system messages, pictures, consecutive user messages and an empty message. */
const history: RequestMessage[] = [
  { role: 'system', content: '你是欧丝翠' },
  {
    role: 'assistant',
    content: '<think>先看看</think>',
    tool_calls: [
      { id: 'a', type: 'function', function: { name: 'look', arguments: '{ "at": 1 }' } },
      { id: 'b', type: 'function', function: { name: 'listen', arguments: '{"cut' } },
      { id: 'c', type: 'function', function: { name: 'wait', arguments: '' } },
    ],
  },
  { role: 'tool', content: '雪', tool_call_id: 'a' },
  { role: 'tool', content: '', toolCallId: 'b' },
  { role: 'system', content: '回答要短' },
  {
    role: 'user',
    content: [
      { type: 'text', text: '看' },
      { type: 'image_url', image_url: { url: PNG } },
      { type: 'image_url', image_url: { url: PICTURE } },
      { type: 'image_url', image_url: { url: 'file:///a.png' } },
    ],
  },
  { role: 'assistant', content: '' },
];

/**
 * The temperature of 0 shows that a falsy value is still sent. The second tool has neither
 * description nor parameters: chat completions passes it on like that, while the other two formats
 * fill in an empty text and an empty schema.
 */
const options: ChatCallOptions = {
  temperature: 0,
  topP: 0.5,
  maxTokens: 5000,
  tools: [
    {
      type: 'function',
      function: { name: 'look', description: '看', parameters: { type: 'object', properties: { at: {} } } },
    },
    { type: 'function', function: { name: 'wait' } },
  ],
};
/**
 * The empty list of tools must leave no "tools" key in the body.
 */
const thinking: ChatCallOptions = { ...options, tools: [], thinking: true, thinkingEffort: 'low' };

/**
 * Keys stand in the order in which they are sent, because the first table compares serialized
 * text.
 */
const textBlock = (text: string) => ({ type: 'text', text });
const inputText = (text: string) => ({ type: 'input_text', text });
const NO_PARAMETERS = { type: 'object', properties: {} };

// The history holds the awkward cases. The cut-off arguments '{"cut' become {} for Anthropic,
// which wants a value, but stay as they are in Responses; empty arguments become '{}' there.
// Anthropic's messages get a user message "…" in front, since the history would otherwise begin
// with the assistant, and the empty reply at the end is dropped, where Responses sends a space.
// With thinking on, Anthropic's body also loses temperature and top_p.
test.each<[string, typeof anthropic, RequestMessage[], ChatCallOptions, Partial<Settings>, object]>([
  [
    'chat completions',
    openAICompatible,
    history,
    options,
    {},
    {
      model: 'm',
      messages: history,
      temperature: 0,
      top_p: 0.5,
      max_tokens: 5000,
      tools: options.tools,
      thinking: { type: 'disabled' },
    },
  ],
  [
    'chat completions, thinking',
    openAICompatible,
    hello,
    thinking,
    {},
    {
      model: 'm',
      messages: hello,
      temperature: 0,
      top_p: 0.5,
      max_tokens: 5000,
      thinking: { type: 'enabled' },
      reasoning_effort: 'low',
    },
  ],
  [
    'chat completions, an outdated name',
    openAICompatible,
    hello,
    {},
    { baseUrl: ADDRESSES.deepseek, model: ' DeepSeek-Reasoner ' },
    {
      model: 'deepseek-flash',
      messages: hello,
      thinking: { type: 'disabled' },
    },
  ],
  [
    'chat completions, no name',
    openAICompatible,
    hello,
    {},
    { model: ' ' },
    {
      model: 'deepseek-chat',
      messages: hello,
      thinking: { type: 'disabled' },
    },
  ],

  [
    'Anthropic',
    anthropic,
    history,
    options,
    {},
    {
      model: 'm',
      system: '你是欧丝翠\n\n回答要短',
      messages: [
        { role: 'user', content: [textBlock('…')] },
        {
          role: 'assistant',
          content: [
            { type: 'tool_use', id: 'a', name: 'look', input: { at: 1 } },
            { type: 'tool_use', id: 'b', name: 'listen', input: {} },
            { type: 'tool_use', id: 'c', name: 'wait', input: {} },
          ],
        },
        {
          role: 'user',
          content: [
            { type: 'tool_result', tool_use_id: 'a', content: '雪' },
            { type: 'tool_result', tool_use_id: 'b', content: '' },
            textBlock('看'),
            { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'iVBORw0KGgo=' } },
            textBlock('[图片]'),
            textBlock('[图片]'),
          ],
        },
      ],
      max_tokens: 5000,
      tools: [
        { name: 'look', description: '看', input_schema: { type: 'object', properties: { at: {} } } },
        { name: 'wait', description: '', input_schema: NO_PARAMETERS },
      ],
      temperature: 0,
      top_p: 0.5,
      reasoning: { effort: 'none' },
    },
  ],
  [
    'Anthropic, thinking',
    anthropic,
    hello,
    thinking,
    { model: '' },
    {
      model: 'claude-sonnet-4-20250514',
      messages: [{ role: 'user', content: [textBlock('你好')] }],
      max_tokens: 5000,
      reasoning: { effort: 'low' },
      output_config: { effort: 'low' },
    },
  ],

  [
    'Responses',
    openAIResponses,
    history,
    options,
    {},
    {
      model: 'm',
      instructions: '你是欧丝翠\n\n回答要短',
      input: [
        { type: 'function_call', call_id: 'a', name: 'look', arguments: '{ "at": 1 }' },
        { type: 'function_call', call_id: 'b', name: 'listen', arguments: '{"cut' },
        { type: 'function_call', call_id: 'c', name: 'wait', arguments: '{}' },
        { role: 'assistant', content: [{ type: 'output_text', text: '<think>先看看</think>' }] },
        { type: 'function_call_output', call_id: 'a', output: '雪' },
        { type: 'function_call_output', call_id: 'b', output: '' },
        {
          role: 'user',
          content: [
            inputText('看'),
            { type: 'input_image', image_url: PNG },
            { type: 'input_image', image_url: PICTURE },
            inputText('[图片]'),
          ],
        },
        { role: 'assistant', content: [{ type: 'output_text', text: ' ' }] },
      ],
      tools: [
        {
          type: 'function',
          name: 'look',
          description: '看',
          parameters: { type: 'object', properties: { at: {} } },
          strict: false,
        },
        { type: 'function', name: 'wait', description: '', parameters: NO_PARAMETERS, strict: false },
      ],
      temperature: 0,
      top_p: 0.5,
      max_output_tokens: 5000,
      reasoning: { effort: 'none' },
    },
  ],
  [
    'Responses, thinking',
    openAIResponses,
    hello,
    thinking,
    { model: '' },
    {
      model: 'gpt-4.1-mini',
      input: [{ role: 'user', content: [inputText('你好')] }],
      temperature: 0,
      top_p: 0.5,
      max_output_tokens: 5000,
      reasoning: { effort: 'low' },
    },
  ],
])('the request body, in this order: %s', (_, wire, messages, asked, settings, body) => {
  // The row's settings come last, so they win over the gateway and the model "m". A blank model
  // thus reaches writeRequest and yields the format's default name, and " DeepSeek-Reasoner " at
  // DeepSeek's address becomes "deepseek-flash".
  const target = { ...freshSettings(), baseUrl: 'https://gateway.test/v1', model: 'm', ...settings };
  // Comparing text makes the order of keys count, which toEqual would ignore. Keys whose value is
  // undefined drop out, as they do when a body is sent. The indent gives a failure a readable diff
  // by lines.
  expect(JSON.stringify(writeRequest(wire, messages, asked, target).body, null, 1)).toBe(JSON.stringify(body, null, 1));
});

// The address decides here: behind the gateway of the first table, the same format writes
// "reasoning" with an effort instead.
test.each([
  [true, { thinking: { type: 'adaptive', display: 'summarized' }, output_config: { effort: 'low' } }],
  [false, { thinking: { type: 'disabled' } }],
])('Anthropic’s own service has its own switch for thinking: %s', (on, fields) => {
  const target = { ...freshSettings(), baseUrl: ADDRESSES.anthropic, model: 'm' };
  const { body } = writeRequest(anthropic, hello, { thinking: on, thinkingEffort: 'low' }, target);
  expect(body).toMatchObject(fields);
  // Needs its own check, because toMatchObject lets additional fields pass.
  expect(body).not.toHaveProperty('reasoning');
});

// The tools differ in the name of their parameter: the one called "城市" is left out for Anthropic,
// and Responses gets both.
test('a tool that Anthropic would refuse does not cost the others', () => {
  // The const assertion keeps "function" a literal type, as the tool type requires.
  const tool = (name: string, parameter: string) =>
    ({
      type: 'function',
      function: { name, parameters: { type: 'object', properties: { [parameter]: {} } } },
    }) as const;
  const tools = [tool('weather', '城市'), tool('look', 'at')];
  const sent = (wire: typeof anthropic) => writeRequest(wire, [], { tools }, freshSettings()).body.tools;
  // Arrays must agree in length even with toMatchObject, so a second tool would fail here.
  expect(sent(anthropic)).toMatchObject([{ name: 'look' }]);
  expect(sent(openAIResponses)).toMatchObject([{ name: 'weather' }, { name: 'look' }]);
});

// Anthropic's format adds "/v1" to an address without a version, and keeps one that is there, in
// capitals too: "/V4" stays "/V4".
test.each([
  [openAICompatible, 'https://a.test/v4', 'https://a.test/v4/chat/completions'],
  [openAIResponses, 'https://a.test/v1', 'https://a.test/v1/responses'],
  [anthropic, 'https://a.test', 'https://a.test/v1/messages'],
  [anthropic, 'https://a.test/V4', 'https://a.test/V4/messages'],
])('the endpoint of $0.id below $1', (wire, baseUrl, endpoint) => {
  // The two are put together without a separator, so the slash has to come from one of them.
  expect(wire.root(baseUrl) + wire.chatPath).toBe(endpoint);
});

// An effort is fitted to format and model: "max" stays for "m" but becomes "high" for "gpt-5", and
// " High " is trimmed and put in lower case. Chat completions leaves out "medium", whereas
// Responses writes it when no effort is given. "off" as an effort doesn't turn thinking off; the
// switch does, and undefined counts as off.
test.each([
  ['openai-compatible', 'm', true, 'max', { thinking: { type: 'enabled' }, reasoning_effort: 'max' }],
  [
    'openai-compatible',
    'qwen3-max',
    true,
    'high',
    { thinking: { type: 'enabled' }, enable_thinking: true, reasoning_effort: 'high' },
  ],
  ['openai-compatible', 'qwen3-max', false, 'high', { thinking: { type: 'disabled' }, enable_thinking: false }],
  ['openai-compatible', 'gpt-5', true, 'max', { thinking: { type: 'enabled' }, reasoning_effort: 'high' }],
  ['openai-compatible', 'm', true, 'medium', { thinking: { type: 'enabled' } }],
  ['openai-compatible', 'm', false, 'max', { thinking: { type: 'disabled' } }],
  ['anthropic', 'm', true, ' High ', { reasoning: { effort: 'high' }, output_config: { effort: 'high' } }],
  ['anthropic', 'm', true, 'off', { reasoning: { effort: 'high' } }],
  ['anthropic', 'm', false, 'max', { reasoning: { effort: 'none' } }],
  ['openai-responses', 'gpt-5', true, 'max', { reasoning: { effort: 'high' } }],
  ['openai-responses', 'm', true, undefined, { reasoning: { effort: 'medium' } }],
  ['openai-responses', 'm', undefined, 'max', { reasoning: { effort: 'none' } }],
])('thinking as %s for %s: %s, %j', (format, model, thinking, thinkingEffort, fields) => {
  const target = { ...freshSettings(), baseUrl: 'https://a.test', model };
  const { body } = writeRequest(wireFormatOf(format), [], { thinking, thinkingEffort }, target);
  // Narrows the body to the fields about thinking, so that model and messages don't matter. A
  // field of these five that the row doesn't list still fails the comparison, unless its value is
  // undefined.
  const sent = ['thinking', 'enable_thinking', 'reasoning_effort', 'reasoning', 'output_config'].filter(
    (name) => name in body,
  );
  expect(Object.fromEntries(sent.map((name) => [name, body[name]]))).toEqual(fields);
});
