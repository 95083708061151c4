/*
 * Checks how tool calls, thoughts and end marks that models write into plain text are told apart
 * from words meant for the reader. Most tests set an answer on the shared fake provider, then use
 * read, which sends one request and sums up the reply as the words said and the calls found. The
 * same reply often runs whole and streamed, and both ways must give the same result. Later tests
 * cover calls that arrive in their proper field but with damaged arguments, odd numbering or
 * repeats. The last one skips the provider and cuts replies at each position, since half a command
 * must not run.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { json, startFakeProvider, stream, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { callChatAPI } from '../call-chat.ts';
import { freshReplyInfo, type ChatCallOptions, type FunctionTool } from '../types.ts';
import { normalizeChatReply, visibleSoFar } from './reply.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
vi.spyOn(console, 'info').mockImplementation(() => {});

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

const tool = (name: string, properties: object): FunctionTool => ({
  type: 'function',
  function: { name, parameters: { type: 'object', properties } },
});
const text = { type: 'string' };
/**
 * The parameters of set_alarm cover the types that arguments get converted to: integer, number,
 * boolean, string, list, and an object that may also be null. A call to get_time is complete
 * without arguments, while run_command shows whether a damaged call is held back.
 */
const tools = [
  tool('save_file', { path: text, content: text }),
  tool('run_command', { command: text }),
  tool('get_time', {}),
  tool('set_alarm', {
    minutes: { type: 'integer' },
    volume: { type: 'number' },
    loud: { type: 'boolean' },
    label: text,
    days: { type: 'array', items: text },
    place: { type: ['object', 'null'], properties: { floor: { type: 'integer' } } },
  }),
];

/** Each reply comes from a model of its own, since the page remembers how a model writes its thoughts. */
let models = 0;

/** What the persona says, the calls that can run, and the names of those that can't. */
async function read(options: ChatCallOptions = {}) {
  const replyInfo = freshReplyInfo();
  const target = { apiFormat: 'openai-compatible', baseUrl: provider.url, model: `m${++models}`, apiKey: 'k' };
  // The options come last, so a test can replace these defaults. An explicit undefined for tools
  // counts as well and leaves the request without any tools.
  const said = await callChatAPI([{ role: 'user', content: '嗯' }], { tools, replyInfo, ...options }, target);
  const ids = replyInfo.toolCalls.map(({ id }) => id);
  // An id has to exist and be unique even where the reply brought none, as with calls written in
  // the text. An empty id fails the first half, a repeated one makes the set smaller than the
  // list.
  expect(ids.every(Boolean) && new Set(ids).size === ids.length, 'each call has an id of its own').toBe(true);
  // A call with badArgs shrinks to its bare name, and a usable one becomes an object of name and
  // arguments. In the expected lists, 'run_command' therefore means a call that was noticed but
  // can't run, and { run_command: {…} } one that can.
  const calls = replyInfo.toolCalls.map(({ name, args, badArgs }) => (badArgs ? name : { [name]: args }));
  return { said, calls };
}

/**
 * The doubled backslash leaves the JSON escape \n in this text, and parsing turns it into the real
 * line break that saved expects.
 */
const POEM = '{"path": "诗.txt", "content": "春眠|\\n不觉晓"}';
const saved = [{ save_file: { path: '诗.txt', content: '春眠|\n不觉晓' } }];
/**
 * Builds the same two arguments for the formats that wrap each value in tags. The values stand
 * there raw, with a real line break instead of an escape, so each format only has to supply its
 * opening and closing tags.
 */
const POEM_ELEMENTS = (parameter: (name: string) => string, end: string) =>
  `${parameter('path')}诗.txt${end}\n${parameter('content')}春眠|\n不觉晓${end}`;
const ORDER = '{"command":"rm -rf /home/me/tmp"}';

