/*
 * Checks the alert that `getClientErrorPresentation` makes of a failure: its title, and a message
 * put together from paragraphs separated by blank lines. The first tables go through the error
 * codes, with and without the service's own words; the later tests set one more property, such as
 * `isOwnMachine`, `isHere` or `gap`, that takes precedence over the code or changes its text.
 * Patterns use `[^]*` where a match has to run across line breaks, since a dot stops at them.
 */
import { expect, test, vi } from 'vitest';
import { ClientApiError } from './client-api-error.ts';
import { getClientErrorPresentation } from './presentation.ts';

/**
 * Expected whole, so the row with "Slow down" also shows that the error's message is dropped when
 * a cause has its own text and no `words` are given.
 */
const RATE_LIMIT = '请求过于频繁，请稍后再试。';
const PICTURES = /图片转述常见原因：/;
/**
 * The row for this mentions images as well as `max_tokens` and thinking, so it pins the order in
 * `badRequestHint`: the suffix is considered before pictures.
 */
const THINKING = /去掉，例如 claude-sonnet-4-5-thinking → claude-sonnet-4-5；/;

// A string in `shown` must equal the whole message, a pattern may match part of it. Quotes are cut
// but a timeout's message isn't: 150 emoji shrink to 100, which are 200 UTF-16 units, while 300
// characters stay whole. `constructor` is a name that plain objects inherit, and it must still end
// in the fallback title.
test.each<[code: string, message: string, title: string, shown: string | RegExp]>([
  ['APP_KEY_MISSING', '请先填 Key', '需要填写 Key', '请先填 Key'],
  ['APP_KEY_MISSING', '', '需要填写 Key', '请先在设置中填写对应服务商的 API Key。'],
  ['RATE_LIMITED', 'Slow down（已自动重试 1 次）', '请求过于频繁', RATE_LIMIT],
  ['UPSTREAM_RATE_LIMITED', '', '请求过于频繁', RATE_LIMIT],
  [
    'NETWORK_ERROR',
    'Load failed',
    '网络连接失败',
    /^请求没能发出去.*"Failed to fetch"，看不出真实原因。\n\n· .*（默认 http:\/\/127\.0\.0\.1:3999）/,
  ],
  ['PROVIDER_UNREACHABLE', 'no host', '网络连接失败', /^请求没能发出去：手机可能没联网.*\n\n手机给出的原因：no host$/],
  ['LOCAL_SERVER_UNREACHABLE', 'gone', '服务断开了', /^请求没能发出去：本机服务没有回应[^]*npm start 重新启动/],
  [
    'LOCAL_SERVER_UNAUTHORIZED',
    'needLogin',
    '本机服务需要重新登录',
    /^本机服务的登录状态已失效[^]*跳到登录页(?![^]*needLogin)/,
  ],
  ['MODEL_NOT_FOUND', ' no x ', '模型名不可用', /你要的模型。\n\n接口返回：no x\n\n点「获取模型」/],
  ['MODEL_NOT_FOUND', '', '模型名不可用', /你要的模型。\n\n点「获取模型」/],
  ['REQUEST_TIMEOUT', '等'.repeat(300), '模型响应超时', /^等{300}\n\n等待太久/],
  ['REQUEST_TIMEOUT', '', '模型响应超时', /^等待太久.*：\n· 网络不稳/],
  ['BAD_REQUEST', '😀'.repeat(150), '请求内容有误', /（HTTP 400）。\n\n服务商返回：(😀){100}…\n\n常见原因：/u],
  ['BAD_REQUEST', 'No Vision here', '请求内容有误', PICTURES],
  ['BAD_REQUEST', 'MAX_TOKENS must exceed thinking.budget_tokens for images', '请求内容有误', THINKING],
  ['EMPTY_MODEL_OUTPUT', '', '模型未生成回复', '模型返回了空内容或仅返回思考内容，请重试。'],
  ['MODEL_DECLINED', '模型拒绝了', '模型拒绝回答', '模型拒绝了\n\n换个说法再试一次，或者换一个模型。'],
  ['UPSTREAM_UNAVAILABLE', '', '服务暂时不可用', '服务商接口暂时不可用，请检查 Base URL、模型名和账号状态。'],
  ['SERVER_MISCONFIGURED', 'down', '服务暂时不可用', /账号状态。\n\n接口返回：down$/],
  ['constructor', 'a code of the provider’s own', '请求失败', 'a code of the provider’s own'],
  ['UNKNOWN_ERROR', '', '请求失败', '请求服务商失败，请检查设置后重试。'],
])('%s with the message "%.12s"', (code, message, title, shown) => {
  // No details are passed, so there is neither a status nor `words`: a bad request then reads as
  // HTTP 400, and what is quoted comes from the message.
  const presentation = getClientErrorPresentation(new ClientApiError(code, message));
  expect(presentation).toEqual({ title, message: typeof shown === 'string' ? shown : expect.stringMatching(shown) });
});

