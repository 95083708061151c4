/*
 * Follows replies from handleUserInput to their commit and their voice, with the model and the
 * speech service faked. Turn events and the steps of the fake voice land in one list, course, so
 * that a test can compare their order. Before each test the conversation, the settings, play and
 * isVoiceMuted are set anew, and a test overrides what it needs before it calls say. The last test
 * calls readReply directly.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { emptyStore, values } from '../../../test/memory-store.ts';
import { NO_PLUGINS, provideAgent } from '../../../test/services.ts';
import { leaving } from '../../platform/store/index.ts';
import { freshReplyInfo } from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { callAI } from '../roleplay/call-ai.ts';
import { agent, pluginHost, speech, type SpeechService } from '../services.ts';
import { handleUserInput } from './answer.ts';
import { isMessageShown, readReply } from './deliver.ts';
import { activeReplyAborts, turnEvents } from './turn.ts';

vi.mock('../roleplay/call-ai.ts');

/** All that the user notices, in its order. */
let course: string[];
let conversation: Conversation;
/** What the fake voice does when it is asked to speak. */
let play: (sound: () => void) => Promise<void>;

const voice: SpeechService = {
  async speakMessage({ text }, _, onStart = () => {}) {
    course.push(`asked for ${text}`);
    await play(() => {
      // Noted before onStart runs, so a commit that the first sound triggers stands after it in
      // course.
      course.push('sounds');
      onStart();
    });
    course.push('silent');
  },
  stopActiveVoicePlayback() {},
  async untilSilent() {},
};

let isVoiceMuted: () => boolean;
// The service object is built at each call, so it picks up whatever isVoiceMuted a test has
// assigned since.
pluginHost.provide({ ...NO_PLUGINS, service: () => ({ isVoiceMuted }) });
// Added once for the whole file. It looks up course at each event, so a test may replace the list
// at any time.
turnEvents.add(({ type }) => void (type !== 'begin' && course.push(type)));

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  vi.mocked(callAI).mockReset().mockResolvedValue('你好。');
  play = async (sound) => {
    // The sound comes a timer later, as with a real voice. That leaves showWithVoice time to emit
    // its voice event first.
    await new Promise((later) => setTimeout(later));
    sound();
  };
  isVoiceMuted = () => false;
  emptyStore();
  speech.provide(voice);
  course = [];
  conversation = { id: 'c', messages: [] };
  const settings = {
    ...freshSettings(),
    ttsProviders: [{ id: 't', name: '', apiFormat: 'openai-tts', baseUrl: '', model: '' }],
    chatProviderKeys: { t: 'sk' },
  };
  // Assigned into the existing state object, because the modules under test hold that same object.
  Object.assign(state, { conversations: [conversation], currentConversationId: 'c', settings, voiceState: 'idle' });
});
afterEach(() => void vi.restoreAllMocks());

async function say(id = 'u') {
  const message: ChatMessage = { id, role: 'user', text: '在吗', timestamp: '' };
  conversation.messages.push(message);
  await handleUserInput(message);
}

test.each<[string, typeof play | null, string[], string[]]>([
  ['is heard', null, ['commit', 'asked for 你好。', 'end', 'sounds', 'silent'], ['sounds', 'commit', 'silent', 'end']],
  ['never sounds', async () => {}, ['commit', 'asked for 你好。', 'silent', 'end'], ['silent', 'commit', 'end']],
])('a reply stands, whatever becomes of its voice: it %s', async (_, voiceDoes, textFirst, simultaneous) => {
  play = voiceDoes ?? play;
  await say();
  // In text-first mode the turn ends without waiting for the voice, so say may return before the
  // speech is over.
  await vi.waitUntil(() => course.includes('silent'));
  expect(course).toEqual(textFirst);

  // The second half runs in the same test, without another beforeEach, so the list and the
  // messages are emptied by hand.
  course = [];
  conversation.messages = [];
  Object.assign(state.settings, { replyDisplayMode: 'simultaneous' });
  await say();
  expect(course).toEqual(['asked for 你好。', 'voice', ...simultaneous]);
  expect(conversation.messages).toMatchObject([{ id: 'u' }, { text: '你好。' }]);
});

test('a reply that waits for its voice is stored already, and nothing stops it any more', async () => {
  Object.assign(state.settings, { replyDisplayMode: 'simultaneous' });
  const { promise, resolve: sound } = Promise.withResolvers<void>();
  // This voice ignores the callback for its first sound. Calling sound later only ends the speech,
  // so the reply shows through the second call of show, the one made when speakMessage resolves.
  play = () => promise;
  const turn = say();
  await vi.waitUntil(() => course.includes('voice'));
  expect(activeReplyAborts.size).toBe(0);
  // Read from storage while the reply is still waiting: keepReply flushes the store at once,
  // before the voice is even asked.
  const [, stored] = JSON.parse(values.get('ostrel_open_conversations')!)[0].messages;
  expect(stored).toMatchObject({ text: '你好。' });
  // The reply is in the conversation already, but counts as not shown as long as awaitingVoice
  // holds its id.
  expect(conversation.messages.map(isMessageShown)).toEqual([true, false]);
  sound();
  await turn;
  expect(conversation.messages.map(isMessageShown)).toEqual([true, true]);
});

