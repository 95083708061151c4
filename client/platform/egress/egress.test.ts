/*
 * Checks the egress end to end: one local HTTP server plays the provider, another the server of
 * the page, and the tests compare what the caller gets with what each server has received. A test
 * loads its own copy of the modules through load or one of its three wrappers, and the page's
 * address and the stubbed globals decide the route. Answers are used up in the order of the
 * requests, and on a page with a server the probe for the relay takes the first. The variables
 * provider and server are shared, and both are closed after each test, so a test that closes one
 * itself must start another.
 */
import { once } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RELAYED_HEADER } from '../../../common/protocol/relay.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import {
  json,
  silence,
  startFakeProvider,
  stream,
  type Answer,
  type FakeProvider,
} from '../../../test/fake-provider.ts';
import { openAICompatible as format } from '../../providers/chat/openai-compatible.ts';

/**
 * Taken before any stub is in place. The stub in load calls it; if that called the global fetch,
 * it would call itself without end.
 */
const realFetch = fetch;
let provider: FakeProvider;
/** The server that delivered the page. */
let server: FakeProvider;

// New servers give each test empty lists of requests, which the exact counts below rely on. The
// console spies keep the output quiet and also serve as evidence: some tests read their calls.
beforeEach(async () => {
  provider = await startFakeProvider();
  server = await startFakeProvider();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(async () => {
  // Without this, the phone shell stubbed by one test would still be there for the next and draw
  // its requests to the plug-in.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  await Promise.all([provider.close(), server.close()]);
});

/** The egress of a freshly loaded page. */
async function load(page: string) {
  vi.stubGlobal('location', new URL(page));
  // In a browser, an address may be relative to the page's own.
  vi.stubGlobal('fetch', (address: string, request: RequestInit) => realFetch(new URL(address, page), request));
  // The modules keep state, such as a positive relay probe, so a second load within one test must
  // not get the first one's copy. Both imports follow a single reset and therefore share one relay
  // module. Error classes are new after each reset as well, which is why the tests compare names
  // and codes instead of classes.
  vi.resetModules();
  return { ...(await import('./index.ts')), ...(await import('./relay.ts')) };
}

/**
 * From such a page, requests arrive at the provider itself.
 */
const fromFile = () => load('file:///index.html');

/**
 * The first answer belongs to the probe and says that a relay is there; the given ones follow for
 * the relayed requests. So server.requests[1] is the first relayed request, and a count of 2 means
 * that there was just one.
 */
async function behindRelay(...answers: Answer[]) {
  server.answer(json({ ok: true }), ...answers);
  return load(server.url);
}

/**
 * The egress looks for the plug-in's get and post separately, so a test passes only the method
 * that it needs.
 */
function inPhoneShell(plugin: object) {
  vi.stubGlobal('OstrelShell', { isNativePlatform: () => true, plugins: { ByokHttp: plugin } });
  return load('https://localhost');
}

/**
 * One event of a chat stream with a piece of the reply. The blank line at its end completes the
 * event.
 */
const text = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;
const plainReply = { choices: [{ message: { content: 'plain' } }] };

test('the result is the same over all three routes', async () => {
  const refusal = { error: { message: 'no such thing' } };
  const expected = { ok: false, status: 404, rawText: JSON.stringify(refusal), payload: refusal };
  // Takes the loaded page as an argument, since each load has its own postJsonFromDevice. The
  // request stays the same, so any difference in the result comes from the route.
  const ask = ({ postJsonFromDevice }: Awaited<ReturnType<typeof load>>) =>
    postJsonFromDevice(`${provider.url}/v1/chat`, { model: 'm' }, { Authorization: 'Bearer key' }, { timeoutMs: 5000 });

  provider.answer(json(refusal, 404));
  expect(await ask(await fromFile())).toEqual(expected);
  expect(provider.requests).toMatchObject([
    {
      method: 'POST',
      path: '/v1/chat',
      body: '{"model":"m"}',
      headers: { 'content-type': 'application/json', authorization: 'Bearer key' },
    },
  ]);

  expect(await ask(await behindRelay(json(refusal, 404, { [RELAYED_HEADER]: '1' })))).toEqual(expected);
  expect(server.requests.map(({ path }) => path)).toEqual([ROUTES.serverInfo, ROUTES.relay]);
  // The relay gets the whole request wrapped in JSON, with the body still as the text that the
  // provider is to receive. Unlike the plug-in below, it is also told the content type.
  expect(JSON.parse(server.requests[1]!.body)).toEqual({
    url: `${provider.url}/v1/chat`,
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: 'Bearer key' },
    body: '{"model":"m"}',
    timeoutMs: 5000,
  });

  // The plug-in answers with a bare status and text; the egress itself has to add rawText and the
  // parsed payload to match the other routes.
  const post = vi.fn(async () => ({ ok: false, status: 404, body: JSON.stringify(refusal) }));
  expect(await ask(await inPhoneShell({ post }))).toEqual(expected);
  expect(post).toHaveBeenCalledWith({
    url: `${provider.url}/v1/chat`,
    headers: { Authorization: 'Bearer key' },
    body: '{"model":"m"}',
    timeoutMs: 5000,
  });
});

test('a long text goes out in pieces, and arrives whole', async () => {
  // With the quotation mark before it, a piece of even length ends between the two halves of a character.
  const text = '😀'.repeat(150_000);
  // The JSON has 300,002 UTF-16 units: two quotation marks and 150,000 pairs. A cut after the
  // fourth unit, for example, leaves the mark, one whole character and half of the next. Encoding
  // such pieces one by one without care would replace both halves.
  const { postJsonFromDevice } = await fromFile();
  await postJsonFromDevice(`${provider.url}/v1/chat`, text);
  expect(provider.requests.at(-1)!.json === text).toBe(true);
});

test('a positive probe is cached, a negative one is not', async () => {
  const { detectLocalRelay } = await load(server.url);
  // There are two answers for four calls. The first two calls run at the same time and share the
  // negative probe, the third asks again and gets the positive one, and the fourth is served from
  // the cache.
  server.answer(json({ ok: false }), json({ ok: true }));
  expect(await Promise.all([detectLocalRelay(), detectLocalRelay()])).toEqual([false, false]);
  expect(await detectLocalRelay()).toBe(true);
  expect(await detectLocalRelay()).toBe(true);
  expect(server.requests).toHaveLength(2);
});

const RELAYED = { [RELAYED_HEADER]: '1' };
// None of these answers carries the relayed mark. A relayError or needLogin gets a code chosen by
// the egress, while an answer with its own code keeps that code and its message.
test.each([
  [
    'could not reach the provider',
    json({ relayError: true, message: '连不上' }, 502),
    'UPSTREAM_UNAVAILABLE',
    '连不上',
  ],
  [
    'wants a login',
    json({ needLogin: true }, 401),
    'LOCAL_SERVER_UNAUTHORIZED',
    '本机服务的登录状态已失效，需要重新输入访问密码',
  ],
  ['waited in vain', json({ ok: false, code: 'REQUEST_TIMEOUT', message: '等太久' }, 504), 'REQUEST_TIMEOUT', '等太久'],
  ['refuses the page', json({ ok: false, code: 'FOREIGN_PAGE', message: '不接受' }, 403), 'FOREIGN_PAGE', '不接受'],
])('an answer of the relay itself is an error: it %s', async (_, answer, code, message) => {
  const { getJsonFromDevice } = await behindRelay(answer);
  await expect(getJsonFromDevice(provider.url)).rejects.toMatchObject({ name: 'ClientApiError', code, message });
});

// The first answer has all the fields of a relay's error, but the mark shows that the provider
// wrote them. The second has no mark and none of those fields, so it also counts as the
// provider's.
test.each([
  [
    'marked as relayed',
    json({ relayError: true, needLogin: true, ok: false, code: 'REQUEST_TIMEOUT', message: 'x' }, 504, RELAYED),
    504,
  ],
  ['from a server that marks nothing', json({ error: { message: 'bad key' } }, 401), 401],
])('an answer of the provider stays a result: %s', async (_, answer, status) => {
  const { getJsonFromDevice } = await behindRelay(answer);
  expect(await getJsonFromDevice(provider.url)).toMatchObject({ ok: false, status });
});

// The relay's answer is the same for all three, so the address alone decides: only the first leads
// to the address field, while the provider's official host and the loopback address lead to none.
test.each([
  ['https://relay.test/v1', 'baseUrl'],
  ['https://api.openai.com/v1', null],
  ['http://127.0.0.1:11434/v1', null],
])('who can’t reach %s is led to the field: %s', async (url, field) => {
  const { getJsonFromDevice } = await behindRelay(json({ relayError: true, message: '连不上' }, 502));
  await expect(getJsonFromDevice(url)).rejects.toMatchObject({ field, advice: '连不上' });
});

const SERVER_GONE = { code: 'LOCAL_SERVER_UNREACHABLE', retryable: true };
/** In a browser, this looks like a provider that hides its replies from other websites' pages. */
const noProvider = 'http://127.0.0.1:1';

test('while the page’s own server is gone, nobody is sent to the provider’s settings', async () => {
  const known = await behindRelay();
  // This page now holds a positive probe in its cache, while the one loaded next has never asked.
  // The loss has to be explained correctly from both states.
  await known.detectLocalRelay();
  const unknown = await load(server.url);
  await server.close();
  for (const page of [known, unknown])
    for (const ask of [
      () => page.requestChatJson(noProvider, {}, {}, { format }),
      () => page.getJsonFromDevice(noProvider),
      () => page.getBinaryFromDevice(noProvider),
    ])
      await expect(ask()).rejects.toMatchObject(SERVER_GONE);
  // The cleanup after the test closes whatever this variable holds, and the old server is closed
  // already.
  server = await startFakeProvider();
});

test('a reply breaks off with the server that relays it', async () => {
  const { requestChatJson } = await behindRelay(stream([text('a')], 'silence'));
  // The server goes down as soon as the first text arrives. With text delivered there is no
  // repeat, and the error must name the lost server instead of the UPSTREAM_UNAVAILABLE that a
  // provider would get for breaking off.
  const onDelta = () => void server.close();
  const reply = requestChatJson(provider.url, {}, {}, { format, onDelta });
  await expect(reply).rejects.toMatchObject(SERVER_GONE);
  server = await startFakeProvider();
});

test('a provider that refuses the page is to blame while the server runs', async () => {
  // The first answer denies a relay, so the request goes out directly and fails. As the server can
  // still answer after that, the browser's own TypeError reaches the caller.
  server.answer(json({ ok: false }), json({ ok: true }));
  const { getJsonFromDevice } = await load(server.url);
  await expect(getJsonFromDevice(noProvider)).rejects.toThrow(TypeError);
});

const TIMEOUT = { code: 'REQUEST_TIMEOUT', retryable: true };
// A second request is expected only where the stream fails before any text. Silence is never
// followed by one, since the user has already waited the full time, and neither is a break after
// text, since a new reply would replace what was heard.
test.each<[string, Answer, { result?: object; error?: object; heard?: string[]; requests: number }]>([
  [
    'streams',
    stream([text('a'), 20, text('b')]),
    { result: { choices: [{ message: { content: 'ab' } }] }, heard: ['a', 'b'], requests: 1 },
  ],
  [
    'calls its stream plain text',
    stream([text('a'), 20, text('b')], 'end', 'text/plain'),
    { result: { choices: [{ message: { content: 'ab' } }] }, heard: ['a', 'b'], requests: 1 },
  ],
  ['calls a refusal a stream', stream(['{"error":', '"no"}']), { result: { error: 'no' }, requests: 1 }],
  ['ignores the wish to stream', json(plainReply), { result: plainReply, requests: 1 }],
  ['refuses the request', json({ error: 'no' }, 400), { result: { error: 'no' }, requests: 1 }],
  ['breaks off before the first text', stream([': hello\n'], 'break off'), { result: plainReply, requests: 2 }],
  [
    'reports a failure before the first text',
    stream(['data: {"error":{"message":"no streams"}}\n\n']),
    { result: plainReply, requests: 2 },
  ],
  ['falls silent before the first text', stream([], 'silence'), { error: { name: 'StreamIdleTimeout' }, requests: 1 }],
  [
    'breaks off after text',
    stream([text('a')], 'break off'),
    { error: { code: 'UPSTREAM_UNAVAILABLE' }, heard: ['a'], requests: 1 },
  ],
  [
    'falls silent after text',
    stream([text('a')], 'silence'),
    { error: { name: 'StreamIdleTimeout' }, heard: ['a'], requests: 1 },
  ],
  ['never answers', silence, { error: TIMEOUT, requests: 1 }],
  [
    'falls silent within a plain reply',
    stream(['{"choices"'], 'silence', 'application/json'),
    { error: TIMEOUT, requests: 1 },
  ],
])('a chat request to a provider that %s', async (_, answer, { result, error, heard = [], requests }) => {
  const { requestChatJson } = await fromFile();
  // The plain reply is for the repeated request. Where a case expects one request, it stays
  // unused, and a wrong repeat would show up in the count.
  provider.answer(answer, json(plainReply));
  const pieces: string[] = [];
  const reply = requestChatJson(
    provider.url,
    { model: 'm' },
    {},
    { format, timeoutMs: 300, onDelta: (chunk) => pieces.push(chunk.text) },
  );

  if (error) await expect(reply).rejects.toMatchObject(error);
  else expect((await reply).payload).toMatchObject(result!);
  expect(pieces).toEqual(heard);
  // The first request asks for a stream, and the repeat must carry the caller's body without that
  // wish. For a count of 1, the slice leaves only the first.
  expect(provider.requests.map(({ body }) => JSON.parse(body))).toEqual(
    [{ model: 'm', stream: true }, { model: 'm' }].slice(0, requests),
  );
});

test('pieces of a tool call are progress, and mere signs of life are none', async () => {
  const { requestChatJson } = await fromFile();
  const call = (args: string) =>
    `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [{ index: 0, function: { arguments: args } }] } }] })}\n\n`;
  // The comment and the event without choices yield no chunks and don't count. The two halves of
  // the arguments, which join to {"a":1}, yield one call of onProgress each, even though no
  // onDelta is given.
  provider.answer(stream([': working\n\n', 'data: {"choices":[]}\n\n', call('{"a'), call('":1}')]));
  const onProgress = vi.fn();
  await requestChatJson(provider.url, {}, {}, { format, onProgress });
  expect(onProgress).toHaveBeenCalledTimes(2);
});

test('an endless reply is aborted before it fills the memory', async () => {
  const { postJsonFromDevice } = await fromFile();
  provider.answer(async (_, response) => {
    // Listens before the first write, so that a close can't be missed. Without it in the race
    // below, the loop could wait for a drain that never comes once the client has gone.
    const closed = once(response, 'close');
    while (!response.destroyed) {
      if (!response.write(Buffer.alloc(1_000_000)))
        await Promise.race([new Promise((drained) => response.once('drain', drained)), closed]);
    }
  });
  await expect(postJsonFromDevice(provider.url, {})).rejects.toMatchObject({ code: 'REQUEST_FAILED' });
  // The caller's error alone doesn't prove that the transfer has ended; the provider must also see
  // its connection dropped, which may take a moment longer.
  await vi.waitUntil(() => provider.requests[0]?.abandoned);
});

test.each([
  ['has waited in vain', json({ ok: false, code: 'REQUEST_TIMEOUT', message: '等太久' }, 504), TIMEOUT],
  ['can’t get out', json({ relayError: true, message: '代理连不上', isHere: true }, 502), { isHere: true }],
])('there is no retry after a relay that %s', async (_, answer, error) => {
  const { requestChatJson } = await behindRelay(answer);
  await expect(requestChatJson(provider.url, {}, {}, { format })).rejects.toMatchObject(error);
  // The probe and one relayed request. A repeat without streaming would have been the third.
  expect(server.requests).toHaveLength(2);
});

test('in the phone shell a chat request is one plain request, even when it fails', async () => {
  // An error without a code of its own becomes PROVIDER_UNREACHABLE but keeps its message.
  const post = vi.fn().mockRejectedValue(new Error('offline'));
  const { requestChatJson } = await inPhoneShell({ post });
  await expect(requestChatJson(provider.url, {}, {}, { format })).rejects.toMatchObject({
    code: 'PROVIDER_UNREACHABLE',
    message: 'offline',
  });
  expect(post).toHaveBeenCalledOnce();
});

test('half a surrogate pair, as a web page may hold it, does not spoil the request', async () => {
  const { postJsonFromDevice } = await fromFile();
  provider.answer(json({}));
  // Only the lone half is replaced. The whole pair stays, and so do the six plain characters of
  // the last text, a backslash and what follows it, because the replacement works on the strings
  // before they are written as JSON.
  await postJsonFromDevice(provider.url, { text: ['雪\ud83d', '😀', '\\ud83d'] });
  expect(provider.requests[0]!.json).toEqual({ text: ['雪\ufffd', '😀', '\\ud83d'] });
});

test.each([
  ['the browser shows the page again', () => void dispatchEvent(new Event('pageshow'))],
  ['the page is still there', () => void vi.advanceTimersByTime(10_000)],
])('a page that is being left repeats no request until %s', async (_, stay) => {
  const { requestChatJson } = await fromFile();
  // Kept from before the timers are faked, because the wait below has to take real time while the
  // egress's own timers stand still.
  const inRealTime = setTimeout;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Plays a browser that leaves the page: the event comes first, then the running request breaks
  // off. To the egress, that looks like a gateway that refuses to stream.
  const leave: Answer = (_request, response) => {
    dispatchEvent(new Event('beforeunload'));
    response.destroy();
  };
  provider.answer(leave, json(plainReply));
  const reply = requestChatJson(provider.url, {}, {}, { format });
  // The warning is written just before the repeat is attempted, so from here on the egress is
  // holding it back.
  await vi.waitUntil(() => vi.mocked(console.warn).mock.calls.length > 0);
  // Another request would have arrived by then.
  await new Promise((later) => inRealTime(later, 200));
  expect(provider.requests).toHaveLength(1);
  stay();
  expect((await reply).payload).toEqual(plainReply);
  vi.useRealTimers();
});

const STOPPED = { name: 'AbortError' };

test('an aborted signal sends nothing', async () => {
  const { postJsonFromDevice, requestChatJson } = await fromFile();
  // The reason is a mere string, and fetch on its own would reject with that string. Callers
  // recognise a stop by the name AbortError, so the egress has to produce one whatever the reason.
  const signal = AbortSignal.abort('any reason');
  await expect(postJsonFromDevice(provider.url, {}, {}, { signal })).rejects.toMatchObject(STOPPED);
  await expect(requestChatJson(provider.url, {}, {}, { format, signal })).rejects.toMatchObject(STOPPED);
  expect(provider.requests).toEqual([]);
});

test('an abort during the relay probe sends nothing', async () => {
  const { postJsonFromDevice } = await load(server.url);
  // The slow answer leaves time to abort while the probe is under way. As it denies a relay, a
  // request sent in spite of the abort would go straight to the provider.
  server.answer(async (request, response) => {
    await new Promise((later) => setTimeout(later, 50));
    await json({ ok: false })(request, response);
  });
  const turn = new AbortController();
  const reply = postJsonFromDevice(provider.url, {}, {}, { signal: turn.signal });
  await vi.waitUntil(() => server.requests.length > 0);
  turn.abort();
  await expect(reply).rejects.toMatchObject(STOPPED);
  // Longer than the probe's delay of 50 ms, so a late request would have arrived before the check.
  await new Promise((later) => setTimeout(later, 100));
  expect(provider.requests).toEqual([]);
});

test.each([
  ['before the reply', silence],
  ['before the first text', stream([], 'silence')],
  ['after text', stream([text('a')], 'silence')],
])('an abort ends a streamed reply and its connection: %s', async (_, answer) => {
  const { requestChatJson } = await fromFile();
  provider.answer(answer);
  const turn = new AbortController();
  const reply = requestChatJson(provider.url, {}, {}, { format, signal: turn.signal, onDelta: () => {} });
  setTimeout(() => turn.abort('any reason'), 100);
  await expect(reply).rejects.toMatchObject(STOPPED);
  await vi.waitUntil(() => provider.requests[0]?.abandoned);
  expect(provider.requests).toHaveLength(1);
  // The warning goes with every fallback to a plain request, so its absence shows that the stop
  // wasn't taken for a failed stream.
  expect(console.warn).not.toHaveBeenCalled();
});

test('an abort ends the wait for a plain reply at once', async () => {
  const { postJsonFromDevice } = await fromFile();
  provider.answer(silence);
  const turn = new AbortController();
  const reply = postJsonFromDevice(provider.url, {}, {}, { signal: turn.signal });
  await vi.waitUntil(() => provider.requests.length > 0);
  turn.abort();
  await expect(reply).rejects.toMatchObject(STOPPED);
  // An endless request would occupy one of the browser's few connections to the server.
  await vi.waitUntil(() => provider.requests[0]?.abandoned);
});

test('audio downloads', async () => {
  // Bytes that would not survive being read as text: 255 never occurs in UTF-8, and 10 and 13 are
  // line breaks.
  const sound = Uint8Array.of(0, 255, 10, 13);
  provider.answer(stream([sound], 'end', 'audio/wav'), json({}, 403));
  const { getBinaryFromDevice } = await load(server.url);
  expect(new Uint8Array(await getBinaryFromDevice(` ${provider.url}/a.wav `))).toEqual(sound);
  await expect(getBinaryFromDevice(provider.url)).rejects.toMatchObject({
    code: 'REQUEST_FAILED',
    status: 403,
    message: '音频文件下载失败（HTTP 403）',
  });
  // Has to stand before behindRelay, which uses the same server and adds relayed requests to this
  // list.
  expect(server.requests.map(({ path }) => path)).not.toContain(ROUTES.relay);

  const relayed: Answer = (_, response) =>
    void response.writeHead(200, { 'content-type': 'audio/wav', [RELAYED_HEADER]: '1' }).end(sound);
  const refused = json({ relayError: true, message: '连不上' }, 502);
  const page = await behindRelay(relayed, refused);
  expect(new Uint8Array(await page.getBinaryFromDevice('https://files.test/a.wav'))).toEqual(sound);
  await expect(page.getBinaryFromDevice('https://files.test')).rejects.toThrow('连不上');

  // The text decodes to the four bytes of the sound although it has a line break and lacks its
  // padding: AP8K gives 0, 255 and 10, and DQ gives 13. The first reply also has no status, as ok
  // is enough.
  const get = vi
    .fn()
    .mockResolvedValueOnce({ ok: true, body: 'AP8K\nDQ' })
    .mockResolvedValueOnce({ ok: true, status: 200, body: '' });
  const phone = await inPhoneShell({ get });
  expect(new Uint8Array(await phone.getBinaryFromDevice('HTTP://files.test/a.wav'))).toEqual(sound);
  expect(get).toHaveBeenCalledWith({ url: 'https://files.test/a.wav', timeoutMs: 120_000 });
  await expect(phone.getBinaryFromDevice('https://files.test')).rejects.toMatchObject({ code: 'UPSTREAM_UNAVAILABLE' });
});

// The provider's words win, and the caller's are used, trimmed, when there are none. A 429 gets a
// hint appended unless the words speak of missing money or already ask for patience.
test.each([
  ['in its own words', 400, { error: { message: 'bad field' } }, { code: 'BAD_REQUEST', message: 'bad field' }],
  ['in the caller’s words', 500, {}, { code: 'UPSTREAM_UNAVAILABLE', message: '请求失败' }],
  [
    'with a hint after too many requests',
    429,
    { message: 'Slow down' },
    { code: 'RATE_LIMITED', message: expect.stringMatching(/^Slow down（上游限流：/) },
  ],
  [
    'without that hint when money is missing',
    429,
    { error: { message: '余额不足或无可用资源包,请充值。' } },
    { code: 'MINIMAX_QUOTA_EXHAUSTED', message: '余额不足或无可用资源包,请充值。' },
  ],
  [
    'without a hint that it gives itself',
    429,
    { message: '请稍后再试' },
    { code: 'RATE_LIMITED', message: '请稍后再试' },
  ],
])('a failed reply becomes an error %s', async (_, status, payload, error) => {
  const { throwProviderResponseError } = await fromFile();
  const rawText = JSON.stringify(payload);
  expect(() => throwProviderResponseError({ ok: false, status, payload, rawText }, '请求失败 ')).toThrow(
    expect.objectContaining({ ...error, status, providerLogged: true }),
  );
  // One call with one argument: a failure is logged once, and providerLogged tells others that
  // this has been done.
  expect(vi.mocked(console.error).mock.calls).toEqual([
    [expect.stringMatching(/^\[Provider\] HTTP \d+: .* \| raw: \{/)],
  ]);
});

test.each<[string, Record<string, string>, string, number]>([
  ['in a header', { 'retry-after': '20' }, 'Slow down', 20_000],
  ['in its words', {}, 'Please try again in 1.5s', 1500],
  ['nowhere', {}, 'Slow down', 0],
])('how long the provider wants to be left alone stands %s', async (_, headers, message, retryAfterMs) => {
  // A real request is needed here, because a header is not part of the payload. The 20 seconds of
  // the header become 20,000 ms, and 1.5s in the text becomes 1500. Unlike the message, the words
  // stay free of the added hint.
  provider.answer(json({ error: { message } }, 429, headers));
  const { postJsonFromDevice, throwProviderResponseError } = await fromFile();
  const result = await postJsonFromDevice(provider.url, {});
  expect(() => throwProviderResponseError(result, '')).toThrow(
    expect.objectContaining({ code: 'RATE_LIMITED', retryAfterMs, words: message }),
  );
});

// A 404 may mean a wrong address or a wrong model, and only the words can tell. General phrases
// and a complaint about the path point to the address, a named model to the model, and anything
// else to no field.
test.each([
  ['', 'baseUrl'],
  ['Not Found', 'baseUrl'],
  ['404 page not found', 'baseUrl'],
  ['Invalid URL (POST /chat/completions)', 'baseUrl'],
  ['model: claude-x', 'model'],
  ['Voice not found', null],
])('“not found” in the words %j leads to the field: %s', async (message, field) => {
  const { throwProviderResponseError } = await fromFile();
  const payload = { error: { message } };
  expect(() =>
    throwProviderResponseError({ ok: false, status: 404, payload, rawText: JSON.stringify(payload) }, '请求失败'),
  ).toThrow(expect.objectContaining({ field }));
});

test('a key that a gateway repeats is no part of the reason', async () => {
  const { throwProviderResponseError, toResult } = await fromFile();
  const key = 'my-own-key-1';
  // The key is hidden in both message and words, since either may be shown, and the rest of the
  // sentence stays readable.
  const refused = toResult(false, 401, JSON.stringify({ error: { message: `Invalid token ${key}, try another` } }));
  expect(() => throwProviderResponseError(refused, '', { address: provider.url, key })).toThrow(
    expect.objectContaining({
      message: 'Invalid token [已隐藏], try another',
      words: 'Invalid token [已隐藏], try another',
    }),
  );
});
