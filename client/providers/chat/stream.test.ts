/*
 * Feeds ChatStream.consumeStream with made-up responses in three stream formats, and checks what
 * its listener hears, what it returns or throws, and whether it lets go of the body. Payloads are
 * written as server-sent events by `events`, and `reply` turns them into a response with a spy on
 * its cancellation. The first test runs the STREAMS table through every possible cut; the later
 * ones take up single oddities, failures, finish reasons, lost connections and limits. Tests that
 * replace the timers must put the real ones back, because later tests in the file share them.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TextChunk } from '../../base/stream/consume.ts';
import { ChatStream } from './for-plugins.ts';

/** A response whose body arrives in these pieces. */
function reply(pieces: (string | Uint8Array<ArrayBuffer>)[], { staysOpen = false } = {}) {
  // Cancelling a stream that has closed and been drained doesn't reach its source. Tests that look
  // at this spy therefore use a body that hasn't ended by itself.
  const cancelled = vi.fn();
  const body = new ReadableStream<Uint8Array<ArrayBuffer>>({
    start(controller) {
      // Each piece is queued as a chunk of its own, so the reader meets exactly the given cuts.
      // Closing must come last: enqueue throws after close, while pieces already queued are still
      // delivered.
      for (const piece of pieces)
        controller.enqueue(typeof piece === 'string' ? new TextEncoder().encode(piece) : piece);
      if (!staysOpen) controller.close();
    },
    cancel: cancelled,
  });
  return { response: new Response(body), cancelled };
}

const events = (...payloads: object[]) => payloads.map((payload) => `data: ${JSON.stringify(payload)}\n\n`).join('');
/**
 * Without a second argument finish_reason is undefined, and JSON.stringify then leaves the member
 * out instead of writing null.
 */
const delta = (fields: object, finish_reason?: string) => ({ choices: [{ delta: fields, finish_reason }] });

/**
 * The first case splits its JSON between two data lines, gives call 1 a second id, of which "b"
 * stays, joins "get_" and "time", and has a fragment without an index that continues the same
 * call. Text after [DONE] still counts. In the second, an event without a type takes it from its
 * event line, and arguments that end as '{"cut' stay a string since they can't be parsed. In the
 * third, arguments that come both as a delta and in the finished item count once, a missing
 * call_id falls back to id, and empty arguments become "{}".
 */
const STREAMS = [
  {
    format: 'openai-compatible',
    // Odd line ends, heartbeats, split data and a missing last line feed, as real servers send them.
    text:
      ': ping\r\n\r\nevent: message\r\ndata: {"choices":\r\ndata: [{"delta":{"reasoning_content":"想🤔","content":"你好"}}]}\r\n\r\n' +
      events(
        delta({ reasoning_content: null, reasoning: '…', content: '' }),
        delta({ tool_calls: [{ index: 1, id: 'a', function: { name: 'get_' } }] }),
        delta({ tool_calls: [{ index: 1, id: 'b', function: { name: 'time', arguments: '{"zone":' } }] }),
        delta({ tool_calls: [{ function: { arguments: '"东京"}' } }] }, 'tool_calls'),
      ) +
      'retry: 10\n\ndata: [DONE]\n\ndata:{"choices":[{"delta":{"content":"！"}}]}\r',
    deltas: ['reasoning:想🤔', 'text:你好', 'reasoning:…', 'text:！'],
    payload: {
      choices: [
        {
          message: {
            role: 'assistant',
            content: '你好！',
            reasoning_content: '想🤔…',
            tool_calls: [{ id: 'b', type: 'function', function: { name: 'get_time', arguments: '{"zone":"东京"}' } }],
          },
          finish_reason: 'tool_calls',
        },
      ],
    },
  },
  {
    format: 'anthropic',
    text:
      'event: content_block_delta\ndata: {"index":0,"delta":{"type":"thinking_delta","thinking":"想"}}\n\n' +
      events(
        { type: 'content_block_start', index: 1, content_block: { type: 'text', text: '' } },
        { type: 'content_block_delta', index: 1, delta: { type: 'text_delta', text: '好的' } },
        {
          type: 'content_block_start',
          index: 2,
          content_block: { type: 'tool_use', id: 'c', name: 'search', input: {} },
        },
        { type: 'content_block_delta', index: 2, delta: { type: 'input_json_delta', partial_json: '{"q":' } },
        { type: 'content_block_delta', index: 2, delta: { type: 'input_json_delta', partial_json: '"雪"}' } },
        {
          type: 'content_block_start',
          index: 3,
          content_block: { type: 'tool_use', id: 'd', name: 'stop', input: {} },
        },
        { type: 'content_block_delta', index: 3, delta: { type: 'input_json_delta', partial_json: '{"cut' } },
        { type: 'message_delta', delta: { stop_reason: 'tool_use' } },
        { type: 'message_stop' },
      ),
    deltas: ['reasoning:想', 'text:好的'],
    payload: {
      content: [
        { type: 'thinking', thinking: '想' },
        { type: 'text', text: '好的' },
        { type: 'tool_use', id: 'c', name: 'search', input: { q: '雪' } },
        { type: 'tool_use', id: 'd', name: 'stop', input: '{"cut' },
      ],
      stop_reason: 'tool_use',
    },
  },
  {
    format: 'openai-responses',
    text: events(
      { type: 'response.reasoning_summary_text.delta', delta: '想' },
      { type: 'response.output_text.delta', delta: '查一下' },
      {
        type: 'response.output_item.added',
        output_index: 2,
        item: { type: 'function_call', call_id: 'e', name: 'search', arguments: '' },
      },
      { type: 'response.function_call_arguments.delta', output_index: 2, delta: '{"q":"雪"}' },
      {
        type: 'response.output_item.done',
        output_index: 2,
        item: { type: 'function_call', call_id: 'e', name: 'search', arguments: '{"q":"雪"}' },
      },
      {
        type: 'response.output_item.done',
        output_index: 3,
        item: { type: 'function_call', id: 'f', name: 'now', arguments: '' },
      },
      { type: 'response.completed', response: { status: 'completed', error: null } },
    ),
    deltas: ['reasoning:想', 'text:查一下'],
    payload: {
      output: [
        { type: 'reasoning', summary: [{ type: 'summary_text', text: '想' }] },
        { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: '查一下' }] },
        { type: 'function_call', call_id: 'e', name: 'search', arguments: '{"q":"雪"}' },
        { type: 'function_call', call_id: 'f', name: 'now', arguments: '{}' },
      ],
    },
  },
];