// A written call counts once its own structure is closed, even if the tag around it isn't: 'Qwen,
// without an end' has its outer brace and runs, 'cut off behind it' lacks that brace and yields
// only the name. Two equal calls in a row make one. A call within closed thoughts is a draft if an
// answer follows, but it counts if the thoughts never end. Calls in code, in quotation marks or in
// the middle of a sentence remain text, and so do tags that are merely named.
test.each<[string, written: string, said: string, calls?: unknown[]]>([
  ['Qwen', `我来存。\n<tool_call>\n{"name": "save_file", "arguments": ${POEM}}\n</tool_call>`, '我来存。', saved],
  ['Qwen, without an end', `我来存。<tool_call>{"name": "save_file", "arguments": ${POEM}}`, '我来存。', saved],
  [
    'Qwen, twice, and with words behind',
    `<tool_call>{"name": "save_file", "arguments": ${POEM}}</tool_call>\n`.repeat(2) + '存好了告诉你。',
    '存好了告诉你。',
    saved,
  ],
  [
    'Qwen, with a result that it only imagines',
    `<tool_call>{"name": "save_file", "arguments": ${POEM}}</tool_call>\n<tool_response>\n{"ok": true}\n</tool_response>\n好了。`,
    '好了。',
    saved,
  ],
  [
    'in Python’s quotation marks',
    `<tool_call>{'name': 'save_file', 'arguments': {'path': '诗.txt', 'content': '春眠|\\n不觉晓'}}</tool_call>`,
    '',
    saved,
  ],
  [
    'Qwen Coder',
    `好。<tool_call>\n<function=save_file>\n${POEM_ELEMENTS((name) => `<parameter=${name}>\n`, '\n</parameter>')}\n</function>\n</tool_call>`,
    '好。',
    saved,
  ],
  [
    'GLM',
    `好。<tool_call>save_file\n${POEM_ELEMENTS((name) => `<arg_key>${name}</arg_key>\n<arg_value>`, '</arg_value>')}\n</tool_call>`,
    '好。',
    saved,
  ],
  ['GLM, without arguments', '看看时间。<tool_call>get_time</tool_call>', '看看时间。', [{ get_time: {} }]],
  [
    'DeepSeek',
    `好的。\n\n<｜DSML｜function_calls>\n<｜DSML｜invoke name="save_file">\n${POEM_ELEMENTS(
      (name) => `<｜DSML｜parameter name="${name}" string="true">`,
      '</｜DSML｜parameter>',
    )}\n</｜DSML｜invoke>\n</｜DSML｜function_calls>`,
    '好的。',
    saved,
  ],
  [
    'DeepSeek, older',
    `好。<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>save_file\n\`\`\`json\n${POEM}\n\`\`\`<｜tool▁call▁end｜><｜tool▁calls▁end｜><｜end▁of▁sentence｜>`,
    '好。',
    saved,
  ],
  [
    'MiniMax',
    `<minimax:tool_call>\n<invoke name="save_file">\n${POEM_ELEMENTS((name) => `<parameter name="${name}">`, '</parameter>')}\n</invoke>\n<invoke name="get_time">\n</invoke>\n</minimax:tool_call>`,
    '',
    [...saved, { get_time: {} }],
  ],
  [
    'Kimi',
    `好。<|tool_calls_section_begin|><|tool_call_begin|>functions.save_file:0<|tool_call_argument_begin|>${POEM}<|tool_call_end|><|tool_call_begin|>functions.get_time:1<|tool_call_argument_begin|>{}<|tool_call_end|><|tool_calls_section_end|>`,
    '好。',
    [...saved, { get_time: {} }],
  ],
  ['Mistral', `[TOOL_CALLS][{"name": "save_file", "arguments": ${POEM}}]`, '', saved],
  [
    'Mistral, newer',
    `好。[TOOL_CALLS]save_file[ARGS]${POEM}[TOOL_CALLS]get_time[ARGS]{}`,
    '好。',
    [...saved, { get_time: {} }],
  ],
  ['Llama', `<function=save_file>${POEM}</function>`, '', saved],
  ['a list', `[{"type": "function", "function": {"name": "save_file", "arguments": ${POEM}}}]`, '', saved],
  ['Llama, newer', `好。\n{"name": "save_file", "parameters": ${POEM}}`, '好。', saved],
  [
    'gpt-oss',
    `<|channel|>analysis<|message|>存下来。<|end|><|start|>assistant<|channel|>commentary<|message|>我来存。<|end|><|start|>assistant<|channel|>commentary to=functions.save_file <|constrain|>json<|message|>${POEM}<|call|>`,
    '我来存。',
    saved,
  ],
  [
    'Gemma',
    `<|channel>thought\n存下来。<channel|>好。<|tool_call>call:save_file{path:<|"|>诗.txt<|"|>,content:<|"|>春眠|\n不觉晓<|"|>}<tool_call|>`,
    '好。',
    saved,
  ],
  [
    'within thoughts that never end',
    `<think>存下来吧。\n<tool_call>{"name": "save_file", "arguments": ${POEM}}</tool_call>`,
    '',
    saved,
  ],
  [
    'a draft within thoughts',
    `<think>写成 <tool_call>{"name": "run_command", "arguments": ${ORDER}}</tool_call>？不必。</think>不用了。`,
    '不用了。',
  ],

  [
    'cut off within a command',
    '好。<tool_call>{"name":"run_command","arguments":{"command":"rm -rf /home/me/tmp',
    '好。',
    ['run_command'],
  ],
  ['cut off behind it', `好。<tool_call>{"name":"run_command","arguments":${ORDER}`, '好。', ['run_command']],
  ['cut off within an element', '<function=run_command><parameter=command>rm -rf /home/me/tmp', '', ['run_command']],
  [
    'cut off between elements',
    '<invoke name="run_command"><parameter name="command">rm -rf /home/me/tmp</parameter>',
    '',
    ['run_command'],
  ],
  [
    'a file about calls',
    `<tool_call>{"name":"save_file","arguments":{"path":"a","content":"<function=run_command>${ORDER.replaceAll('"', "'")}</function>"}}</tool_call>`,
    '',
    [{ save_file: { path: 'a', content: `<function=run_command>${ORDER.replaceAll('"', "'")}</function>` } }],
  ],
  [
    'a file about calls, in elements',
    '<invoke name="save_file"><parameter name="content">So: <invoke name="run_command"><parameter name="command">rm a</parameter></invoke></parameter></invoke>',
    '',
    ['save_file', 'run_command'],
  ],
  [
    'a file about calls, in a tag',
    `[操作:保存文件 a|- [x] 写\n<tool_call>{"name":"run_command","arguments":${ORDER}}</tool_call>]`,
    '=',
  ],
  [
    'a tool that doesn’t exist',
    '查一下。<tool_call>{"name":"google","arguments":{"q":"茶"}}</tool_call>',
    '查一下。',
    [{ google: { q: '茶' } }],
  ],

  ['a call in code', `写成 \`<tool_call>{"name":"run_command","arguments":${ORDER}}</tool_call>\` 就行。`, '='],
  ['a call in a block of code', `看：\n\`\`\`xml\n<invoke name="get_time"></invoke>\n\`\`\`\n就这样。`, '='],
  ['a quoted call', `它会写“<tool_call>{"name":"run_command","arguments":${ORDER}}</tool_call>”这样的话。`, '='],
  ['a call that is only explained', '模型会写 <tool_call>{"name":"f","arguments":{}}</tool_call> 这样的标记。', '='],
  ['a tag that is only named', '模型调用工具时会写 <tool_call>，后面是 JSON。\n它也可能忘了写结尾。', '='],
  ['the same at the beginning', '<tool_call> 是一个标签：{"name": "f"} 写在它后面。', '='],
  ['the same at the end', '这个标签叫 <tool_call>', '='],
  ['both tags, with nothing between them', '它用 <tool_call>…</tool_call> 包住要调用的工具。', '='],
  ['JSON that is no call', '{"name": "小林", "arguments": "没有"}', '='],

  ['thoughts in another tag', '<thought>\n她在问好。\n</thought>\n你好！', '你好！'],
  [
    'thoughts of gpt-oss',
    '<|channel|>analysis<|message|>她在问好。<|end|><|start|>assistant<|channel|>final<|message|>你好！<|return|>',
    '你好！',
  ],
  ['thoughts of Gemma', '<|channel>thought\n她在问好。\n<channel|>你好！<turn|>', '你好！'],
  ['thoughts whose opening tag stands in the prompt', '她在问好。\n</think>\n\n你好！', '你好！'],
  ['a closing tag in a sentence', '思考用 </think> 结束。', '='],
  ['the same without blanks', '模型用</think>结束思考，然后开始回答。', '='],
  ['both tags in a sentence', '思考放在 <think> 和 </think> 之间。', '='],

  ['a link that is called like them', '读这两篇：\n[Reasoning](https://a.test/r)\n[Thinking](think.md)', '='],

  ['an end mark', '你好！<|im_end|>', '你好！'],
  ['an end mark, and what the user might say next', '你好！<|im_end|>\n<|im_start|>user\n在吗<|im_end|>', '你好！'],
  ['the same of Gemma', '你好！<end_of_turn>\n<start_of_turn>user\n在吗', '你好！'],
  ['an end mark in a sentence', '模板用 <|im_end|> 结束一句话。', '='],
])('a reply as models write it, plain and in pieces of any size: %s', async (_, written, said, calls = []) => {
  // An equals sign in the table means that the reply must come back exactly as written. Rows
  // without a fourth entry expect no calls.
  const expected = { said: said === '=' ? written : said, calls };
  provider.answer(speaks({ text: written }));
  expect(await read({ stream: false })).toEqual(expected);
  // The number of chunks runs from 1 up to the length of the text, so the cuts fall at many
  // different places within the tags. Neither the final words nor the calls may depend on where
  // they fall.
  for (const chunks of [1, 2, 7, Math.ceil(written.length / 3), written.length]) {
    provider.answer(speaks({ text: written, chunks }));
    let soFar = '';
    const shown = new Set<string>();
    // visibleSoFar needs all the text since the beginning, not just the new piece, because a tag
    // may be spread over several pieces. The set keeps each state that a reader would have seen.
    const onDelta: ChatCallOptions['onDelta'] = ({ text: piece }) => shown.add(visibleSoFar((soFar += piece)));
    expect(await read({ onDelta })).toEqual(expected);
    // Only words of the reply show while it arrives, and thoughts until it is clear that they are some.
    const isStrange = (words: string) =>
      ![expected.said, '她在问好。'].some((expectable) => expectable.startsWith(words));
    // Comparing the filtered list with an empty one makes a failure print the offending words.
    // Rows with an equals sign are exempt here, as the filter then keeps nothing. An empty text is
    // never strange, since every string starts with it.
    expect([...shown].filter((words) => said !== '=' && isStrange(words))).toEqual([]);
  }
});

