/*
 * Asks for speech at faked services that refuse, and checks what the user gets: the error's
 * message, and the field that needs a change. A test hands its answer to `vendors`, calls
 * `generateTtsAudio`, and compares the rejected error. Advice known for a code comes first, then
 * the service's own words, then a guess from the HTTP status. The settings and the date are shared
 * state, set again before each test, since OpenAI's refusals depend on the day.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, type Answer } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { ADDRESSES } from '../../../common/services.ts';
import type { ClientApiError } from '../../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../../base/errors/presentation.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { generateTtsAudio } from './output.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
vi.spyOn(console, 'error').mockImplementation(() => {});
const vendors = fakeVendors();
beforeEach(() => {
  // OpenAI still speaks.
  vi.setSystemTime('2027-01-05');
  // The key is stored under `p`, the id that the providers below carry.
  state.settings = { ...freshSettings(), chatProviderKeys: { p: 'sk' } };
});
// Without fake timers, `setSystemTime` replaces only the date, so real waits go on working. This
// brings the real date back.
afterEach(() => vi.useRealTimers());

/** What the user reads, and the field to which a button leads. */
async function refusalOf(apiFormat: string, baseUrl: string, answer: Answer) {
  vendors.answer(answer);
  const asked = generateTtsAudio('你好', { id: 'p', name: '', apiFormat, baseUrl, model: '', voice: 'v' });
  // Speech instead of a refusal fails the test: `unreachable` throws in the first handler, and the
  // second one doesn't catch that.
  const { message, field } = await asked.then<ClientApiError>(
    () => expect.unreachable(),
    (error) => error,
  );
  return [message, field];
}

const minimax = (status_code: number, status_msg: string) => json({ base_resp: { status_code, status_msg } });

// 2013 has no entry in `ADVICE`, so the service's own words come through. In the last row the list
// of voices decides, before any code is looked up: the text between the brackets is copied into
// the advice.
test.each<[string, Answer, string, string | null]>([
  ['minimax', minimax(2054, 'voice id not exist'), '这个账号里没有这个音色', 'voice'],
  ['minimax', minimax(2049, 'invalid api key'), 'https://api.minimax.io/v1', 'key'],
  ['minimax', minimax(2056, 'Token Plan usage limit reached'), '请过一会儿再试', null],
  ['minimax', minimax(2013, 'invalid params'), 'invalid params', null],
  [
    'dashscope',
    json({ code: 'AllocationQuota.FreeTierOnly', message: 'The free tier of the model has been exhausted.' }, 403),
    '在百炼控制台关掉',
    null,
  ],
  [
    'mimo',
    json(
      {
        error: {
          code: '400',
          message: 'Param Incorrect',
          param: 'Unknown voice: v. Available voices: [mimo_default, 冰糖, Mia]',
          type: '',
        },
      },
      400,
    ),
    '没有这个音色。可以填：mimo_default, 冰糖, Mia',
    'voice',
  ],
])('%s: the user reads what to do, and is led there', async (format, answer, text, field) => {
  expect(await refusalOf(format, '', answer)).toEqual([expect.stringContaining(text), field]);
});

// The first row has advice of its own. The second has none, so the refusal is kept as the cause
// and its meaning is explained.
test.each([
  ['minimax', '', minimax(2054, 'voice id not exist'), /^这个账号里没有这个音色/],
  ['openai-tts', `${ADDRESSES.openai}/v1`, json({ error: { message: 'Incorrect API key' } }, 401), /^当前 Key 错误/],
])('%s: below what to do, the alert quotes the service', async (apiFormat, baseUrl, answer, advice) => {
  vendors.answer(answer);
  const provider = { id: 'p', name: '', apiFormat, baseUrl, model: '', voice: 'v' };
  const { message } = getClientErrorPresentation(await generateTtsAudio('你好', provider).catch((error) => error));
  expect(message).toMatch(advice);
  expect(message).toMatch(/\n\n服务商返回：(voice id not exist|Incorrect API key)$/);
});

/**
 * Neither answer gives a reason that could be quoted, so `likelyCause` has to supply the text from
 * the status.
 */
const unexplained: Answer = (_, response) => void response.writeHead(400).end();
const nothingThere: Answer = (_, response) =>
  void response.writeHead(404, { 'content-type': 'text/html' }).end('<title>404 Not Found</title>');

// A 404 leads to the address. Only an address whose service has a template of its own, as MiMo's
// does, also gets that template's name.
test.each<[string, Answer, string, string | null]>([
  [
    ADDRESSES.openai,
    json({ error: { message: 'Incorrect API key provided' } }, 401),
    '（HTTP 401）：Incorrect API',
    'key',
  ],
  [
    ADDRESSES.siliconflow,
    json({ code: 20012, message: 'Model does not exist.', data: null }, 400),
    '：Model does',
    'model',
  ],
  [ADDRESSES.siliconflow, unexplained, '（HTTP 400）：多半是模型名或音色不对', null],
  [ADDRESSES.groq, json({ detail: 'Not Found' }, 404), '（HTTP 404）：这个地址没有 /audio/speech 接口', 'baseUrl'],
  [ADDRESSES.mimo, nothingThere, '选「MiMo TTS（小米）」', 'baseUrl'],
])(
  'an OpenAI-compatible service, %s, is quoted, or else its status explained',
  async (address, answer, text, field) => {
    expect(await refusalOf('openai-tts', `${address}/v1`, answer)).toEqual([expect.stringContaining(text), field]);
  },
);

test('whoever still asks OpenAI after the end reads where to go', async () => {
  const gone = json({ error: { message: 'The model `tts-1` does not exist', code: 'model_not_found' } }, 404);
  expect(await refusalOf('openai-tts', '', gone)).toEqual([expect.stringContaining('`tts-1` does not exist'), 'model']);
  // The same answer now reads differently, because the end of the service is checked before the
  // refusal's words. An empty address counts as OpenAI's.
  vi.setSystemTime(new Date('2027-01-06'));
  const [message, field] = await refusalOf('openai-tts', '', gone);
  expect([message, field]).toEqual([expect.stringContaining('OpenAI 已停用语音接口。请换成别家'), 'baseUrl']);
  // The line under a message is cut there.
  expect(message!.length).toBeLessThanOrEqual(80);
});
