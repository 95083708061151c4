/*
 * Drives the running turns through the same event port that real turns use, then reads them back
 * as a screen would. The turns live in the module and carry over from one test to the next, so the
 * message ids differ between tests. The rest checks the pure helpers: what of a half-written reply
 * may be shown, and how fast it is typed out.
 */
import { expect, test } from 'vitest';
import { speech, type SpeechService } from '../../chat/services.ts';
import { turnEvents, type TurnNews } from '../../chat/turn/turn.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import {
  isUnanswered,
  nextRevealedLength,
  replySoFar,
  runningTurns,
  sanitizeStreamingPreviewText,
} from './live-turns.ts';

const tell = (messageId: string, news: TurnNews) => turnEvents.call({ conversationId: 'c', messageId, ...news });

test('turns that run side by side keep their words apart; a failed attempt leaves none', () => {
  tell('one', { type: 'begin' });
  tell('two', { type: 'begin' });
  tell('one', { type: 'text', text: '第一封' });
  tell('two', { type: 'text', text: '写坏了的' });
  // A notice empties the text streamed so far, so the words of the failed attempt are gone before
  // the second one writes.
  tell('two', { type: 'notice', text: '正在自动重试…' });
  tell('one', { type: 'text', text: '信' });
  tell('two', { type: 'text', text: '第二封信' });
  expect(runningTurns('c').map(replySoFar)).toEqual(['第一封信', '第二封信']);
  expect(runningTurns('c').map(({ messageId }) => messageId)).toEqual(['one', 'two']);

  tell('one', { type: 'end', outcome: 'stopped', tools: false });
  expect(runningTurns('c').map(({ messageId }) => messageId)).toEqual(['two']);
  // Turn one ended without a commit, which leaves its message unanswered; turn two is still
  // running, so it has no mark.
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
  // Turn two of the first test was not ended and is still in the list; the newest turn stands
  // last.
  const soFar = () => replySoFar(runningTurns('c').at(-1)!);
  expect(soFar()).toBe('晚上好');
  // The mode is read at each call, so a turn that already runs hides its text at once.
  state.settings.replyDisplayMode = 'simultaneous';
  expect(soFar()).toBe('');
});

test.each([
  ['plain words', '雨停了。\n\n走吧。', '雨停了。\n\n走吧。'],
  ['a tag', '[表情:微笑]你来了。[动作：挥手]', '你来了。'],
  ['a tag that is still open', '你来了。[动作:把灯', '你来了。'],
  ['a bracket that is no tag', '[备注] 表情: 无 <3', '[备注] 表情: 无 <3'],
  ['a voice script over several lines', '你好。<VOICE_JP>こんにち\nは。</voice_jp>走吧。', '你好。走吧。'],
  ['a voice script that is still open', '你好。<voice_jp>こんに', '你好。'],
  ['thoughts of a model that writes them into its reply', '<think>她会问什么？</think>\n你好。', '你好。'],
  ['nothing but thoughts', '<think>她会问', ''],
  ['a scene', '<scene>书房，夜</scene>\n你好。', '你好。'],
  ['a scene whose closing marker is on its way', '你好。<scene>书房</sce', '你好。'],
  ['the first piece of a marker', '你好。<voi', '你好。'],
  ['the first piece of a tag', '你好。[表', '你好。'],
  ['the same in wide brackets', '你好。【表', '你好。'],
  ['a call that the model writes as text', '你好。<tool_call>{"name":"save_file","argu', '你好。'],
  ['a day copied from the dialogue', '〔以下说于2026年8月8日星期六〕\n早。〔笑〕', '早。〔笑〕'],
  ['such a day on its way', '〔以下说于2026年8月', ''],
  ['its first piece', '早。\n〔以下', '早。'],
  ['the time, copied and on its way', '〔此刻是2026年8月8日星期六 09:00〕\n早。\n〔此刻', '早。'],
])('the preview shows %s as it should', (_, written, shown) => {
  expect(sanitizeStreamingPreviewText(written)).toBe(shown);
});

test('no word appears and vanishes again while a tag is arriving', () => {
  const reply =
    '看[图]。[操作:保存文件 a.md|- [x] 一 [[动作:挥手] 二]]好，[操作:电脑命令 grep "[^]]*" a; echo "]"]“好”了。[表情:"哈]\n走吧 [';
  // Cuts the reply after its first character, its second and so on, as if it arrived one character
  // at a time.
  const steps = Array.from(reply, (_, end) => sanitizeStreamingPreviewText(reply.slice(0, end + 1)));
  // Each preview must begin with the one before it. The first has no predecessor and is compared
  // with the empty text.
  for (const [i, shown] of steps.entries()) expect(shown.startsWith(steps[i - 1] ?? '')).toBe(true);
  expect(steps.at(-1)).toBe('看[图]。好，“好”了。\n走吧');
});

test('a long hostile text costs no time', () => {
  // CPU time is counted in microseconds, hence the division to get milliseconds. Unlike clock
  // time, it doesn't grow while the process waits for its turn.
  const start = process.cpuUsage();
  // Openers that are not closed, 20,000 times over: a pattern that searched to the end from each
  // of them would take quadratic time.
  for (const piece of ['<voice_jp>', '[表情:', '[表情:[]', ' "[', '<scene>', '<think>[think]'])
    sanitizeStreamingPreviewText(piece.repeat(20_000));
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});

test('a burst of text is typed out fast at first, then ever slower, to its last character', () => {
  const steps: number[] = [];
  for (let revealed = 0; revealed < 80;) {
    const next = nextRevealedLength(revealed, 80);
    steps.push(next - revealed);
    revealed = next;
  }
  // An eighth of the rest, rounded up: 80 gives 10, 70 gives 9, 61 gives 8 and 53 gives 7.
  expect(steps.slice(0, 4)).toEqual([10, 9, 8, 7]);
  // With eight or fewer characters left the step is one, so the loop reaches 80 exactly.
  expect(steps.at(-1)).toBe(1);
  expect(nextRevealedLength(30, 12)).toBe(12); // the text became shorter, because a tag in it was closed
});