// Holding back everything behind a possible tag would hide the rest of such a sentence until the
// reply ends. Here the words after the tag or link already settle that it is plain text.
test.each(['模型会写 <tool_call>，后面是 JSON。', '[Reasoning](https://a.test/r) 讲的是推理。'])(
  'what follows a tag that is only named shows while it arrives: %s',
  (written) => {
    expect(visibleSoFar(written)).toBe(written);
  },
);

/**
 * These are the values after conversion, in the types that set_alarm declares. The label is the
 * string '7' on purpose: it looks like a number but must not become one.
 */
const ALARM = { minutes: 5, volume: 0.5, loud: true, label: '7', days: ['周一'], place: { floor: 3 } };
/**
 * Without an id the field is undefined, and JSON.stringify leaves it out, so the streamed call
 * arrives with no id at all. The arguments may be a string or, as in the first row below, an
 * object.
 */
const call = (args: unknown, name = 'set_alarm', id?: string) => ({
  id,
  type: 'function',
  function: { name, arguments: args },
});

/** A reply whose calls stand in the message, or come with these pieces of a stream. */
const plain = (...tool_calls: object[]) =>
  json({ choices: [{ message: { content: null, tool_calls }, finish_reason: 'tool_calls' }] });
const streamed = (...pieces: object[]) =>
  stream([
    ...pieces.map((piece) => `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [piece] } }] })}\n\n`),
    'data: {"choices":[{"delta":{},"finish_reason":"tool_calls"}]}\n\ndata: [DONE]\n\n',
  ]);