// On the server's own computer being offline doesn't matter, so `localhost` is decided before
// `onLine`. The last pattern's lookahead makes sure that an offline device isn't told to restart
// the server.
test.each([
  ['localhost', false, '服务断开了', 'npm start'],
  ['192.168.1.5', true, '服务断开了', /同一个 Wi-Fi[^]*npm start/],
  ['192.168.1.5', false, '没有联网', /^(?![^]*npm start)[^]*Wi-Fi/],
])(
  'from a page of %s, online: %s, who can’t reach the server reads what to do there',
  (hostname, onLine, title, advice) => {
    vi.stubGlobal('location', { hostname });
    vi.stubGlobal('navigator', { onLine });
    const presentation = getClientErrorPresentation(new ClientApiError('LOCAL_SERVER_UNREACHABLE'));
    // Undone before the assertion, so that a failed expectation doesn't leave the fake globals to
    // later tests.
    vi.unstubAllGlobals();
    expect(presentation).toEqual({ title, message: expect.stringMatching(advice) });
  },
);

test.each<[code: string, words: string, details: object, title: string, advice: RegExp]>([
  ['APP_KEY_INVALID', 'no', {}, 'Key 无效', /更换新的 Key。$/],
  ['APP_KEY_INVALID', 'no', { advice: '这是别家的 Key' }, 'Key 无效', /^这是别家的 Key$/],
  ['APP_KEY_INVALID', 'no', { hint: '也可能是别家的' }, 'Key 无效', /更换新的 Key。\n\n也可能是别家的$/],
  ['InvalidParameter', 'no', {}, '请求失败', /照它下面这句话/],
  ['MINIMAX_QUOTA_EXHAUSTED', 'no', { hint: '也可能是地址' }, '服务额度已耗尽', /额度不足[^]*也可能是地址$/],
  ['ACCOUNT_BLOCKED', 'disable the "use free tier only" mode', {}, '要先处理账号', /关掉「免费额度用完即停」/],
  ['ACCOUNT_BLOCKED', 'has not activated the model x', {}, '要先处理账号', /开通这个模型/],
  ['ACCOUNT_BLOCKED', 'Please bind your account', {}, '要先处理账号', /绑定/],
  ['ACCOUNT_BLOCKED', 'account is locked', {}, '要先处理账号', /^不用换 Key.*照服务商下面这句话/],
  ['RATE_LIMITED', 'slow', {}, '请求过于频繁', /稍后再试。$/],
  ['CONTEXT_TOO_LONG', 'long', {}, '内容太长', /分几次发/],
  ['CONTEXT_TOO_LONG', 'long', { imageHint: true }, '内容太长', /小一点的图片/],
  ['SERVICE_ENDED', 'gone', {}, '服务已停止', /换一个服务商。$/],
])('below the advice stand the service’s own words: %s, “%s”', (code, words, details, title, advice) => {
  const presentation = getClientErrorPresentation(new ClientApiError(code, words, { words, ...details }));
  // The quote has to be the last paragraph, so the list is reversed to take it off first, and
  // turned back below. With a hint, "advice, hint, quote" gives the quote as `own` and "advice,
  // hint" for the pattern. This works as long as the words contain no blank line.
  const [own, ...others] = presentation.message.split('\n\n').reverse();
  expect([presentation.title, own]).toEqual([title, `服务商返回：${words}`]);
  expect(others.reverse().join('\n\n')).toMatch(advice);
});

// The first text has 192 characters before its last full sentence, which ends at 222; it is kept
// whole although a quote without a full stop is cut at 200. In the third, the pointer to a help
// page and the request id go, while the limit between them stays, without an ellipsis.
test.each([
  ['a sentence is under way', `${'Long. '.repeat(32)}Close the “Safe Mode” at last. More of it.`, /at last\. …$/],
  ['none ends soon', 'long '.repeat(100), /^服务商返回：.{200}…$/],
  [
    'the rest only leads elsewhere',
    `${'No. '.repeat(40)}For details, see: https://help.test/errors Limit 0. Request id: 0217-ab`,
    /No\. Limit 0\.$/,
  ],
])('a long quote ends where it makes sense: %s', (_, words, end) => {
  const { message } = getClientErrorPresentation(new ClientApiError('RATE_LIMITED', words, { words }));
  expect(message.split('\n\n').at(-1)).toMatch(end);
});

