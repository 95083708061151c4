/*
 * Puts made-up log lines and sayings through `asSaid` and `hideTalk` and compares the messages
 * that come out. Two tables try single lines: in the first, quoted words shrink to a mark with
 * their length; in the second, the line must come out unchanged. The last test gives several lines
 * of different times, because there the order of logging and saying decides.
 */
import { expect, test } from 'vitest';
import { quoteTalk } from '../../common/log-quotations.ts';
import type { LogEntry } from '../../common/protocol/log.ts';
import { asSaid, hideTalk, type Saying } from './hide.ts';

const at = Date.UTC(2025, 2, 14);
const entry = (message: string, ts = at): LogEntry => ({
  ts,
  seq: ts,
  level: 'ERROR',
  tag: 'Provider',
  loc: '',
  message,
});
/**
 * By default this is one second before the line, so time doesn't keep the words readable. That
 * takes a saying more than five seconds after the line.
 */
const said = (text: string, time = at - 1000): Saying => ({ text, time });
const hide = (entries: LogEntry[], ...sayings: Saying[]) => hideTalk(entries, [asSaid(sayings)]);
const hidden = async (line: string, ...sayings: Saying[]) => (await hide([entry(line)], ...sayings))[0]!.message;

const LONG = '昨天我去医院检查，医生说我怀孕了。我还没有告诉他，你说该怎么开口？';

// The length runs from the first hidden word to the last, with all between them: in the JSON row 4
// letters, 。, the two characters of the escape and 3 letters make 10, and the final ？ stays. Rows
// with an empty saying are hidden by their marks alone.
test.for<[kind: string, said: string, line: string, left: string]>([
  ['a short message', '我怀孕了', 'HTTP 400: 我怀孕了 is not allowed', 'HTTP 400: 〔对话 4 字〕 is not allowed'],
  ['a short message in English', 'I am pregnant!', 'input I am pregnant refused', 'input 〔对话 13 字〕 refused'],
  ['a single word', '怀孕', '敏感词："怀孕"，请修改', '敏感词："〔对话 2 字〕"，请修改'],
  ['a word of a sentence', LONG, '敏感词："怀孕！"', '敏感词："〔对话 2 字〕！"'],
  ['some words of a sentence', 'I could kill my boss today', 'flagged "kill my boss"', 'flagged "〔对话 12 字〕"'],
  ['a telephone number', '打13800138000找我', "input '13800138000' refused", "input '〔对话 11 字〕' refused"],
  ['a sentence of a message', LONG, '违规内容：我还没有告诉他', '违规内容：〔对话 7 字〕'],
  ['a message that was cut', LONG, `{"input":"${LONG.slice(3, 22)}`, '{"input":"〔对话 19 字〕'],
  [
    'a whole message in JSON',
    '我怀孕了。\n怎么办？',
    String.raw`{"content":"我怀孕了。\n怎么办？"}`,
    '{"content":"〔对话 10 字〕？"}',
  ],
  ['escaped letters', '我怀孕了', String.raw`{"q":"\u6211\u6000\u5b55\u4e86"}`, '{"q":"〔对话 4 字〕"}'],
  [
    'an address',
    '我怀孕了',
    'GET https://host/?q=%E6%88%91%E6%80%80%E5%AD%95%E4%BA%86',
    'GET https://host/?q=〔对话 4 字〕',
  ],
  ['marked words', '', `原始返回: ${quoteTalk('『她』怀孕了')}，重试`, '原始返回: 〔对话 6 字〕，重试'],
  ['marked words that were cut', '', quoteTalk('她怀孕了').slice(0, -1), '〔对话 4 字〕'],
])('%s leaves only its length', async ([, text, line, left]) => {
  expect(await hidden(line, said(text))).toBe(left);
});

// The rows stay readable for different reasons: "error" is a member's name in JSON, 连接失败 continues
// the ideographs before it, and 请求太多 is just the beginning of a longer part that the user said.
test.each([
  ['error', '{"error":{"message":"Rate limit reached"}}'],
  ['好的', '好的模型都在忙，请稍后再试'],
  ['message', 'a message of 12 letters'],
  ['帮我换成 gpt-5-mini 吧', 'HTTP 404: The model "gpt-5-mini" does not exist'],
  ['连接失败', '实时同步连接失败（不影响本地读写）'],
  [
    '看看这个：\n[09:30:05.042] [Provider] [ERRO] HTTP 400: max_tokens is too large: 9999',
    'HTTP 400: max_tokens is too large: 9999',
  ],
  ['请求太多是什么意思？', 'HTTP 429: 请求太多，请稍后再试'],
])('who has said "%s" still reads %s', async (text, line) => {
  expect(await hidden(line, said(text))).toBe(line);
});

test('an error that the user has asked about stays readable, also when it comes again', async () => {
  const error = 'HTTP 402: Insufficient balance, please top up your account first';
  const lines = [entry(error, at + 120_000), entry(error, at + 60_000), entry(error)];
  // The error doesn't begin its line here, so `asSaid` keeps it as said. It stays readable because
  // the oldest line is 30 seconds older than the message: `wasSaid` then forgets its phrases
  // before later lines are checked.
  const messages = [said('我怀孕了', at + 30_000), said(`这是什么意思？${error}`, at + 30_000)];
  expect(await hide(lines, ...messages)).toEqual(lines);
  expect((await hide([entry(`${error} 我怀孕了`, at + 90_000), ...lines], ...messages))[0]!.message).toBe(
    `${error} 〔对话 4 字〕`,
  );
});
