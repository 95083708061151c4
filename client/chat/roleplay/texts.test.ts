import { afterEach, expect, test, vi } from 'vitest';
import { state } from '../../state/app-state.ts';
import { withChatDeadline } from './deadline.ts';
import { extractReplyTags } from './reply-tags.ts';
import { chatSamplingOpts } from './sampling.ts';
import { closeVoiceScript, splitVoiceReply } from './voice-script.ts';

afterEach(() => void vi.useRealTimers());

test.each([
  ['no script', ' 你好 ', '你好', ''],
  ['a script', '你好\n<VOICE_JP>\nこんにちは\nね\n</voice_jp> [表情:微笑]', '你好\n [表情:微笑]', 'こんにちは\nね'],
  ['a script after each part', '早。<voice_jp>おはよう</voice_jp>\n走吧。<voice_jp>行こう</voice_jp>', '早。\n走吧。', 'おはよう\n行こう'],
  ['a script that is not Japanese', '你好<voice_jp>你好</voice_jp>', '你好', ''],
  ['an empty script', '你好<voice_jp></voice_jp>', '你好', ''],
  ['a script that was cut off', '你好<voice_jp>こんに', '你好', 'こんに'],
  ['nothing but a script', '<voice_jp>こんにちは</voice_jp>', 'こんにちは', 'こんにちは'],
])('a reply with %s', (_, text, displayText, voiceJp) => {
  expect(splitVoiceReply(text)).toEqual({ displayText, voiceJp });
  expect(splitVoiceReply(`${closeVoiceScript(text)}\n[任务:明天]`).voiceJp).toBe(voiceJp);
});

test('the tags of a reply', () => {
  const text = '[任务:每天 09:00 喝水] <Scene>卧室</Scene> [操作记录] [动作:挥\n手] <scene>一\n二</scene> [表情：微笑][表情:]';
  expect(extractReplyTags(text)).toBe('[表情：微笑] [表情:] [任务:每天 09:00 喝水] <Scene>卧室</Scene>');
  expect(extractReplyTags('你好')).toBe('');
});

test('sampling is left to the provider unless the user chose it', () => {
  Object.assign(state.settings, { optTemperature: 3, optTopP: 0 });
  expect(chatSamplingOpts()).toEqual({ topP: 0 });
});

test('a request that took too long is given up and aborted', async () => {
  vi.useFakeTimers();
  let request: AbortSignal | undefined;
  const endless = (signal: AbortSignal) => {
    request = signal;
    return new Promise<string>((_, fail) => signal.addEventListener('abort', () => fail(new DOMException('', 'AbortError'))));
  };
  const outcome = expect(withChatDeadline(endless, 150_000)).rejects.toMatchObject({
    name: 'Error',
    code: 'REQUEST_TIMEOUT_HARD',
    message: '对话请求超过 3 分钟没有返回，已停止等待。',
  });
  await vi.advanceTimersByTimeAsync(149_999);
  expect(request!.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  await outcome;
  expect(request!.aborted).toBe(true);

  const turn = new AbortController();
  const stopped = expect(withChatDeadline(endless, 1000, turn.signal)).rejects.toMatchObject({ name: 'AbortError' });
  turn.abort();
  await stopped;
  expect(vi.getTimerCount()).toBe(0);
});
