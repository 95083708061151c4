import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyStore, values } from '../../../test/memory-store.ts';
import { pluginHost } from '../../platform/runtime.ts';
import { state } from '../../state/app-state.ts';
import { loadConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { callAI } from '../roleplay/call-ai.ts';
import { speech, type SpeakResult, type SpeechService } from '../services.ts';
import {
  activeReplyAborts,
  handleUserInput,
  pendingAutomaticVoiceMessageIds,
  stopAiReply,
  turnEvents,
} from './index.ts';

vi.mock('../roleplay/call-ai.ts');

const HELLO = 'こんにちは';

/** All that the user notices, in order. */
let course: string[];
let conversation: Conversation;
/** What the test's voice does once it is asked to speak. */
let play: (sound: () => void) => Promise<SpeakResult>;

const NOT_NEEDED = () => {
  throw new Error('The turn needs none of this');
};

const voice: SpeechService = {
  isTtsConfigured: () => true,
  getJapaneseVoiceText: ({ voiceJp = '' }) => voiceJp,
  ensureJapaneseVoiceText: NOT_NEEDED,
  buildMessageTtsCacheKey: (_, text, conversationId) => `${conversationId}/${text}`,
  async startVoicePlaybackOnce(_, text, onStart, { cacheKey, onEnd }) {
    course.push(`speaks ${text}`);
    expect(cacheKey).toBe(`c/${text}`);
    const result = await play(onStart);
    onEnd();
    return result;
  },
  ensureBuiltinMimoCloneSample: NOT_NEEDED,
  stopActiveVoicePlayback: async () => {},
  isVoiceCancellation: (error) => (error as Error).name === 'AbortError',
  voiceErrorSummary: (error) => (error as Error).message,
  markVoicePlaybackStarted: (_, seconds) => void course.push(`playing ${seconds} s`),
  setVoicePlaybackState: () => {},
  setMessageVoiceError: (_, text) => void course.push(text),
  clearMessageVoiceError: () => {},
};

let isVoiceMuted: () => boolean;
pluginHost.provide({ service: () => ({ isVoiceMuted }) });
turnEvents.add(({ type }) => void course.push(type));

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  vi.mocked(callAI).mockReset().mockResolvedValue(`你好。<voice_jp>${HELLO}</voice_jp>`);
  play = async (sound) => {
    await new Promise((later) => setTimeout(later));
    sound();
    return {};
  };
  isVoiceMuted = () => false;
  emptyStore();
  speech.provide(voice);
  course = [];
  conversation = { id: 'c', messages: [] };
  Object.assign(state, { conversations: [conversation], currentConversationId: 'c', settings: freshSettings() });
});
afterEach(() => void vi.restoreAllMocks());

async function say() {
  const message: ChatMessage = { id: 'u', role: 'user', text: '在吗', timestamp: '' };
  conversation.messages.push(message);
  await handleUserInput(message);
  await vi.waitUntil(() => pendingAutomaticVoiceMessageIds.size === 0);
}

const failing = (error: Error) => () => Promise.reject(error);
const stopped = new DOMException('', 'AbortError');
const NO_SOUND = '本次语音未能生成，已保留文字回复。';

test.each<[string, typeof play | null, string[], string[]]>([
  ['is heard', null, ['commit', 'end', 'playing 2 s'], ['voice', 'commit', 'playing 2 s', 'end']],
  ['never sounds', async () => ({}), ['commit', 'end', NO_SOUND], ['voice', 'commit', NO_SOUND, 'end']],
  ['is cancelled', async () => ({ cancelled: true }), ['commit', 'end'], ['voice', 'commit', 'end']],
  ['is stopped', failing(stopped), ['commit', 'end'], ['voice', 'commit', 'end']],
  [
    'fails',
    failing(new Error('忙')),
    ['commit', 'end', '语音生成失败：忙'],
    ['voice', 'commit', '语音生成失败：忙', 'end'],
  ],
])('a reply stands once, whatever becomes of its voice: it %s', async (_, voiceDoes, textFirst, simultaneous) => {
  play = voiceDoes ?? play;
  for (const [replyDisplayMode, expected] of Object.entries({ 'text-first': textFirst, simultaneous })) {
    course = [];
    conversation.messages = [];
    Object.assign(state.settings, { replyDisplayMode });
    await say();
    expect(course.filter((step) => !/^(begin|speaks)/.test(step))).toEqual(expected);
    expect(conversation.messages).toMatchObject([{ id: 'u' }, { text: '你好。', voiceJp: HELLO }]);
  }
});

test('waiting for its voice, a reply can’t be stopped any more', async () => {
  Object.assign(state.settings, { replyDisplayMode: 'simultaneous' });
  const leave = turnEvents.add(
    ({ type }) => void (type === 'voice' && course.push(`${activeReplyAborts.size} running`)),
  );
  await say();
  leave();
  expect(course).toContain('0 running');
});

const broken = () => {
  throw new Error('The plug-in is broken');
};
const NOTHING_TO_HEAR = '本次回复没有可播放的语音，已保留文字回复。';
test.each<[string, Partial<SpeechService> | null, string[]]>([
  ['there is no speech output', null, []],
  ['the persona is muted', { ensureJapaneseVoiceText: async () => ((isVoiceMuted = () => true), HELLO) }, []],
  [
    'the plug-in that shows the persona fails',
    { ensureJapaneseVoiceText: async () => ((isVoiceMuted = broken), HELLO) },
    [],
  ],
  ['the translation fails', { ensureJapaneseVoiceText: failing(new Error('忙')) }, [NOTHING_TO_HEAR]],
  ['the translation is no Japanese', { ensureJapaneseVoiceText: async () => '' }, [NOTHING_TO_HEAR]],
  ['the user stops the translation', { ensureJapaneseVoiceText: stopAtOnce }, []],
])('a reply stands without a voice when %s', async (_, service, reasons) => {
  vi.mocked(callAI).mockResolvedValue('你好。');
  speech.provide(service && { ...voice, ...service });
  for (const replyDisplayMode of ['text-first', 'simultaneous']) {
    course = [];
    Object.assign(state.settings, { replyDisplayMode });
    await say();
    expect(course.toSorted()).toEqual(['begin', 'commit', 'end', ...reasons].toSorted());
  }
});

function stopAtOnce(): Promise<never> {
  stopAiReply();
  return new Promise(() => {});
}

test('a translated script is spoken and kept', async () => {
  vi.mocked(callAI).mockResolvedValue('你好。');
  const ensureJapaneseVoiceText = async (message: ChatMessage) => {
    loadConversations(); // Another device has changed the list.
    return (message.voiceJp = HELLO);
  };
  speech.provide({ ...voice, ensureJapaneseVoiceText });
  await say();
  expect(course).toContain(`speaks ${HELLO}`);
  expect(JSON.parse(values.get('ostrel_open_conversations')!)).toMatchObject([{ messages: [{}, { voiceJp: HELLO }] }]);
});

test('in Chinese the reply itself is spoken', async () => {
  vi.mocked(callAI).mockResolvedValue('你好。');
  Object.assign(state.settings, { ttsLang: 'chinese' });
  await say();
  expect(course).toContain('speaks 你好。');
  expect(vi.mocked(callAI).mock.lastCall![1]).toMatchObject({ includeVoiceJp: false });
});