// Values are converted only where the meaning is plain. Under 'in other types', "5" becomes 5,
// "True" becomes true, the number 7 becomes '7', and the encoded list and object are parsed, down
// to the floor "3" that becomes 3. A lone "周一" becomes a list of one, but "周一、周二" might be two
// days and stays a string, as does "五", which is no numeral that converts.
test.each<[string, args: unknown, alarm?: object]>([
  ['as a value', ALARM],
  ['encoded twice', JSON.stringify(JSON.stringify(ALARM))],
  ['written twice', JSON.stringify(ALARM).repeat(2)],
  ['behind an empty object', `{}${JSON.stringify(ALARM)}`],
  [
    'in other types',
    '{"minutes": "5", "volume": "0.5", "loud": "True", "label": 7, "days": "[\\"周一\\"]", "place": "{\\"floor\\": \\"3\\"}"}',
  ],
  ['with one value in place of a list', '{"days": "周一"}', { days: ['周一'] }],
  ['with what may be two values', '{"days": "周一、周二", "minutes": "五"}', { days: '周一、周二', minutes: '五' }],
  ['with a comma too many, and bare quotation marks', '{"label": "叫"小林"起床",}', { label: '叫"小林"起床' }],
  ['with bare backslashes', String.raw`{"label": "C:\Users\me"}`, { label: String.raw`C:\Users\me` }],
])('a call with its arguments %s', async (_, args, alarm = ALARM) => {
  for (const answer of [plain(call(args)), streamed({ index: 0, ...call(args) })]) {
    provider.answer(answer);
    expect((await read()).calls).toEqual([{ set_alarm: alarm }]);
  }
});

