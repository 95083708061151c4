/*
 * Checks what a chat call sends and reports, with the egress mocked so that nothing reaches a
 * provider. The helper `request` makes the call, checks its reply and hands back what the mock was
 * last given, for the tests to compare. One canned payload serves them all, and the mock is set
 * anew before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { requestChatJson } from '../platform/egress/index.ts';
import { freshSettings, type Settings } from '../state/settings/defaults.ts';
import { callChatAPI, mergeLeadingSystemMessages } from './call-chat.ts';
import { freshReplyInfo, type ChatCallOptions, type RequestMessage } from './types.ts';

vi.mock('../platform/egress/index.ts');

/**
 * Holds a reply in both shapes, `choices` for OpenAI's format and `content` for Anthropic's, so
 * that each row of the table below can read it.
 */
const payload = {
  choices: [{ message: { content: '好', reasoning: '想' }, finish_reason: 'stop' }],
  content: [{ type: 'text', text: '好' }],
};

beforeEach(() => {
  // The reset also drops the rejection that a test below leaves behind.
  vi.mocked(requestChatJson).mockReset().mockResolvedValue({ ok: true, status: 200, rawText: '', payload });
  vi.spyOn(console, 'info')
    .mockClear()
    .mockImplementation(() => {});
});

const system = (content: string): RequestMessage => ({ role: 'system', content });
const user: RequestMessage = { role: 'user', content: '你好' };

/** The request as the egress gets it. */
async function request(
  settings: Partial<Settings>,
  options?: ChatCallOptions,
): Promise<{ body: any; headers: object; timeoutMs?: number }> {
  expect(
    await callChatAPI([system('一'), system('二'), user], options, { ...freshSettings(), apiKey: 'key', ...settings }),
  ).toBe('好');
  const [, body, headers = {}, { timeoutMs } = {}] = vi.mocked(requestChatJson).mock.lastCall!;
  return { body, headers, timeoutMs };
}

// A limit of 0.4 goes out as 1, and 900 as 8001 for the model named with 8000. Anthropic gets 4096
// unasked, since its format needs a limit. A caller's 5 ms beats the thinking default, but not the
// patience with a local address.
test.each<[string, Partial<Settings>, ChatCallOptions, number | undefined, number]>([
  ['', {}, {}, undefined, 120_000],
  ['gemini', {}, { thinking: true, maxTokens: 0.4 }, 1, 300_000],
  ['Anthropic', {}, { thinking: true, timeoutMs: 5 }, 4096, 5],
  ['openai-compatible', { model: 'claude-thinking-8000' }, { maxTokens: 900 }, 8001, 120_000],
  ['', { baseUrl: 'http://127.0.0.1:11434/v1' }, { timeoutMs: 5 }, undefined, 1_800_000],
])('output limit and time-out: format %j, %j, %j', async (apiFormat, settings, options, limit, timeout) => {
  const { body, timeoutMs } = await request({ apiFormat, ...settings }, options);
  expect([body.max_tokens, timeoutMs]).toEqual([limit, timeout]);
  expect('system' in body).toBe(apiFormat === 'Anthropic');
});

test('only the roles of messages are logged, never their contents', async () => {
  await request({});
  // Three messages go in, but two are logged, since the system ones are merged first.
  expect(vi.mocked(console.info).mock.calls).toEqual([
    ['[Chat] openai-compatible 发送 2 条：system,user，输出上限 服务商默认'],
  ]);
});

test('a reused replyInfo holds only what the last call reported', async () => {
  const replyInfo = { ...freshReplyInfo(), toolsSkipped: true };
  await request({}, { replyInfo });
  expect(replyInfo).toEqual({
    ...freshReplyInfo(),
    finishReason: 'stop',
    reasoning: '想',
    service: 'api.deepseek.com',
  });
  // The record is cleared before sending, so a failed call can't leave the previous reply's values
  // in it.
  vi.mocked(requestChatJson).mockRejectedValue(new Error('offline'));
  await expect(request({}, { replyInfo })).rejects.toThrow('offline');
  expect(replyInfo).toEqual(freshReplyInfo());
});

test('leading system messages are merged into one', () => {
  const messages = [system('一'), system(' '), system(' 二 '), user, system('三')];
  // Blank texts drop out, the others keep their spaces, and a later system message stays in place.
  expect(mergeLeadingSystemMessages(messages)).toEqual([system('一\n\n 二 '), user, system('三')]);
  expect(mergeLeadingSystemMessages([system(''), system(' ')])).toEqual([system('')]);
  const single = [system('一'), user];
  expect(mergeLeadingSystemMessages(single)).toBe(single);
});
