import { expect, test } from 'vitest';
import { speech, type SpeechService } from '../../chat/services.ts';
import { turnEvents, type TurnNews } from '../../chat/turn/turn.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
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

test('a reply that is to appear with its voice is not typed out before', () => {
  speech.provide({} as SpeechService);
  state.settings = {
    ...freshSettings(),
    ttsProviders: [{ id: 't', name: '', apiFormat: 'openai-tts', baseUrl: '', model: '' }],
    chatProviderKeys: { t: 'sk' },
  };
  tell('three', { type: 'begin' });
  tell('three', { type: 'text', text: '晚上好' });
  const soFar = () => replySoFar(runningTurns('c').at(-1)!);
  expect(soFar()).toBe('晚上好');
  state.settings.replyDisplayMode = 'simultaneous';
  expect(soFar()).toBe('');
});
