import { expect, test } from 'vitest';
import type { RequestMessage, RequestToolCall } from '../../providers/types.ts';
import type { ChatMessage, ToolCall } from '../../state/records.ts';
import { buildRoleplayUserContent, getRecentHistoryMessages } from './dialogue.ts';

const stored = (role: ChatMessage['role'], text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: '',
  timestamp: '',
  role,
  text,
  ...more,
});
const call = (id: string): ToolCall => ({ id, name: 'look', args: {}, badArgs: false, raw: '{"a": 1}' });
const brokenCall: ToolCall = { ...call('a'), badArgs: true, raw: '{"a' };
const calling = (...toolCalls: ToolCall[]) => stored('ai', '', { hidden: true, toolCalls });
const result = (toolCallId: string) => stored('tool', 'seen', { hidden: true, toolCallId });

const user = (content: string): RequestMessage => ({ role: 'user', content });
const persona = (content: string): RequestMessage => ({ role: 'assistant', content });
const sentCall = (id: string, args = '{"a": 1}'): RequestToolCall => ({
  id,
  type: 'function',
  function: { name: 'look', arguments: args },
});
const sentCalling = (...calls: RequestToolCall[]): RequestMessage => ({
  role: 'assistant',
  content: ' ',
  tool_calls: calls,
});
const sentResult = (id: string): RequestMessage => ({ role: 'tool', tool_call_id: id, content: 'seen' });
const observed = (text: string) =>
  user(`【系统内部观察结果（不是用户发言）；只当判断下一步的依据，绝不要复述或转述给用户】\n${text}`);

const lines = (from: number, to: number) => Array.from({ length: to - from }, (_, at) => `line ${from + at}`);

test.each<[string, ChatMessage[], RequestMessage[]]>([
  ['the message being answered goes out on its own', [stored('user', 'now')], []],
  ['other words for it leave it in place', [stored('user', 'now, with a picture')], [user('now, with a picture')]],
  ['the same words said earlier stay', [stored('user', 'now'), stored('ai', 'yes')], [user('now'), persona('yes')]],
  [
    'twelve messages before the one being answered',
    [...lines(0, 14), 'now'].map((text) => stored('user', text)),
    lines(2, 14).map(user),
  ],
  ['a picture that came without words', [stored('user', ''), stored('ai', 'a cat')], [user(' '), persona('a cat')]],
  [
    'thoughts are left out',
    [stored('ai', '<think>hm</think>'), stored('ai', '<think>hm</think> well')],
    [persona(' '), persona('well')],
  ],
  [
    'what an operation brought is no word of the persona',
    [stored('ai', 'saved', { hidden: true }), stored('ai', '【AI 操作结果】\nfailed')],
    [observed('saved'), observed('【AI 操作结果】\nfailed')],
  ],
  [
    'calls with their results',
    [calling(call('a'), call('b')), result('a'), result('b')],
    [sentCalling(sentCall('a'), sentCall('b')), sentResult('a'), sentResult('b')],
  ],
  [
    'a call whose arguments broke off',
    [calling(brokenCall), result('a')],
    [sentCalling(sentCall('a', '{}')), sentResult('a')],
  ],
  ['a call without a result', [calling(call('a')), stored('user', 'hello?')], [persona(' '), user('hello?')]],
  [
    'one call of two without a result',
    [calling(call('a'), call('b')), result('b')],
    [sentCalling(sentCall('b')), sentResult('b')],
  ],
  [
    'a result that came after the user had written again',
    [calling(call('a'), call('b')), result('a'), stored('user', 'hello?'), result('b')],
    [sentCalling(sentCall('a'), sentCall('b')), sentResult('a'), sentResult('b'), user('hello?')],
  ],
  [
    'what was said before a long task',
    [stored('user', 'sort my files'), ...Array.from({ length: 20 }, () => [calling(call('a')), result('a')]).flat()],
    [user('sort my files'), ...Array.from({ length: 6 }, () => [sentCalling(sentCall('a')), sentResult('a')]).flat()],
  ],
  [
    'a result whose call is gone, before a call of the same id',
    [result('a'), calling(call('a')), result('a')],
    [observed('seen'), sentCalling(sentCall('a')), sentResult('a')],
  ],
  [
    'all results of a reply that called many tools',
    [calling(...lines(0, 15).map(call)), ...lines(0, 15).map(result), stored('ai', 'done')],
    [sentCalling(...lines(0, 15).map((id) => sentCall(id))), ...lines(0, 15).map(sentResult), persona('done')],
  ],
])('history: %s', (_, messages, sent) => {
  expect(getRecentHistoryMessages('now', { id: '', messages })).toEqual(sent);
});

test('history: the message being answered is left out even when newer ones exist', () => {
  const messages = [stored('user', 'now'), stored('user', 'and then')];
  expect(getRecentHistoryMessages('now', { id: '', messages }, messages[0])).toEqual([user('and then')]);
});

test('history: the newest results are whole, and of earlier ones the beginning stays', () => {
  const file = '字'.repeat(50_000);
  const results = Array.from({ length: 6 }, () => stored('ai', file, { hidden: true }));
  const sent = getRecentHistoryMessages('now', { id: '', messages: [stored('user', file), ...results] });
  expect(sent.map(({ content }) => Math.round(content!.length / 1000))).toEqual([50, 0, 0, 0, 0, 10, 50]);
  expect(sent[1]!.content).toMatch(/字…（较早的结果/);
});

test('a picture without words gets a default text', () => {
  const picture = 'data:image/png;base64,AAAA';
  expect(buildRoleplayUserContent(' look ', '')).toBe('look');
  expect(buildRoleplayUserContent(' ', picture)).toEqual([
    { type: 'text', text: '请观察这张图片，并以欧丝翠的身份自然回应。' },
    { type: 'image_url', image_url: { url: picture } },
  ]);
});