test.each(STREAMS)('a stream reads the same wherever it is cut: $format', async ({ format, text, deltas, payload }) => {
  const bytes = new TextEncoder().encode(text);
  // One pair per byte offset, so some cuts fall inside the bytes of a Chinese character or an
  // emoji, or between a carriage return and its line feed. At offset 0 the first piece is empty.
  // Array.from is needed here, as the map method of a typed array would turn each pair into a
  // number.
  const cuts = Array.from(bytes, (_, at) => [bytes.slice(0, at), bytes.slice(at)]);
  const singly = Array.from(bytes, (byte) => Uint8Array.of(byte));
  for (const pieces of [...cuts, singly]) {
    // A new list for each way of cutting, compared as a whole: a cut may neither break "你好" into
    // two chunks nor add an empty one.
    const heard: string[] = [];
    const result = await ChatStream.consumeStream(reply(pieces).response, format, (chunk) =>
      heard.push(`${chunk.kind}:${chunk.text}`),
    );
    expect({ heard, payload: result.payload }).toEqual({ heard: deltas, payload });
  }
});

test('words that arrive as parts are read, and thoughts among them are not taken for words', async () => {
  const part = (content: object) => delta({ content: [content] });
  // The thought is itself a list of text parts, so a reader that gathered text at any depth would
  // return "想你好". The last delta also switches from a list to a plain string within the same
  // reply.
  const thinking = { type: 'thinking', thinking: [{ type: 'text', text: '想' }] };
  const { response } = reply([events(part(thinking), part({ type: 'text', text: '你' }), delta({ content: '好' }))]);
  expect((await ChatStream.consumeStream(response, 'openai-compatible')).text).toBe('你好');
});

// By the rules of server-sent events, neighbouring data lines are one event joined by a line feed.
// Here that would give two JSON objects in a row, which don't parse together, whereas the first of
// the STREAMS has one object spread over two lines. The reader has to cope with both.
test.each([
  [
    'without blank lines between its events',
    events(delta({ content: '你' }), delta({ content: '好' })).replaceAll('\n\n', '\n'),
  ],
  [
    'whose only event is the whole message',
    events({ choices: [{ message: { content: '你好' }, finish_reason: 'stop' }] }),
  ],
])('a stream %s is read', async (_, text) => {
  expect((await ChatStream.consumeStream(reply([text]).response, 'openai-compatible')).text).toBe('你好');
});

test('what a gateway puts into the start of a block counts', async () => {
  // The start of a block is usually empty. Here "你" from the start must precede "好" from the
  // delta, and the filled input must become the arguments, since no input_json_delta follows for
  // that block.
  const start = (index: number, content_block: object) => ({ type: 'content_block_start', index, content_block });
  const text = events(
    start(0, { type: 'text', text: '你' }),
    { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: '好' } },
    start(1, { type: 'tool_use', id: 'a', name: 'look', input: { at: 'b' } }),
    { type: 'message_stop' },
  );
  expect(await ChatStream.consumeStream(reply([text]).response, 'anthropic')).toMatchObject({
    text: '你好',
    toolCalls: [{ function: { name: 'look', arguments: '{"at":"b"}' } }],
  });
});