test('a page that is left while a reply waits for its voice still does what the reply asks for, once', async () => {
  Object.assign(state.settings, { replyDisplayMode: 'simultaneous' });
  vi.mocked(callAI).mockResolvedValue('好的。[任务:明天 09:00 喝水]');
  const { promise, resolve: sound } = Promise.withResolvers<void>();
  play = () => promise;
  const carryOut = vi.fn();
  provideAgent({ carryOut });
  const turn = say();
  await vi.waitUntil(() => course.includes('voice'));
  expect(carryOut).not.toHaveBeenCalled();
  // Leaving the page runs showWaitingReplies, which commits the reply and hands its tags to the
  // agent. When the voice ends later, show finds the id gone from awaitingVoice and returns, hence
  // one call and one commit.
  leaving.call(true);
  expect(carryOut.mock.lastCall![1].taggedText).toContain('喝水');
  sound();
  await turn;
  // beforeEach doesn't reset the agent, so the fake one would stay for the tests that follow.
  agent.provide(null);
  expect([carryOut.mock.calls.length, course.filter((event) => event === 'commit')]).toEqual([1, ['commit']]);
});

test('she thinks on about the second message when the first is answered', async () => {
  speech.provide(null);
  const { promise: reply, resolve: answer } = Promise.withResolvers<string>();
  vi.mocked(callAI).mockResolvedValueOnce('你好。').mockReturnValueOnce(reply);
  // Neither call is awaited here, so both messages are in the conversation before the first answer
  // arrives.
  const [first, second] = [say(), say('u2')];
  await first;
  expect([state.voiceState, state.thinkingMessageId]).toEqual(['thinking', 'u2']);
  answer('好。');
  await second;
  expect([state.voiceState, state.thinkingMessageId]).toEqual(['idle', null]);
});

test('while nobody looks at the page, a reply doesn’t wait for its voice', async () => {
  Object.assign(state.settings, { replyDisplayMode: 'simultaneous' });
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  await say();
  await vi.waitUntil(() => course.includes('silent'));
  expect(course).toEqual(['commit', 'asked for 你好。', 'end', 'sounds', 'silent']);
});

test.each<[string, () => void]>([
  ['there is no speech output', () => speech.provide(null)],
  ['the speech output lacks its key', () => Object.assign(state.settings, { chatProviderKeys: {} })],
  [
    'the volume is 0',
    () => {
      const speaker = { id: 't', name: '', apiFormat: 'minimax', baseUrl: '', model: '', voice: 'mine' };
      Object.assign(state.settings, { ttsVolume: 0, ttsProviders: [speaker] });
    },
  ],
  ['the persona is muted', () => (isVoiceMuted = () => true)],
  ['the user is speaking', () => (state.voiceState = 'listening')],
])('nothing is spoken when %s', async (_, prepare) => {
  prepare();
  // Both modes must give the same course. With nobody to speak, deliverReply skips showWithVoice
  // even in simultaneous mode; otherwise the reply would wait for a sound that never comes.
  for (const replyDisplayMode of ['text-first', 'simultaneous']) {
    course = [];
    Object.assign(state.settings, { replyDisplayMode });
    await say();
    expect(course).toEqual(['commit', 'end']);
  }
});

test('a broken plug-in costs neither the reply nor its voice', async () => {
  // The error leaves muted at false in isMuted, so the reply is spoken as if nothing were muted.
  isVoiceMuted = () => {
    throw new Error('The plug-in is broken');
  };
  await say();
  await vi.waitUntil(() => course.includes('silent'));
  expect(course).toContain('commit');
});

test('a voice that never comes keeps the reply back for 20 seconds at most', async () => {
  // Only setTimeout is faked, which is what showWithVoice uses for its limit. At 19 seconds the
  // reply is still held back, and at 20 the timer calls show.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  Object.assign(state.settings, { replyDisplayMode: 'simultaneous' });
  play = () => new Promise(() => {});
  const turn = say();
  await vi.advanceTimersByTimeAsync(19_000);
  expect(course).toEqual(['asked for 你好。', 'voice']);
  await vi.advanceTimersByTimeAsync(1000);
  await turn;
  expect(course.slice(2)).toEqual(['commit', 'end']);
});

test('thoughts are kept for the next steps alone, and not without end', () => {
  const replyInfo = { ...freshReplyInfo(), service: 'thinker.test', reasoning: '想'.repeat(200_000) };
  // No tool calls and no earlier steps: the thoughts have no further use, so the message doesn't
  // carry them.
  expect(readReply('好。', { replyInfo }).message).not.toHaveProperty('thoughts');
  const { thoughts } = readReply('好。', { replyInfo, followsSteps: true }).message;
  // Of 200,000 characters the first 20,000 are left, with nothing added to mark the cut.
  expect(thoughts).toEqual({ service: 'thinker.test', text: '想'.repeat(20_000) });
});
