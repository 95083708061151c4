/*
 * Runs whole turns against a local fake provider and checks what the user ends up with when the
 * provider misbehaves. Each row of the table sets one behaviour; `handleUserInput` then sends the
 * message through a stubbed `fetch`, with pauses and timeouts on a fake clock. The turn's `end`
 * event delivers the failure, if there is one, and the error presentation turns it into the title
 * and text that are compared. Where the turn ends in a reply, its text is compared instead.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, stream, type Answer, type FakeProvider } from '../../../test/fake-provider.ts';
import { emptyStore } from '../../../test/memory-store.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { getClientErrorPresentation } from '../../base/errors/presentation.ts';
import { CHAT_TIMEOUT_DEFAULT_MS } from '../../providers/chat/limits.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { handleUserInput } from './answer.ts';
import { turnEvents } from './turn.ts';

let provider: FakeProvider;
/** The provider's address. On the user's own computer, it would be waited for much longer. */
const ADDRESS = 'https://ai.test';
/**
 * Taken before the first stub is set: a stub that looked up the global `fetch` would call itself
 * without end.
 */
const { fetch } = globalThis;

beforeEach(async () => {
  vi.stubGlobal('location', new URL('file:///index.html'));
  // Only the transport is rerouted. The app keeps seeing `ADDRESS`, which some expected texts
  // quote. `provider.url` is read at each request, so the stub can be set before the provider has
  // started.
  vi.stubGlobal('fetch', (url: string, request: RequestInit) => fetch(url.replace(ADDRESS, provider.url), request));
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  provider = await startFakeProvider();
  emptyStore();
  // Rows build on these values: `sk` is not the key that the first one demands, and the
  // temperature is the field that another refuses.
  state.settings = { ...freshSettings(), baseUrl: ADDRESS, apiKey: 'sk', model: 'main', optTemperature: 0.5 };
  // `setImmediate` must stay real, since the listener on `turnEvents` uses it to advance the clock
  // after a notice. Its 2000 ms cover both pauses that `planNextAttempt` can ask for, 1000 and
  // 2000 ms.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});

afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await provider.close();
});

/** The clock runs on only during the pause between two attempts, and while the turn waits for a silent provider. */
turnEvents.add(({ type }) => void (type === 'notice' && setImmediate(() => vi.advanceTimersByTime(2000))));
/**
 * Nothing is written to the response, so only the client's own timeout can end the request.
 */
const saysNothing: Answer = () => void vi.advanceTimersByTime(CHAT_TIMEOUT_DEFAULT_MS);

const error = (status: number, message: string) => json({ error: { message } }, status);
const webPage: Answer = (_, response) =>
  void response.writeHead(200, { 'content-type': 'text/html' }).end('<h1>Welcome</h1>');

/**
 * How often the provider is asked, and the title and text that the user reads in the end. Without a title, the text is
 * the reply.
 */
test.each<[string, Answer | null, number, string, string]>([
  ['refuses the key', speaks({ key: 'another' }), 1, 'Key 无效', '当前 Key 错误或已失效，请在设置中更换新的 Key。'],
  [
    'lacks the model',
    error(404, 'The model `main` does not exist'),
    1,
    '模型名不可用',
    '地址和 Key 都是通的，但这个服务商没有你要的模型。',
  ],
  [
    'is a web site',
    (_, response) => void response.writeHead(404).end('<h1>Not Found</h1>'),
    1,
    '请求失败',
    `接口地址的末尾多半少了 /v1，请改成：https://ai.test/v1\n· 这里没有对话接口（HTTP 404）：${ADDRESS}`,
  ],
  ['is asked too often', error(429, 'Too many requests'), 2, '请求过于频繁', '请求过于频繁，请稍后再试。'],
  [
    'fails',
    error(500, 'Oops'),
    2,
    '服务暂时不可用',
    '服务商接口暂时不可用，请检查 Base URL、模型名和账号状态。\n\n接口返回：Oops（已自动重试 1 次，仍失败）',
  ],
  // A stream that brings nothing is asked for once more as a plain reply, in both attempts.
  ['is not there', null, 4, '网络连接失败', '请求没能发出去。'],
  ['breaks off before the first piece', stream([], 'break off'), 4, '网络连接失败', '请求没能发出去。'],
  [
    'breaks off in the middle',
    speaks({ ending: 'break off' }),
    2,
    '服务暂时不可用',
    '服务商接口暂时不可用，请检查 Base URL、模型名和账号状态。\n\n接口返回：回复到一半时连接断开了',
  ],
  [
    'says nothing',
    saysNothing,
    2,
    '模型响应超时',
    '等待 120 秒没有收到模型数据，连接已按超时断开（timeout）。（已自动重试 1 次，仍失败）',
  ],
  ['refuses a field that can be left out', speaks({ refuses: ['temperature'] }), 2, '', '你好。'],
  [
    'refuses the request',
    error(400, 'The stars are wrong'),
    // It may be about the form, so it is asked in two others.
    3,
    '请求内容有误',
    '本次请求内容有误（HTTP 400）。\n\n服务商返回：The stars are wrong',
  ],
  [
    'only thinks',
    speaks({ text: '', reasoning: '想' }),
    2,
    '模型未生成回复',
    '模型只返回了思考内容，没有生成可见回复，请重试或缩短输出。',
  ],
  ['only smiles where nobody sees it', speaks({ text: '[表情:微笑]' }), 2, '模型未生成回复', '模型的回复里只有标记'],
  ['declines', speaks({ declines: 'No.' }), 1, '模型拒绝回答', '模型拒绝了这次请求，它说：“No.”\n\n换个说法再试一次'],
  ['declines halfway', speaks({ text: '从前有座山', declines: 'No.' }), 1, '', '从前'],
  ['replies with nothing', speaks({ text: '' }), 2, '模型未生成回复', '模型返回了空回复，请重试。'],
  [
    'shows a web page',
    webPage,
    1,
    '请求失败',
    '接口地址的末尾多半少了 /v1，请改成：https://ai.test/v1\n· 这个地址打开的是网页：https://ai.test/',
  ],
])('a provider that %s', async (_, answer, requests, title, beginning) => {
  if (answer) provider.answer(answer);
  else await provider.close();
  // Wraps the stub and counts requests, not attempts: two attempts that each ask for a stream and
  // then for a plain reply make 4.
  const request = vi.spyOn(globalThis, 'fetch');
  const messages: ChatMessage[] = [{ id: 'u', role: 'user', text: '在吗', timestamp: '' }];
  // The conversation shares the array `messages`, so the reply can be read from its end
  // afterwards.
  state.conversations = [{ id: 'c', messages }];
  let failure: unknown;
  // `handleUserInput` doesn't reject when the turn fails, so the failure is taken from the event.
  // It stays undefined after a reply.
  const leave = turnEvents.add((event) => void (event.type === 'end' && (failure = event.failure)));
  await handleUserInput(messages[0]!, state.conversations[0]);
  leave();

  const read = failure ? getClientErrorPresentation(failure) : { title: '', message: messages.at(-1)!.text };
  // The text is cut to the length of the expected beginning: for `从前`, two characters count and
  // the rest is left open.
  expect([request.mock.calls.length, read.title, read.message.slice(0, beginning.length)]).toEqual([
    requests,
    title,
    beginning,
  ]);
});
