/*
 * Runs the impression request against the real app state, with the chat call and the memory
 * replaced by doubles. Each test starts from the same profile, card, one-message conversation and
 * model answer, then changes what it needs. The checks cover the messages sent, the result
 * returned and the impression left in the profile.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { provideMemory } from '../../test/services.ts';
import { callChatAPI } from '../providers/call-chat.ts';
import { state } from '../state/app-state.ts';
import type { ChatMessage } from '../state/records.ts';
import { requestUserImpression } from './impression.ts';

// Vitest lifts this above the imports, so the module under test gets the same double.
vi.mock('../providers/call-chat.ts', () => ({ callChatAPI: vi.fn() }));

const model = vi.mocked(callChatAPI);

/**
 * The text doubles as the id, so messages need different texts to have different ids.
 */
const said = (role: ChatMessage['role'], text: string, hidden = false): ChatMessage => {
  return { id: text, role, text, timestamp: '', hidden };
};

function talk(...messages: ChatMessage[]) {
  state.conversations = [{ id: 'c', messages, cardId: 'bound' }];
  state.currentConversationId = 'c';
}

beforeEach(() => {
  vi.stubGlobal('location', new URL('file:///index.html'));
  state.userProfile = { name: '', avatar: '', impression: '旧印象' };
  state.characterCards = [
    { id: 'bound', name: '阿澈', title: '', worldSetting: '', characterPrompt: '', greeting: '' },
  ];
  talk(said('user', '你好'));
  provideMemory();
  // The reset also drops recorded calls and queued answers; without it the call count and
  // `mock.calls[0]` would depend on earlier tests.
  model.mockReset().mockResolvedValue('话少；爱猫');
});

test('the request holds the persona’s card, the task, the memories, the conversation and the question', async () => {
  state.userProfile.name = '小林';
  // Of 43 messages one is hidden, which leaves 42. The newest 40 begin with 第2句, and the closing
  // question makes 41.
  talk(
    ...Array.from({ length: 41 }, (_, i) => said('user', `第${i}句`)),
    said('ai', '操作结果', true),
    said('ai', '嗯。'),
  );
  provideMemory({ formatMemoryForPrompt: (days) => `最近 ${days} 天` });
  expect(await requestUserImpression()).toEqual({ ok: true });

  const [messages] = model.mock.calls[0]!;
  const task = messages.findIndex(({ content }) => String(content).startsWith('# 任务：写下你对「小林」的印象\n'));
  expect(messages.slice(0, task).some(({ content }) => String(content).includes('角色名：阿澈'))).toBe(true);
  const [, memories, ...dialogue] = messages.slice(task);
  expect(memories).toEqual({ role: 'system', content: '# 你的既有记忆\n最近 2 天' });
  expect(dialogue).toHaveLength(41);
  expect(dialogue[0]).toEqual({ role: 'user', content: '第2句' });
  expect(dialogue.slice(-2)).toEqual([
    { role: 'assistant', content: '嗯。' },
    { role: 'user', content: '（请现在写下你对「小林」的印象）' },
  ]);
});

// The cases in turn: nested marks go from both ends, a mark inside the text stays though its
// partner at the start is gone, and 130 characters are cut to 120.
test.each([
  ['「『话少；爱猫』」\n', '话少；爱猫'],
  ['"认真"的人', '认真"的人'],
  ['猫'.repeat(130), '猫'.repeat(120)],
])('the reply %j is cleaned up', async (reply, impression) => {
  model.mockResolvedValue(reply);
  expect(await requestUserImpression()).toEqual({ ok: true });
  expect(state.userProfile.impression).toBe(impression);
});

test('after a failure the old impression stays', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Only a blank is left between the marks, so there is a reply but no impression.
  model.mockResolvedValueOnce('「 」');
  expect(await requestUserImpression()).toEqual({ ok: false, reason: 'parse-fail' });
  model.mockRejectedValueOnce(new Error('503'));
  expect(await requestUserImpression()).toEqual({ ok: false, reason: 'error' });
  // A hidden message is no material. The request ends before the model is asked, hence two calls
  // for three attempts.
  talk(said('ai', '后台记录', true));
  expect(await requestUserImpression()).toEqual({ ok: false, reason: 'empty' });
  expect(model).toHaveBeenCalledTimes(2);
  expect(state.userProfile.impression).toBe('旧印象');
  warn.mockRestore();
});

test('one request runs at a time, and its reply goes into the profile that is current by then', async () => {
  // The promise runs its executor at once, so `answer` already settles it when the request starts.
  let answer = (_reply: string) => {};
  model.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const running = requestUserImpression();
  expect(await requestUserImpression()).toEqual({ ok: false, reason: 'busy' });
  // Replaces the whole object while the reply is pending; an impression written to the old object
  // would be lost.
  state.userProfile = { name: '新名字', avatar: '', impression: '' };
  answer('话少');
  await running;
  expect(state.userProfile).toEqual({ name: '新名字', avatar: '', impression: '话少' });
  expect(state.userImpressionRunning).toBe(false);
});