test('a service that gives no reason isn’t quoted', () => {
  // A status without `words` marks the message as the app's own, so it mustn't appear as a quote
  // from the service.
  const { message } = getClientErrorPresentation(new ClientApiError('BAD_REQUEST', '请求失败', { status: 400 }));
  expect(message).toMatch(/没有说明原因(?![^]*服务商返回)/);
});

test('the alert for a refused request with a picture is about the picture', () => {
  // "no" doesn't mention a picture, so the flag alone has to lead to this text.
  const error = new ClientApiError('BAD_REQUEST', 'no', { imageHint: true });
  expect(getClientErrorPresentation(error).message).toMatch(PICTURES);
});

test('who runs the model themselves reads how to have it read more', () => {
  const words = '5213 tokens, but context length of only 4096';
  const error = new ClientApiError('CONTEXT_TOO_LONG', words, { words });
  // Set on the finished error, as it isn't among the details given to the constructor. It replaces
  // the usual title and advice for this code, and the service's words still come last.
  error.isOwnMachine = true;
  const { title, message } = getClientErrorPresentation(error);
  expect([title, message]).toEqual(['上下文长度太小', expect.stringMatching(/Ollama：[^]*only 4096$/)]);
});

test('who runs the model themselves reads that it may not have started', () => {
  // Without `words` nothing has answered, so the message is given as the reason. The next test has
  // `words`, and these, not the status, choose the text about a model that failed to load.
  const error = new ClientApiError('UPSTREAM_UNAVAILABLE', '没有接受连接');
  error.isOwnMachine = true;
  const { title, message } = getClientErrorPresentation(error);
  expect([title, message]).toEqual(['模型没有回应', expect.stringMatching(/是不是开着[^]*没有接受连接$/)]);
});

test('who runs the model themselves reads that it didn’t fit, once its server has answered', () => {
  const words = 'model requires more system memory (5.6 GiB) than is available (3.1 GiB)';
  const error = new ClientApiError('UPSTREAM_UNAVAILABLE', words, { words, status: 500 });
  error.isOwnMachine = true;
  expect(getClientErrorPresentation(error).message).toMatch(/内存不够.*小一点的模型。\n\n服务商返回：model requires/);
});

test('who can’t get out to the web reads that alone, also with a model of their own', () => {
  // `isHere` is looked at before `isOwnMachine`; in the other order the user would be sent to
  // check a model program that has nothing to do with it.
  const error = new ClientApiError('UPSTREAM_UNAVAILABLE', '代理连不上。请打开它', { isHere: true });
  error.isOwnMachine = true;
  expect(getClientErrorPresentation(error)).toEqual({ title: '网络连接失败', message: '代理连不上。请打开它' });
});

test('who reads a provider’s words about blocked content also reads what they mean', () => {
  // The status tells the provider's check from a refusal by the model itself, whose message is
  // shown without this introduction.
  const error = new ClientApiError('MODEL_DECLINED', 'Content Exists Risk', {
    status: 400,
    words: 'Content Exists Risk',
  });
  const { message } = getClientErrorPresentation(error);
  expect(message).toMatch(/^服务商的内容审核没有通过：Content Exists Risk\n\n换个说法/);
});

test.each(['BAD_REQUEST', 'APP_KEY_MISSING'])(
  'the alert for a missing voice names it, whatever the code: %s',
  (code) => {
    // A gap other than the key is handled before the code is looked at, so both codes give the
    // same alert, with nothing added to the message.
    const error = new ClientApiError(code, '请先填音色', { gap: 'voice' });
    expect(getClientErrorPresentation(error)).toEqual({ title: '需要填音色', message: '请先填音色' });
  },
);

test('who has no service for chats yet reads where keys come from', () => {
  // No provider is passed as second argument, so the one in the error counts. Its kind adds the
  // paragraph about keys, and its empty id leaves out the way through the settings.
  const error = new ClientApiError('APP_KEY_MISSING', '先添加一家', { provider: { kind: 'chat', id: '' } });
  expect(getClientErrorPresentation(error).message).toMatch(/^先添加一家\n\nKey 在服务商的网站上申请/);
});

test('other errors are shown like a ClientApiError', () => {
  expect(getClientErrorPresentation(new Error('quota')).title).toBe('服务额度已耗尽');
  expect(getClientErrorPresentation(undefined).title).toBe('请求失败');
});

test.each(['APP_KEY_INVALID', 'BAD_REQUEST'])(
  'a service for speech input that speaks another format is told as such: %s',
  (code) => {
    // The two codes reach this sentence by different branches: for a refused key it is added to
    // the advice, for a bad request it takes the place of the usual causes. It ends the message
    // here because the error has no `words` to quote after it.
    const { message } = getClientErrorPresentation(new ClientApiError(code, 'no'), { kind: 'asr', id: '' });
    expect(message).toMatch(/Whisper 等别的接口用不了。$/);
  },
);