// Each of these leaves open what was meant. The first has no end, the second can be split at its
// quotation marks in more than one way, and the third holds two different objects. That differs
// from 'written twice' above, where both objects are equal and one can be dropped.
test.each<[string, args: string]>([
  ['that end too early', '{"command":"rm -rf /home/me/tmp'],
  ['whose quotation marks may mean two things', '{"command":"echo "a","b":"c""}'],
  ['of two calls', '{"command":"rm a"}{"command":"rm b"}'],
])('a call with arguments %s never runs', async (_, args) => {
  provider.answer(plain(call(args, 'run_command')));
  expect((await read()).calls).toEqual(['run_command']);
});

test('calls are told apart however a gateway numbers, names and repeats them', async () => {
  const piece = (args: string, name?: string, more = {}) => ({ ...more, function: { name, arguments: args } });
  const order = (command: string) => ({ run_command: { command } });
  // Neither half is valid JSON, but joined they give {"command":"a"}. Pieces like these must
  // become one call even if the second brings a new id.
  const [start, end] = ['{"command":', '"a"}'];
  const once = [order('a')];
  const twice = [order('a'), order('b')];
  // Numbers and ids alone don't decide where a call ends; the state of its arguments counts too.
  // With index 0 on both, a finished run_command followed by get_time gives two calls. With id x
  // on both, two equal calls give one, and an empty object followed by real arguments gives one
  // call with the latter.
  const cases: [object[], unknown[]][] = [
    // The name comes with each piece, perhaps with a new id.
    [[piece(start, 'run_command', { index: 0 }), piece(end, 'run_command', { index: 0 })], once],
    [[piece(start, 'run_command', { id: 'x' }), piece(end, 'run_command', { id: 'y' })], once],
    // Whole calls without numbers or ids, and with the same ones
    [[piece('{"command":"a"}', 'run_command'), piece('{"command":"b"}', 'run_command')], twice],
    [
      [piece('{"command":"a"}', 'run_command', { index: 0 }), piece('{}', 'get_time', { index: 0 })],
      [...once, { get_time: {} }],
    ],
    [
      [piece('{"command":"a"}', 'run_command', { id: 'x' }), piece('{"command":"a"}', 'run_command', { id: 'x' })],
      once,
    ],
    [[piece('{}', 'run_command', { id: 'x' }), piece('{"command":"a"}', undefined, { id: 'x' })], once],
    [[piece('{"command":"a"}', 'functions.run_command<|channel|>commentary')], once],
  ];
  for (const [pieces, calls] of cases) {
    provider.answer(streamed(...pieces));
    expect((await read()).calls).toEqual(calls);
  }
});

// Both forms disappear from the text, whether or not their arguments can be read. The first
// contains a JSON object and can run; the second holds a bare command line, so only its name is
// reported.
test.each([
  [`好。<tool_call>call run_command ${ORDER}</tool_call>`, { run_command: JSON.parse(ORDER) }],
  ['好。<function=run_command>ls -la /home</function>', 'run_command'],
])('a call in an odd form is no text: %s', async (text, call) => {
  provider.answer(speaks({ text }));
  expect(await read()).toEqual({ said: '好。', calls: [call] });
});

