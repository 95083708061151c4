import { expect, test } from 'vitest';
import { turnEvents, type TurnNews } from '../../chat/turn/turn.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { awaitedTurns, isUnanswered, knownTrace, replySoFar, turnTrace } from './live-turns.ts';

const tell = (messageId: string, news: TurnNews) => turnEvents.call({ conversationId: 'c', messageId, ...news });

test('turns that run side by side keep their words apart; a failed attempt leaves none', () => {
  tell('one', { type: 'begin' });
  tell('two', { type: 'begin' });
  tell('one', { type: 'text', text: '第一封' });
  tell('two', { type: 'text', text: '写坏了的' });
  tell('two', { type: 'notice', text: '正在自动重试…' });
  tell('one', { type: 'text', text: '信' });
  tell('two', { type: 'text', text: '第二封信' });
  expect(awaitedTurns('c').map(replySoFar)).toEqual(['第一封信', '第二封信']);
  expect(awaitedTurns('c').map(({ messageId }) => messageId)).toEqual(['one', 'two']);

  tell('one', { type: 'end', outcome: 'stopped', tools: false });
  expect(awaitedTurns('c').map(({ messageId }) => messageId)).toEqual(['two']);
  expect([isUnanswered('one'), isUnanswered('two')]).toEqual([true, false]);
  tell('one', { type: 'begin' });
  expect(isUnanswered('one')).toBe(false);
});

test('the thoughts stay with the question, in the order in which they came', () => {
  const question: ChatMessage = { id: 'q', role: 'user', text: '赶得上吗？', timestamp: '' };
  const reply: ChatMessage = { id: 'r', role: 'ai', text: '赶得上。', timestamp: '' };
  const conversation: Conversation = { id: 'c', messages: [question, reply] };
  tell('q', { type: 'begin' });
  tell('q', { type: 'reasoning', text: '\n\n 先查', phase: 1 });
  tell('q', { type: 'reasoning', text: ' 时刻表', phase: 1 });
  tell('q', { type: 'phase', phase: { index: 1, title: '旁白', text: '她翻开本子。', state: 'ok' } });
  tell('q', { type: 'reasoning', text: '来得及', phase: 2 });
  tell('q', { type: 'commit', message: reply, conversation });
  tell('q', { type: 'end', outcome: 'replied', tools: false });

  expect(isUnanswered('q')).toBe(false);
  const stored = JSON.parse(JSON.stringify(question.turnTrace));
  expect(stored).toMatchObject({ done: true, reasoning: '\n\n 先查 时刻表来得及', tools: [] });
  expect(stored.timeline).toMatchObject([
    { kind: 'reasoning', id: 'think-1', phase: 1, text: '先查 时刻表' },
    { kind: 'phase', id: 'phase-2', ref: { title: '旁白', text: '她翻开本子。' } },
    { kind: 'reasoning', id: 'think-3', phase: 2, text: '来得及' },
  ]);
});

test('of turns long past only their messages tell, however long the page stays open', () => {
  const messages: ChatMessage[] = Array.from({ length: 200 }, (_, at) => ({
    id: `m${at}`,
    role: 'user',
    text: '',
    timestamp: '',
  }));
  const conversation: Conversation = { id: 'c', messages };
  tell('slow', { type: 'begin' });
  for (const message of messages) {
    tell(message.id, { type: 'begin' });
    tell(message.id, { type: 'reasoning', text: message.id });
    tell(message.id, { type: 'commit', message, conversation });
    tell(message.id, { type: 'end', outcome: 'replied', tools: false });
  }
  expect(messages.map(turnTrace).map((trace) => trace?.reasoning)).toEqual(messages.map(({ id }) => id));
  expect(messages.filter(({ id }) => knownTrace(id)).length).toBeLessThan(100);
  expect([knownTrace('m199'), knownTrace('slow')]).not.toContain(null);
});
