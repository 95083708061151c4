import { expect, test } from 'vitest';
import { turnEvents, type TurnNews } from '../../chat/turn/turn.ts';
import { runningTurns, isUnanswered, replySoFar } from './live-turns.ts';

const tell = (messageId: string, news: TurnNews) => turnEvents.call({ conversationId: 'c', messageId, ...news });

test('turns that run side by side keep their words apart; a failed attempt leaves none', () => {
  tell('one', { type: 'begin' });
  tell('two', { type: 'begin' });
  tell('one', { type: 'text', text: '第一封' });
  tell('two', { type: 'text', text: '写坏了的' });
  tell('two', { type: 'notice', text: '正在自动重试…' });
  tell('one', { type: 'text', text: '信' });
  tell('two', { type: 'text', text: '第二封信' });
  expect(runningTurns('c').map(replySoFar)).toEqual(['第一封信', '第二封信']);
  expect(runningTurns('c').map(({ messageId }) => messageId)).toEqual(['one', 'two']);

  tell('one', { type: 'end', outcome: 'stopped', tools: false });
  expect(runningTurns('c').map(({ messageId }) => messageId)).toEqual(['two']);
  expect([isUnanswered('one'), isUnanswered('two')]).toEqual([true, false]);
  tell('one', { type: 'begin' });
  expect(isUnanswered('one')).toBe(false);
});