test('a call that also stands in the text, whole or in part, runs once', async () => {
  const written = [
    `好。<tool_call>{"name":"run_command","arguments":${ORDER}}</tool_call>`,
    '好。<tool_call>',
    '好<tool_call>',
    '好。\n</tool_call>',
  ];
  // The same order comes both as a proper call and, whole or as a leftover tag, in the text. The
  // pattern below makes the full stop optional because one of the texts has none.
  for (const text of written) {
    provider.answer(speaks({ text, toolCalls: [{ name: 'run_command', arguments: ORDER }] }));
    expect(await read()).toEqual({
      said: expect.stringMatching(/^好。?$/),
      calls: [{ run_command: JSON.parse(ORDER) }],
    });
  }
});

test('a call that stands at the end of the thoughts, with nothing behind them, is meant', async () => {
  const reasoning = `先看时间。\n<tool_call>{"name":"get_time","arguments":{}}</tool_call>`;
  // Both answers carry the same reasoning and differ only in their text. With an empty text the
  // call is taken seriously; once an answer follows, it is treated like a draft and dropped.
  provider.answer(speaks({ text: '', reasoning }));
  expect(await read()).toEqual({ said: '', calls: [{ get_time: {} }] });
  provider.answer(speaks({ text: '三点了。', reasoning }));
  expect(await read()).toEqual({ said: '三点了。', calls: [] });
});

test('without tools, what looks like a call is text', async () => {
  const text = `<tool_call>{"name":"run_command","arguments":${ORDER}}</tool_call>`;
  provider.answer(speaks({ text }));
  expect(await read({ tools: undefined })).toEqual({ said: text, calls: [] });
});

test('a filter of Google’s has declined, though the reply has no message', async () => {
  const choice = { finish_reason: 'content_filter: PROHIBITED_CONTENT', index: 0 };
  for (const answer of [json({ choices: [choice] }), stream([`data: ${JSON.stringify({ choices: [choice] })}\n\n`])]) {
    // Emptying the log for each answer lets the count below refer to this request alone. Exactly
    // one entry shows that a refusal isn't tried again.
    provider.requests.length = 0;
    provider.answer(answer);
    await expect(read()).rejects.toMatchObject({ code: 'MODEL_DECLINED' });
    expect(provider.requests).toHaveLength(1);
  }
});

test('cut off anywhere, a command runs whole or not at all', () => {
  // The command is full of quotation marks, braces and brackets that could pass for the end of the
  // arguments. A reader that stops at the first closing brace would get a shorter command, which
  // might still run and do something else.
  const command = `rm -rf "/home/me/a b"; echo {x} 'y' }; ls [1]`;
  const args = JSON.stringify({ command });
  const replies = [
    `<tool_call>{"name":"run_command","arguments":${args}}</tool_call>`,
    `<function=run_command>${args}</function>`,
    `<|tool_call_begin|>functions.run_command:0<|tool_call_argument_begin|>${args}<|tool_call_end|>`,
    `[TOOL_CALLS][{"name":"run_command","arguments":${args}}]`,
    `<tool_call>{'name':'run_command','arguments':{'command':'rm -rf /home/me/{a}/b'}}</tool_call>`,
    `<invoke name="run_command"><parameter name="command">${command}</parameter></invoke>`,
    `<tool_call>run_command<arg_key>command</arg_key><arg_value>${command}</arg_value></tool_call>`,
    `<|tool_call>call:run_command{command:<|"|>${command}<|"|>}<tool_call|>`,
  ];
  for (const reply of replies) {
    const commands = Array.from(reply, (_, end) => {
      // normalizeChatReply writes the calls it finds into this object, so each cut needs a fresh
      // one, or calls from shorter cuts would mix with those of the current one.
      const info = freshReplyInfo();
      normalizeChatReply(`好${reply.slice(0, end + 1)}`, info, tools);
      return info.toolCalls.flatMap(({ badArgs, args }) => (badArgs ? [] : args.command));
    });
    // A set of exactly one says two things: at least one cut gave a command that can run, and no
    // cut gave a different, shortened one. The next line checks that the full reply gives a single
    // command that reaches its true end.
    expect([...new Set(commands.flat())]).toHaveLength(1);
    expect(commands.at(-1)).toEqual([expect.stringMatching(/^rm -rf .*(\[1\]|\/b)$/)]);
  }
});
