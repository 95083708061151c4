/*
 * Plays messages through the real playback code, with a fake provider that records the requests
 * and fake speakers that record the sounds. A press goes in through `replayAIMessage`; what comes
 * of it is read from `voiceStatus`, from `heard`, from the counted requests and from the drawn
 * page. Settings, conversations, store and answers are set up anew before each test, but sounds
 * kept by the player outlive a test, so each run speaks words of its own. Since a voice lasts
 * until its sound is ended, tests wait for a status or a request and don't await a press that
 * leads to a playing voice.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { json, silence, type Answer } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { emptyStore, values } from '../../../test/memory-store.ts';
import { message } from '../../../test/messages.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { NO_PLUGINS } from '../../../test/services.ts';
import { pluginHost } from '../../chat/services.ts';
import { drawHistory, startHistoryView } from '../../conversation/history/history-view.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { gapField, playbackField } from '../../ui/error-alert.ts';
import {
  replayAIMessage,
  messageVoiceError,
  startVoicePlaybackOnce,
  stopActiveVoicePlayback,
  voiceStatus,
} from './playback.ts';
import { startVoiceCards } from './voice-card.ts';

/** The sounds that are heard now. Each lasts until the test ends it. */
const heard = new Set<Sound>();
/**
 * Only `resume` and `suspend` set it. It shows a pause, which `heard` can't: a paused sound stays
 * in that set.
 */
let areSpeakersOn = false;

/**
 * The part of an audio context that the player needs. `currentTime` stands still unless a test
 * moves it, and that is how a test makes speakers that play or speakers that are stuck.
 */
class Speakers {
  state = 'running';
  currentTime = 0;
  onstatechange = () => {};
  async resume() {
    areSpeakersOn = true;
  }
  async suspend() {
    areSpeakersOn = false;
  }
  async decodeAudioData() {
    return {};
  }
  async close() {}
}

/** Those that the page has opened last. */
let speakers: Speakers;

class Sound extends EventTarget {
  readonly context: Speakers;
  constructor(context: Speakers) {
    super();
    this.context = context;
  }
  connect() {}
  /** Where in the sound it has begun, in seconds. */
  position = 0;
  start(_when: number, position: number) {
    this.position = position;
    heard.add(this);
  }
  /**
   * Unlike a browser's node, this one sends no 'ended' event when it is stopped. Only `end` does,
   * so a test can tell a voice that was cut off from one that was heard out.
   */
  stop = () => heard.delete(this);
  end() {
    this.stop();
    this.dispatchEvent(new Event('ended'));
  }
}