test.each([undefined, 0])('calls that are all numbered %s are told apart by their ids', async (index) => {
  // Only the first fragment of a call has an id; the second belongs to the call begun last. So
  // '{"at":' and '"a"}' make up the first call, and the new id "b" opens another although the
  // index is the same or, when undefined, isn't written at all.
  const call = (id: string, name: string) => [
    delta({ tool_calls: [{ index, id, function: { name, arguments: '{"at":' } }] }),
    delta({ tool_calls: [{ index, function: { arguments: `"${id}"}` } }] }),
  ];
  const { response } = reply([events(...call('a', 'look'), ...call('b', 'listen'))]);
  const { toolCalls } = await ChatStream.consumeStream(response, 'openai-compatible');
  expect(toolCalls.map((made) => made.function)).toEqual([
    { name: 'look', arguments: '{"at":"a"}' },
    { name: 'listen', arguments: '{"at":"b"}' },
  ]);
});

test('a reply with 100,000 calls doesn’t block the page', async () => {
  const fragments = Array.from({ length: 100_000 }, (_, at) => ({ id: `c${at}`, function: { name: 'look' } }));
  const { response } = reply([events(delta({ tool_calls: fragments }))]);
  // Taken after the fragments are built and written out, so that their cost isn't counted.
  const start = process.cpuUsage();
  const { toolCalls } = await ChatStream.consumeStream(response, 'openai-compatible');
  expect([toolCalls.length, toolCalls.at(-1)!.id]).toEqual([100_000, 'c99999']);
  // cpuUsage counts microseconds, so the limit is three seconds of the process's own computing,
  // not of waiting. Searching all earlier calls for each new id would take about five billion
  // comparisons.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000);
});

test.each([
  [
    'an error member',
    'openai-compatible',
    'data: {"error":{"message":"Rate limit reached"}}',
    'RATE_LIMITED',
    'Rate limit reached',
  ],
  [
    'an error event without JSON',
    'openai-compatible',
    'event: error\ndata: upstream closed',
    'UPSTREAM_UNAVAILABLE',
    'upstream closed',
  ],
  [
    'overload',
    'anthropic',
    'event: error\ndata: {"type":"error","error":{"type":"overloaded_error","message":"Overloaded"}}',
    'UPSTREAM_UNAVAILABLE',
    'Overloaded',
  ],
  [
    'an error event',
    'openai-responses',
    'data: {"type":"error","code":"server_error","message":"Try again"}',
    'UPSTREAM_UNAVAILABLE',
    'Try again',
  ],
  [
    'a failed response',
    'openai-responses',
    'data: {"type":"response.failed","response":{"error":{"code":"x","message":"No credit"}}}',
    'MINIMAX_QUOTA_EXHAUSTED',
    'No credit',
  ],
  [
    'a failed response without a word',
    'openai-responses',
    'data: {"type":"response.failed","response":{"error":null}}',
    'UPSTREAM_UNAVAILABLE',
    '',
  ],
])('a failure reported by the provider ends the stream: %s (%s)', async (_, format, event, code, message) => {
  // The body stays open, so the rejection can't stem from the end of the stream: the event alone
  // must cause it, and the reader must then cancel the body. The expected codes may come from the
  // words, as with "No credit", whose own code "x" says nothing.
  const { response, cancelled } = reply([`${event}\n\n`], { staysOpen: true });
  await expect(ChatStream.consumeStream(response, format)).rejects.toMatchObject({
    name: 'ClientApiError',
    code,
    message,
  });
  expect(cancelled).toHaveBeenCalled();
});

// A stream that just closes counts as "unfinished", while [DONE] without a finish reason leaves
// the reason empty, even if its line feed is missing. The last case must yield the detailed
// reason: in reply.ts "incomplete" would pass for a reached output limit, but "content_filter" for
// a refusal.
test.each([
  ['openai-compatible', events(delta({ content: '你' })), 'unfinished'],
  ['openai-compatible', events(delta({ content: '你' }, 'length')), 'length'],
  ['openai-compatible', `${events(delta({ content: '你' }))}data: [DONE]`, ''],
  ['anthropic', events({ type: 'content_block_delta', delta: { type: 'text_delta', text: '你' } }), 'unfinished'],
  ['openai-responses', events({ type: 'response.output_text.delta', delta: '你' }), 'unfinished'],
  // A higher output limit would not help.
  [
    'openai-responses',
    events(
      { type: 'response.output_text.delta', delta: '你' },
      { type: 'response.incomplete', response: { incomplete_details: { reason: 'content_filter' } } },
    ),
    'content_filter',
  ],
])('the finish reason shows whether a closed stream was complete: %s, %s', async (format, text, finishReason) => {
  expect(await ChatStream.consumeStream(reply([text]).response, format)).toMatchObject({ text: '你', finishReason });
});