vi.stubGlobal('location', new URL('file:///index.html'));
// A `function`, since an arrow can't be called with `new`. The object it returns becomes the
// result of `new`, and `speakers` keeps hold of the latest one.
vi.stubGlobal('AudioContext', function () {
  return (speakers = new Speakers());
});
vi.stubGlobal('AudioBufferSourceNode', Sound);
for (const method of ['info', 'log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
const vendors = fakeVendors();

beforeAll(() => {
  startVoiceCards();
  startHistoryView();
});
let run = 0;
/** The words to speak. Each test has its own, since voices are kept. */
let script = '';
beforeEach(() => {
  run += 1;
  // The run's number is in the Japanese script and in the Chinese texts below. With the same words
  // twice, a sound kept from an earlier test would be played, and the request counts would come
  // out too low.
  script = `おかえり、${run}。`;
  // Ends what the last test left playing, before the conversations it belongs to are replaced.
  stopActiveVoicePlayback();
  emptyStore();
  vendors.answer(speaks({ key: 'sk', text: script }));
  const ids = ['a', 'b', 'c', 'd', 'e', 'f'];
  state.settings = {
    ...freshSettings(),
    ttsLang: 'chinese',
    baseUrl: vendors.url,
    model: 'm',
    apiKey: 'sk',
    ttsProviders: [{ id: 'p', name: '', apiFormat: 'dashscope', baseUrl: '', model: '' }],
    chatProviderKeys: { p: 'sk' },
  };
  state.conversations = [
    { id: crypto.randomUUID(), messages: ids.map((id) => message(id, 'ai', { text: `欢迎回来，${id}${run}。` })) },
    { id: 'other', messages: [] },
  ];
  state.currentConversationId = state.conversations[0]!.id;
});

const until = (condition: () => boolean) => vi.waitUntil(condition, { interval: 5 });
/**
 * The press isn't awaited: its promise lasts until the sound is over, and that happens only when
 * the test ends or stops it.
 */
const play = async (id: string) => {
  void replayAIMessage(id);
  await until(() => voiceStatus(id) === 'playing');
};
const end = async (id: string) => {
  // Each sound leaves the set while the loop runs over it, which a Set allows. The status turns
  // idle a little later, after the player's promises have settled, hence the wait.
  for (const sound of heard) sound.end();
  await until(() => voiceStatus(id) === 'idle');
};
const asked = (path: string) => vendors.requests.filter((request) => request.path.endsWith(path)).length;
const VOICE = '/generation';
const TRANSLATION = '/completions';

test('of two voices in quick succession, the later one alone is heard', async () => {
  // Answers are used in order, and the last one serves the requests after it: 'a' hangs, while 'b'
  // and 'c' get a sound. So 'a' is replaced while it loads, and 'b' while it plays.
  vendors.answer(silence, speaks());
  void replayAIMessage('a');
  await until(() => asked(VOICE) === 1);
  await play('b');
  expect([heard.size, voiceStatus('a')]).toEqual([1, 'idle']);
  await play('c');
  expect([heard.size, voiceStatus('b')]).toEqual([1, 'idle']);
});

test('a press while the voice loads changes nothing; later presses pause it and let it go on', async () => {
  void replayAIMessage('a');
  // Neither press finds a session yet, as both still wait for the history.
  // `startVoicePlaybackOnce` then joins the second to the first, which is why one request is
  // counted below.
  void replayAIMessage('a');
  await until(() => voiceStatus('a') === 'playing');
  // With a session under way, the press takes effect before the first `await` in
  // `replayAIMessage`, so the status can be checked at once.
  void replayAIMessage('a');
  expect([voiceStatus('a'), areSpeakersOn]).toEqual(['paused', false]);
  void replayAIMessage('a');
  expect([voiceStatus('a'), areSpeakersOn, heard.size]).toEqual(['playing', true, 1]);
  expect(asked(VOICE)).toBe(1);
  // Paused again, so that 'b' has to turn the speakers back on.
  void replayAIMessage('a');
  await play('b');
  expect([voiceStatus('a'), areSpeakersOn]).toEqual(['idle', true]);
});

test('a stop while the script is translated ends the voice, not the translation, which the next press uses', async () => {
  state.settings.ttsLang = 'japanese';
  const { promise: isStopped, resolve: stopped } = Promise.withResolvers<void>();
  // Holds the translation back until `stopped` is called, so that the stop and the second press
  // both fall within the one request.
  const late: Answer = async (...asked) => {
    await isStopped;
    await speaks({ text: script })(...asked);
  };
  vendors.answer(late, speaks());
  void replayAIMessage('a');
  await until(() => asked(TRANSLATION) === 1);
  stopActiveVoicePlayback();
  expect(voiceStatus('a')).toBe('idle');
  // This press finds the pending translation of the same message object and waits for it. The
  // first voice was stopped before it had words, so a single request for sound follows.
  void replayAIMessage('a');
  stopped();
  await until(() => voiceStatus('a') === 'playing');
  expect([asked(TRANSLATION), asked(VOICE), heard.size]).toEqual([1, 1, 1]);
});

test('a stop while the sound is decoded leaves an idle player, and the next press speaks', async () => {
  // Only the first decoding hangs; the next call works as usual. A sound is kept when it starts,
  // so this one isn't, and the last press fetches it again.
  const decoding = vi.spyOn(Speakers.prototype, 'decodeAudioData').mockReturnValueOnce(new Promise(() => {}));
  void replayAIMessage('a');
  await until(() => decoding.mock.calls.length > 0);
  stopActiveVoicePlayback();
  expect([voiceStatus('a'), heard.size]).toEqual(['idle', 0]);
  await play('a');
});

test('with its conversation, a voice falls silent, but not with another', async () => {
  await play('a');
  const [here, other] = state.conversations;
  // First the other conversation goes, then the voice's own. Assigning the list tells nobody, so
  // each change is announced by hand.
  state.conversations = [here!];
  changes.conversations.call();
  expect([voiceStatus('a'), heard.size]).toEqual(['playing', 1]);
  state.conversations = [other!];
  changes.conversations.call();
  await until(() => heard.size === 0);
  expect(voiceStatus('a')).toBe('idle');
});

const devices = Object.assign(new EventTarget(), { enumerateDevices: async () => [{ kind: 'audiooutput' }] });
Object.assign(navigator, { mediaDevices: devices });

// Three ways to lose the sound: the speakers report an interruption, the clock jumps ten minutes
// ahead (600,000 ms) between two ticks, or the last audio output vanishes from the device list.
// `speakers` is read only when the case runs, so it is the context opened for 'a'.
test.each([
  ['a phone call', () => (Object.assign(speakers, { state: 'interrupted' }), speakers.onstatechange())],
  ['a computer that has slept', () => vi.setSystemTime(Date.now() + 600_000)],
  [
    'headphones that are gone',
    () => ((devices.enumerateDevices = async () => []), devices.dispatchEvent(new Event('devicechange'))),
  ],
])('%s pauses her voice, which goes on only with a press', async (_, happens) => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  // Moves the speakers' clock and the page's clock together, one second at a time, as when sound
  // is really heard. The check after the first ten seconds shows that this alone pauses nothing.
  const playsOn = async (seconds: number) => {
    for (let second = 0; second < seconds; second += 1) {
      speakers.currentTime += 1;
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  try {
    await play('a');
    await playsOn(10);
    expect(voiceStatus('a')).toBe('playing');
    happens();
    await playsOn(10);
    expect([voiceStatus('a'), areSpeakersOn]).toEqual(['paused', false]);
    void replayAIMessage('a');
    await playsOn(10);
    expect([voiceStatus('a'), areSpeakersOn, heard.size]).toEqual(['playing', true, 1]);

    // Nobody could let a plug-in's words go on.
    const spoken = startVoicePlaybackOnce('mod', async () => '你好');
    await until(() => voiceStatus('mod') === 'playing');
    // Only the page's clock moves now, so the speakers seem stuck. This voice was started without
    // `hasPlayer`, so it is stopped, not paused, and a stopped voice resolves with true.
    await vi.advanceTimersByTimeAsync(5000);
    expect([await spoken, voiceStatus('mod'), heard.size]).toEqual([true, 'idle', 0]);
  } finally {
    vi.useRealTimers();
  }
});

test('what a page may not play before the first press ends, and can be played then', async () => {
  // While this is false, a lost voice is ended even though its message has a player to go on with.
  const userActivation = { hasBeenActive: false };
  Object.assign(navigator, { userActivation });
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  try {
    await play('a');
    // The speakers' clock hasn't moved in these five seconds, which counts as a lost sound.
    await vi.advanceTimersByTimeAsync(5000);
    expect([voiceStatus('a'), heard.size]).toEqual(['idle', 0]);
    userActivation.hasBeenActive = true;
    await play('a');
  } finally {
    vi.useRealTimers();
    // Undefined, not false, lets the later tests pause a lost voice again.
    Object.assign(navigator, { userActivation: undefined });
  }
});

test('speakers that stay silent after a phone call are replaced with the next press, and her voice goes on where it was', async () => {
  const audioSession = { type: 'auto' };
  Object.assign(navigator, { audioSession });
  await play('a');
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  try {
    const silent = speakers;
    // For each sound heard: whether it belongs to the first speakers, and at which second of the
    // sound it began.
    const playsFrom = () => [...heard].map(({ context, position }) => [context === silent, position]);
    silent.currentTime += 12;
    void replayAIMessage('a');
    void replayAIMessage('a');
    // After the pause the clock moves on, so the speakers have proved to work and are kept. The
    // sound is still the one begun at 0.
    silent.currentTime += 1;
    await vi.advanceTimersByTimeAsync(1000);
    expect(playsFrom()).toEqual([[true, 0]]);

    Object.assign(silent, { state: 'interrupted' });
    silent.onstatechange();
    expect(voiceStatus('a')).toBe('paused');
    void replayAIMessage('a');
    // This time the clock stands still for the second after the press. New speakers take over, and
    // the sound begins at 12 + 1 = 13 seconds, where the old ones fell silent.
    await vi.advanceTimersByTimeAsync(1000);
    expect([voiceStatus('a'), playsFrom(), audioSession.type]).toEqual(['playing', [[false, 13]], 'playback']);
    await end('a');
    await vi.advanceTimersByTimeAsync(1000);
  } finally {
    vi.useRealTimers();
  }
  await until(() => audioSession.type === 'auto');
});

test('a Japanese script is translated once and kept with its message', async () => {
  state.settings.ttsLang = 'japanese';
  await play('a');
  await end('a');
  expect(JSON.parse(values.get('ostrel_open_conversations')!)[0].messages[0].voiceJp).toBe(script);
  // The speed is part of a kept sound's key, so the second play needs a new sound, but no new
  // translation: one request for the script, two for the voice.
  state.settings.ttsSpeed = 2;
  await play('a');
  expect([asked(TRANSLATION), asked(VOICE)]).toEqual([1, 2]);
  // One more request follows the one for the voice, hence -2. The script is sent without its
  // closing '。'.
  expect(vendors.requests.at(-2)!.json.input.text).toBe(script.slice(0, -1));
});

test.each(['大丈夫。', '了解。'])(
  'a translation without kana, %s, is spoken and kept, also after a reload',
  async (words) => {
    state.settings.ttsLang = 'japanese';
    vendors.answer(speaks({ text: words }));
    await play('a');
    await end('a');
    // Parsing the store gives new message objects, as a reload does. What is remembered by object
    // is of no help then; the script has to come from the stored `voiceJp`.
    state.conversations = JSON.parse(values.get('ostrel_open_conversations')!);
    state.settings.ttsSpeed = 2;
    await play('a');
    expect([asked(TRANSLATION), asked(VOICE)]).toEqual([1, 2]);
  },
);

test.each(['（低头不语）……', '😊', '♪'])('%s is nothing to say: no player, no request, no failure', async (text) => {
  state.settings.ttsLang = 'japanese';
  state.conversations[0]!.messages[0]!.text = text;
  drawHistory();
  await replayAIMessage('a');
  expect([vendors.requests, messageVoiceError('a').text]).toEqual([[], '']);
  const hasPlayer = (id: string) => document.getElementById(`voice-player-${id}`) !== null;
  // The player of 'b' is the counter-check: it shows that the history has been drawn, and that 'a'
  // lacks one because of its text.
  await expect.poll(() => ['a', 'b'].map(hasPlayer)).toEqual([false, true]);
});

const minimax = [{ id: 'p', name: '', apiFormat: 'minimax', baseUrl: '', model: '', voice: 'mine' }];
// Each row has a title, the settings that stand in the way, the notice, the words on its button,
// and the change that clears it. The keys of that change are also what the button must pass on.
test.each<[string, Partial<Settings>, string, string, Partial<Settings>]>([
  [
    'Chinese is never spoken in place of a Japanese script',
    { ttsLang: 'japanese' },
    '未能生成日语朗读稿，本次不会回退播放中文，请稍后重试。',
    '去换朗读语言',
    { ttsLang: 'chinese' },
  ],
  [
    'a volume of 0 is silence, without a request',
    { ttsVolume: 0, ttsProviders: minimax },
    '音量是 0，所以没有声音。',
    '去调音量',
    { ttsVolume: 1 },
  ],
])('%s, and the notice leads to the setting until it is changed', async (_, settings, text, action, remedy) => {
  Object.assign(state.settings, settings);
  changes.settings.call();
  // The translation comes back in Chinese, so it can't serve as a Japanese script.
  vendors.answer(speaks({ text: '欢迎回来。' }));
  const led = vi.fn();
  const leave = playbackField.add(led);
  drawHistory();
  await replayAIMessage('a');
  // The rows use different providers, so the voice requests of both paths are added up. A
  // translation isn't counted.
  expect([messageVoiceError('a').text, asked('/generation') + asked('/t2a_v2'), heard.size]).toEqual([text, 0, 0]);
  const button = document.querySelector<HTMLElement>('#voice-player-a + .ai-voice-error button')!;
  button.click();
  leave();
  expect([button.textContent.trim(), led.mock.calls]).toEqual([action, [Object.keys(remedy)]]);
  Object.assign(state.settings, remedy);
  changes.settings.call();
  expect(messageVoiceError('a').text).toBe('');
});

test('who reads of a refusal below the message also reads in Chinese what it means', async () => {
  const said = 'Quota exceeded for metric: free_tier_requests, limit: 0';
  vendors.answer(json({ message: said }, 400));
  await replayAIMessage('a');
  expect(messageVoiceError('a').text).toBe(`语音生成失败：你的套餐用不了这个模型。服务商返回：${said}`);
});

test('what a plug-in says at a volume of 0 ends at once, as if it had been spoken', async () => {
  Object.assign(state.settings, { ttsVolume: 0, ttsProviders: minimax });
  const onEnd = vi.fn();
  // The volume is checked before the words are looked for, so nothing is requested. The result is
  // still true, and `onEnd` is called as after a spoken text.
  expect(await startVoicePlaybackOnce('mod', async () => '你好', { onEnd })).toBe(true);
  expect([onEnd.mock.calls.length, vendors.requests]).toEqual([1, []]);
});

// The third entry is the provider that the button must lead to: '' when there is none, 'p' when
// only its key is missing.
test.each([
  ['without a service, a press costs nothing', () => (state.settings.ttsProviders = []), '', '去添加'],
  ['without its key, too', () => (state.settings.chatProviderKeys = {}), 'p', '去填 Key'],
])('%s, and leads to where it is entered', async (_, take, id, action) => {
  // Taken before `take` empties the list, to be put back at the end.
  const { ttsProviders } = state.settings;
  take();
  changes.settings.call();
  const led = vi.fn();
  const leave = gapField.add(led);
  drawHistory();
  await replayAIMessage('a');
  const button = document.querySelector<HTMLElement>('#voice-player-a + .ai-voice-error button')!;
  button.click();
  leave();
  expect([button.textContent.trim(), led.mock.calls, vendors.requests]).toEqual([
    action,
    [[{ kind: 'tts', id }, 'key']],
    [],
  ]);

  state.settings = { ...state.settings, ttsProviders, chatProviderKeys: { p: 'sk' } };
  changes.settings.call();
  expect(messageVoiceError('a').text).toBe('');
});

test('the last five voices cost nothing when they are played again', async () => {
  const speak = async (id: string) => {
    await play(id);
    await end(id);
  };
  // The second 'a' comes from the kept sounds and becomes the newest, so 'f' pushes out 'b', not
  // 'a'. That makes six requests for eight plays, and 'b' then costs the seventh.
  for (const id of ['a', 'b', 'c', 'd', 'e', 'a', 'f', 'a']) await speak(id);
  expect(asked(VOICE)).toBe(6);
  await speak('b');
  expect(asked(VOICE)).toBe(7);
});

test('a player that is drawn anew shows what its voice does', async () => {
  const look = async (status: string) => {
    await until(() => voiceStatus('a') === status);
    const here = state.currentConversationId;
    // Drawing the empty conversation first removes the player, so the second draw has to build it
    // from the voice's present state.
    for (const id of ['other', here]) {
      state.currentConversationId = id;
      drawHistory();
    }
    const player = document.getElementById('voice-player-a')!;
    const line = player.nextElementSibling!;
    return [
      player.className.replace('ai-voice-player', '').trim(),
      player.ariaLabel,
      line.textContent.trim().replace(/\s+/g, ' '),
    ];
  };
  expect(await look('idle')).toEqual(['', '播放欧丝翠的语音', '']);
  vendors.answer(silence);
  void replayAIMessage('a');
  expect(await look('loading')).toEqual(['is-loading', '欧丝翠的语音生成中', '']);
  stopActiveVoicePlayback();
  // The settings still hold 'sk', so the provider refuses the key. A failed voice is over, which
  // is why this press can be awaited.
  vendors.answer(speaks({ key: 'another' }));
  await replayAIMessage('a');
  expect(await look('idle')).toEqual([
    'is-error',
    '语音生成失败，点击重试',
    '语音生成失败：Key 无效或已失效，请在设置中更换。服务商返回：Incorrect API key provided 去填 Key',
  ]);
  vendors.answer(speaks());
  await play('a');
  expect(await look('playing')).toEqual(['is-playing', '暂停欧丝翠的语音', '']);
  void replayAIMessage('a');
  expect(await look('paused')).toEqual(['is-paused', '继续欧丝翠的语音', '']);
});

test.each([true, false])('plug-ins hear how loud the voice is, if they listen: %s', async (hasListeners) => {
  const levels: unknown[] = [];
  const emit = (event: string, level: unknown) => void levels.push([event, level]);
  pluginHost.provide({ ...NO_PLUGINS, hasListeners: () => hasListeners, emit });
  const analysers = vi.fn();
  // Counts how often an analyser is made: once for the voice if a plug-in listens, and not at all
  // otherwise.
  vi.stubGlobal('AnalyserNode', function () {
    analysers();
    return { frequencyBinCount: 128, getByteFrequencyData: (bins: Uint8Array) => bins.fill(64) };
  });
  await play('a');
  await end('a');
  // Taken away before the checks, so that a failing one doesn't leave the plug-in host to the next
  // run.
  pluginHost.provide(null);
  expect(analysers).toHaveBeenCalledTimes(hasListeners ? 1 : 0);
  // Only the first and the last level are fixed, since the number in between depends on time. The
  // last is 0, so a plug-in learns that the voice is over.
  expect(levels.slice(0, 1)).toEqual(hasListeners ? [['voice-energy', 0.5]] : []);
  expect(levels.slice(-1)).toEqual(hasListeners ? [['voice-energy', 0]] : []);
});