test.each([
  ['openai-compatible', `${events(delta({ content: '你' }))}data: [DONE]\n\n`],
  ['openai-compatible', events(delta({ content: '你' }, 'stop'))],
  [
    'anthropic',
    events({ type: 'content_block_delta', delta: { type: 'text_delta', text: '你' } }, { type: 'message_stop' }),
  ],
  ['openai-responses', events({ type: 'response.output_text.delta', delta: '你' }, { type: 'response.completed' })],
])('a whole reply counts, whatever becomes of its connection: %s', async (format, text) => {
  const open = reply([text], { staysOpen: true });
  // The clock is replaced before the reader starts, or its time-out would run on the real one.
  // Only these two functions are faked.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // Not awaited yet, because the body falls silent without closing and time moves only by the next
  // line. Once the reply's end has been seen, 2000 ms of silence must lead to a result, not to a
  // time-out error.
  const whole = ChatStream.consumeStream(open.response, format, null, 2000);
  await vi.advanceTimersByTimeAsync(2000);
  expect(await whole).toMatchObject({ text: '你' });
  expect(open.cancelled).toHaveBeenCalled();

  // The chunk from start fills the queue, so pull runs only after the reader has taken it. The
  // order matters, since an error discards whatever is still queued.
  const lost = new ReadableStream({
    start: (controller) => controller.enqueue(new TextEncoder().encode(text)),
    pull: (controller) => controller.error(new TypeError('network error')),
  });
  expect(await ChatStream.consumeStream(new Response(lost), format)).toMatchObject({ text: '你' });
});

test('a failing listener ends the stream', async () => {
  const { response, cancelled } = reply([events(delta({ content: 'a' }), delta({ content: 'b' }))], {
    staysOpen: true,
  });
  // Both events arrive in one piece, so "b" is already at hand when the listener throws on "a". It
  // must not be delivered any more, and the listener's own error must come through unchanged.
  const listener = vi.fn<(chunk: TextChunk) => void>(() => {
    throw new Error('no longer drawn');
  });
  await expect(ChatStream.consumeStream(response, 'openai-compatible', listener)).rejects.toThrow('no longer drawn');
  expect(listener).toHaveBeenCalledOnce();
  expect(cancelled).toHaveBeenCalled();
});

test('an endless reply is cut off at the maximum length', async () => {
  const cancelled = vi.fn();
  // Each piece holds 1000 events of 10 characters, thus 10,000 characters of either thoughts or
  // words.
  const [thought, word] = [{ reasoning_content: '想'.repeat(10) }, { content: '说'.repeat(10) }].map((part) =>
    new TextEncoder().encode(events(delta(part)).repeat(1000)),
  );
  let pieces = 0;
  const body = new ReadableStream({
    // The 50 pieces of thoughts bring 500,000 characters, far beyond the 200,000 that are kept,
    // yet reading must go on to the words behind them. After 20 pieces of words the text is full
    // too. The source never closes, so the test ends only if the reader stops by itself.
    pull: (controller) => controller.enqueue(pieces++ < 50 ? thought : word),
    cancel: cancelled,
  });
  const { text, reasoning } = await ChatStream.consumeStream(new Response(body), 'openai-compatible');
  expect([text.length, reasoning.length]).toEqual([200_000, 200_000]);
  expect(cancelled).toHaveBeenCalled();
});

test('the idle time-out applies to the gap between two pieces, not to the whole reply', async () => {
  vi.useFakeTimers();
  try {
    const body = new TransformStream<Uint8Array, Uint8Array>();
    const writer = body.writable.getWriter();
    // The handler is attached at once because the rejection happens while the clock is being
    // advanced below. Without it, the promise would be reported as an unhandled rejection before
    // anyone awaits it.
    const outcome = ChatStream.consumeStream(new Response(body.readable), 'openai-compatible', null, 120_000).catch(
      (error) => error,
    );
    // Three gaps of 100 seconds add up to 300, well over the limit of 120, but none exceeds it
    // alone. The pieces are mere comment lines without an event, and still they must restart the
    // countdown.
    for (let i = 0; i < 3; i += 1) {
      await vi.advanceTimersByTimeAsync(100_000);
      await writer.write(new TextEncoder().encode(': still there\n'));
    }
    await vi.advanceTimersByTimeAsync(120_000);
    expect(await outcome).toMatchObject({
      name: 'StreamIdleTimeout',
      message: '流式读取超时（timeout）：120 秒没有收到新数据，连接已断开。',
    });
  } finally {
    vi.useRealTimers();
  }
});
