/*
 * Drives dictation through the page's own controls, with the microphone, recorder, decoder and
 * speech services faked, and reads the outcome from the state, the dock, the toast and the alert.
 * A typical test queues an answer, starts with beginRecording, presses again to send, and waits
 * with over before it looks at the messages. The page code starts once for the whole run and keeps
 * its recordings by conversation, while beforeEach resets just the state and the fakes. A test
 * must therefore send or cancel what it recorded, or else the next test's first press would end
 * that recording instead of beginning one.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { control } from '../../../test/controls.ts';
import { json, silence, stream, type Answer } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { Turn } from '../../chat/turn/turn.ts';
import { startComposer } from '../../conversation/composer/composer.ts';
import { ASR_TARGET_SAMPLE_RATE } from '../../providers/speech/input.ts';
import { state } from '../../state/app-state.ts';
import { forgetInBrowser } from '../../state/conversations.ts';
import type { ChatMessage } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { closeOverlay, enterPage, leavePage, openOverlay, showInitialState } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { openLayers } from '../../ui/layers.ts';
import { beginAudioUse } from '../audio-session.ts';
import { startVoicePlaybackOnce, voiceStatus } from '../output/playback.ts';
import { hasUnsentSpeech, startDictation } from './dictation.ts';

// Words that are sent still become a message in the state, but no reply is requested and no turn
// begins, so the voice state goes back to idle after recognition.
vi.mock('../../chat/turn/answer.ts', async (original) => ({ ...(await original<object>()), handleUserInput: vi.fn() }));
/**
 * Mocks are moved above the imports, so the flag that the next one reads has to be created up
 * there too. It is an object so that a test can change it later.
 */
const composer = vi.hoisted(() => ({ preparesPicture: false }));
vi.mock('../../conversation/composer/picture.ts', async (original) => ({
  ...(await original<object>()),
  isProcessingPicture: () => composer.preparesPicture,
}));
vi.mock('../../base/layout.ts', () => ({ isNarrow: () => false }));
vi.stubGlobal('location', new URL('file:///index.html'));
// With reduced motion, each alert closes at once.
vi.stubGlobal('matchMedia', () => ({ matches: true }));

const vendors = fakeVendors();
/**
 * Goes through the port that startDictation fills, so it works only after beforeAll.
 */
const handleMicClick = () => controls.microphone.press();
const voiceStates: string[] = [];

/** How loud the user speaks. */
let loudness: number;
/**
 * Devices stay in the list after they are closed, so that one left open by mistake is still
 * counted by openMicrophones.
 */
let microphones: { isOpen: boolean }[];
/** Answers the browser's question for the microphone. */
let permission: () => Promise<unknown>;
/**
 * A recorder is added when it starts, not when it is created, so the length tells how many
 * recordings have really begun.
 */
let recorders: FakeRecorder[];

/**
 * Keeps the order of the browser's recorder: the state changes at once, the events follow after
 * the caller has gone on, and the data comes before the stop event. All data arrives in one piece
 * at the end.
 */
class FakeRecorder extends EventTarget {
  state = 'inactive';
  start() {
    this.state = 'recording';
    recorders.push(this);
    queueMicrotask(() => this.dispatchEvent(new Event('start')));
  }
  /** Called by the page, or by the recorder itself when the device is gone. */
  stop() {
    this.state = 'inactive';
    queueMicrotask(() => {
      // The bytes are no sound. FakeDecoder just checks that there are some, and makes up the
      // samples from the loudness.
      this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['x'.repeat(5000)]) }));
      this.dispatchEvent(new Event('stop'));
    });
  }
}

/**
 * Gives one second of a wave at the rate that recognition expects. The sine peaks near 1, so the
 * loudness is about the highest level: 0.005 gives samples up to 0.005, which is above the 0.001
 * under which dictation calls a microphone silent.
 */
class FakeDecoder {
  async decodeAudioData({ byteLength }: ArrayBuffer) {
    if (byteLength === 0) throw new DOMException('Unable to decode audio data', 'EncodingError');
    const samples = Float32Array.from({ length: ASR_TARGET_SAMPLE_RATE }, (_, at) => loudness * Math.sin(at));
    return { numberOfChannels: 1, getChannelData: () => samples };
  }
}

/**
 * Making a device opens it, so a test calls this at the moment when the user is meant to allow the
 * microphone. Stopping its single track closes it.
 */
function microphone() {
  const device = { isOpen: true };
  microphones.push(device);
  return { getTracks: () => [{ stop: () => (device.isOpen = false) }] };
}

// Runs once, since startDictation adds a new beforeunload listener at each call.
beforeAll(() => {
  vi.stubGlobal('MediaRecorder', FakeRecorder);
  vi.stubGlobal('OfflineAudioContext', FakeDecoder);
  // The function looks up the permission at each request, so a test can replace it between two
  // recordings.
  Object.assign(navigator, { mediaDevices: { getUserMedia: () => permission() } });
  addEventListener('voice-state', (event) => voiceStates.push((event as CustomEvent).detail.state));
  startComposer();
  startDictation();
});

beforeEach(() => {
  // Besides keeping the output quiet, the spies count calls: one test waits for console.error to
  // learn that a recognition has failed.
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  use('aliyun');
  state.conversations = [];
  state.currentConversationId = null;
  showInitialState();
  control('initialTextInput').value = '';
  loudness = 0.5;
  microphones = [];
  recorders = [];
  composer.preparesPicture = false;
  permission = async () => microphone();
  // Emptied last, so that nothing the reset reports is counted, and in place, since the listener
  // from beforeAll keeps adding to this same array.
  voiceStates.length = 0;
  vendors.answer(speaks({ text: '今天天气真好', key: 'sk' }));
});

// This also runs after a failed test, so its fake clock can't hold up the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Makes one service the default, with its key stored under the same id. The settings are replaced
 * as a whole, which also undoes whatever a test changed in them before.
 */
function use(apiFormat: 'aliyun' | 'mimo', key = 'sk') {
  state.settings = {
    ...freshSettings(),
    asrProviders: [{ id: 'a', name: '', apiFormat, baseUrl: '', model: '' }],
    defaultAsrProviderId: 'a',
    chatProviderKeys: { a: key },
  };
}

/**
 * Gives the text whether or not the toast is visible; isToastShown tells that.
 */
const toast = () => document.getElementById('storeSaveAlert')?.textContent;
/**
 * Looks through all conversations, so a message that landed in the wrong one shows up too.
 */
const said = () => state.conversations.flatMap(({ messages }) => messages.map(({ text }) => text));
const isToastShown = () => control('storeSaveAlert').classList.contains('is-visible');
const isDockShown = () => !control('floatingMic').classList.contains('hidden');
const dockTitle = () => control('floatingVoiceTitle').textContent;
const openMicrophones = () => microphones.filter(({ isOpen }) => isOpen).length;

async function beginRecording() {
  // Compared with the count from before the press, so that this also works for a second recording
  // in the same test.
  const before = recorders.length;
  handleMicClick();
  await expect.poll(() => recorders.length).toBe(before + 1);
  expect([state.voiceState, isDockShown(), openMicrophones()]).toEqual(['listening', true, 1]);
  // The voice state is already listening while the microphone is being opened. The title changes
  // once the recorder's start event has been handled, so from here on the recording has a
  // beginning that can be sent.
  await expect.poll(dockTitle).toBe('正在聆听');
}

/** Drops a recording that waits. */
async function drop() {
  // Needs a recording that waits with the microphone off, as after a failed recognition.
  expect([isDockShown(), openMicrophones()]).toEqual([true, 0]);
  control('floatingCancelBtn').click();
  await over();
}

/**
 * An error counts as over too, so tests check the result themselves. Dictation hands the words to
 * the composer before it changes the voice state, so the messages can be read right after this.
 */
const over = () => expect.poll(() => state.voiceState).not.toMatch(/listening|thinking/);

/** The title and the text of the alert, which is then closed. */
async function alert(): Promise<string> {
  const modal = control('customModal');
  await expect.poll(() => modal.classList.contains('hidden')).toBe(false);
  const text = `${control('customModalTitle').textContent}: ${control('customModalMessage').textContent}`;
  // Where there is a cancel button, the other one runs an action, such as trying the recognition
  // again. Cancelling closes the alert without that.
  (control('customModalCancelBtn').classList.contains('hidden')
    ? control('customModalConfirmBtn')
    : control('customModalCancelBtn')
  ).click();
  // Without this wait, a following call could take the alert that is still closing for a new one.
  await expect.poll(() => modal.classList.contains('hidden')).toBe(true);
  return text;
}

test.each(['aliyun', 'mimo'] as const)('what is said becomes a message, with %s', async (format) => {
  use(format);
  vendors.answer(speaks({ text: `${format} 听见了`, key: 'sk' }));
  await beginRecording();
  handleMicClick();
  await over();
  expect(said()).toEqual([`${format} 听见了`]);
  // Opening the microphone and listening are both reported as listening, which appears once in the
  // list.
  expect([openMicrophones(), isDockShown(), voiceStates]).toEqual([0, false, ['listening', 'thinking', 'idle']]);
});

/**
 * The two services report errors in different shapes: one has the message at the top, the other
 * inside an error object. The user must read the service's own words in both cases.
 */
const REFUSAL = { code: 'InvalidParameter', message: '录音格式不对' };
const MIMO_REFUSAL = { error: { message: '录音格式不对', type: 'invalid_request' } };
// Refusals also come with the status 200, so the body has to be examined even when the status is
// fine. The s flag lets the pattern run across line breaks between the heading and the service's
// words.
test.each([
  ['a refusal', 'aliyun', json(REFUSAL, 400), /^请求失败: .*服务商返回：录音格式不对/s],
  ['a refusal with the status 200', 'aliyun', json(REFUSAL), /^请求失败: .*服务商返回：录音格式不对/s],
  ['a wrong key', 'aliyun', speaks({ key: 'other' }), /^Key 无效/],
  ['a web page in place of an answer', 'aliyun', stream(['<html>']), /^请求失败: 阿里百炼语音识别失败/],
  ['a refusal', 'mimo', json(MIMO_REFUSAL, 400), /^请求内容有误: .*服务商返回：录音格式不对/s],
  ['a refusal with the status 200', 'mimo', json(MIMO_REFUSAL), /^请求失败: .*服务商返回：录音格式不对/s],
] as const)(
  '%s by %s is shown, and once the recording is dropped, the next press records',
  async (name, format, answer, shown) => {
    use(format);
    // The same words twice within a second would count as sent by accident.
    const words = `${name} by ${format}`;
    // Answers are used in order: the first recording meets the failure, and the second one, after
    // the drop, is understood.
    vendors.answer(answer, speaks({ text: words, key: 'sk' }));
    await beginRecording();
    handleMicClick();
    expect(await alert()).toMatch(shown);
    await drop();
    expect([said(), state.voiceState]).toEqual([[], 'idle']);
    await beginRecording();
    handleMicClick();
    await over();
    expect(said()).toEqual([words]);
  },
);

test.each(['aliyun', 'mimo'] as const)('%s never answers: it is given up after 20 seconds', async (format) => {
  use(format);
  // Only timeouts are faked, and they also advance with real time, so polling goes on working
  // while the 20 seconds can be skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  vendors.answer(silence);
  await beginRecording();
  handleMicClick();
  // Decoding and two pauses come before the request, so the clock is moved only once the request
  // has gone out.
  await vi.waitUntil(() => vendors.requests.length === 1);
  // While the recording is being recognised, a press does nothing.
  handleMicClick();
  expect([recorders.length, state.voiceState]).toEqual([1, 'thinking']);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await alert()).toMatch(/^模型响应超时/);
  await drop();
  vendors.answer(speaks({ text: `${format} 又听见了`, key: 'sk' }));
  await beginRecording();
  handleMicClick();
  await over();
  expect(said()).toEqual([`${format} 又听见了`]);
});

const NOTHING_HEARD = '没有识别到清晰语音，请重试';
// The columns are the loudness, the answer, the number of requests and the toast. At 0 every
// sample is below 0.001, so the microphone counts as silent; 0.005 passes that check but holds no
// speech. Neither is sent to the service. At 0.015 a request is made, and its answer is then
// dropped.
test.each([
  ['a muted microphone', 0, speaks({ key: 'sk' }), 0, '麦克风里没有声音。请检查它有没有静音，系统里选的是不是它'],
  ['a quiet room', 0.005, speaks({ key: 'sk' }), 0, NOTHING_HEARD],
  ['noise without words', 0.5, json({ code: 'ASR_RESPONSE_HAVE_NO_WORDS' }, 400), 1, NOTHING_HEARD],
  ['a cough', 0.5, speaks({ text: '嗯', key: 'sk' }), 1, NOTHING_HEARD],
  ['a breath', 0.015, speaks({ text: '嗯。', key: 'sk' }), 1, NOTHING_HEARD],
])('%s sends no message, and the user reads why', async (_, level, answer, requests, reason) => {
  loudness = level;
  vendors.answer(answer);
  await beginRecording();
  handleMicClick();
  await over();
  expect([said(), toast(), vendors.requests.length]).toEqual([[], reason, requests]);
});

test('a spoken “嗯。” is sent', async () => {
  vendors.answer(speaks({ text: '嗯。', key: 'sk' }));
  await beginRecording();
  handleMicClick();
  await over();
  expect(said()).toEqual(['嗯。']);
});

test('cancelled, a recording leaves nothing behind', async () => {
  await beginRecording();
  control('floatingCancelBtn').click();
  await over();
  // A cancelled recording is given up before the first attempt at recognition, hence no request.
  expect([state.voiceState, openMicrophones(), isDockShown(), vendors.requests]).toEqual(['idle', 0, false, []]);
});

// While the browser still asks for permission nothing has been said, so ending has the same result
// as cancelling.
test.each(['floatingCancelBtn', 'floatingEndBtn'])(
  'a permission that comes after %s opens no microphone',
  async (button) => {
    let allow: (microphone: unknown) => void = () => {};
    permission = () => new Promise((resolve) => (allow = resolve));
    handleMicClick();
    // This can be read without waiting, since dictation shows the new recording before it first
    // waits for anything.
    expect(state.voiceState).toBe('listening');
    await expect.poll(dockTitle).toBe('正在打开麦克风');
    control(button).click();
    await over();

    // The late recording doesn't touch a new one.
    permission = async () => microphone();
    await beginRecording();
    allow(microphone());
    // For a moment two devices are open: the first in the list belongs to the new recording, the
    // second to the late permission. The count must fall back to 1, and the first must be the one
    // that stays open.
    await expect.poll(openMicrophones).toBe(1);
    expect([microphones[0]!.isOpen, recorders.length, state.voiceState]).toEqual([true, 1, 'listening']);
    control('floatingCancelBtn').click();
    await over();
    expect(openMicrophones()).toBe(0);
  },
);

test('without the permission the user reads so, and may try again', async () => {
  permission = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'));
  handleMicClick();
  expect(await alert()).toContain('没有使用麦克风的权限');
  // The recording is removed before the alert appears, so the next press begins a new one instead
  // of ending this one.
  expect([state.voiceState, isDockShown()]).toEqual(['error', false]);
  permission = async () => microphone();
  await beginRecording();
  control('floatingCancelBtn').click();
  await over();
});

test('after a minute, or when the device is gone, the microphone is off and the recording waits for a press', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  await beginRecording();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([openMicrophones(), isDockShown(), vendors.requests]).toEqual([0, true, []]);
  // The toast is for users who don't see the dock, so the reason has to appear in both places.
  expect([toast(), dockTitle()]).toEqual([expect.stringContaining('60 秒'), '已录满 60 秒']);
  handleMicClick();
  await over();
  expect(said()).toEqual(['今天天气真好']);

  await beginRecording();
  vendors.answer(speaks({ text: '耳机掉了', key: 'sk' }));
  // The page didn't ask for this stop, so dictation takes it for a lost device and keeps what was
  // recorded so far.
  recorders.at(-1)!.stop();
  await expect.poll(dockTitle).toBe('麦克风断开了');
  expect([toast(), openMicrophones(), said().length]).toEqual([expect.stringContaining('麦克风断开了'), 0, 1]);
  handleMicClick();
  await over();
  expect(said()).toContain('耳机掉了');
});

test('a turn that begins, ends or fails leaves a recording alone, and shows after it', async () => {
  await beginRecording();
  // Two turns, so that one can end while the other still runs.
  const turns = ['1', '2'].map((id) => new Turn({ id, role: 'user', text: '' } as ChatMessage, 'c'));
  for (const turn of turns) turn.begin();
  turns[0]!.settle('failed');
  turns[0]!.end();
  expect([state.voiceState, isDockShown(), openMicrophones()]).toEqual(['listening', true, 1]);
  control('floatingCancelBtn').click();
  // The second turn is still running, so the voice state falls back to thinking rather than idle.
  // Waiting with over would not end here.
  await expect.poll(() => state.voiceState).toBe('thinking');
  await beginRecording();
  turns[1]!.settle('replied');
  turns[1]!.end();
  control('floatingCancelBtn').click();
  await over();
  expect(voiceStates).toEqual(['listening', 'thinking', 'listening', 'idle']);
});

test('her voice falls silent when a recording begins', async () => {
  state.settings.ttsProviders = [{ id: 'a', name: '', apiFormat: 'openai-tts', baseUrl: '', model: '' }];
  // The sound never arrives, so the voice can't have ended by itself: the recording must have
  // stopped it.
  void startVoicePlaybackOnce('m', () => new Promise(() => {}));
  await beginRecording();
  expect(voiceStatus('m')).toBe('idle');
  control('floatingCancelBtn').click();
  await over();
});

// The audio session has to be switched before the microphone is requested, so its type is noted at
// the moment of asking. Afterwards it returns to playback, since that use is still held, and to
// auto once endVoice releases it.
test('an iPhone lets the microphone hear, though her last sound has only just ended', async () => {
  const audioSession = { type: 'auto' };
  Object.assign(navigator, { audioSession });
  const endVoice = beginAudioUse('playback');
  let whenAsked = '';
  permission = async () => {
    whenAsked = audioSession.type;
    return microphone();
  };
  await beginRecording();
  expect([whenAsked, audioSession.type]).toEqual(['play-and-record', 'play-and-record']);
  control('floatingCancelBtn').click();
  await expect.poll(() => audioSession.type).toBe('playback');
  expect(openMicrophones()).toBe(0);
  endVoice();
  expect(audioSession.type).toBe('auto');
});

/**
 * Opens another conversation while the request is under way, so the words arrive when the user is
 * no longer where they said them.
 */
const lookElsewhere: Answer = async (...asked) => {
  state.currentConversationId = 'other';
  showInitialState();
  await speaks({ text: '刚才说到哪了', key: 'sk' })(...asked);
};
test.each([
  ['while a picture is prepared', () => (composer.preparesPicture = true)],
  ['when the user has opened another conversation', () => vendors.answer(lookElsewhere)],
])('%s, words wait where they were said, after what is typed there', async (_, prepare) => {
  prepare();
  control('initialTextInput').value = '看这张图';
  await beginRecording();
  handleMicClick();
  await over();
  // The field shows the text of the open conversation, so the test goes back to where the words
  // were said before it reads them. The pattern asks for the typed text, a space and at least one
  // more character.
  state.currentConversationId = null;
  showInitialState();
  expect([said(), control('initialTextInput').value]).toEqual([[], expect.stringMatching(/^看这张图 ./)]);
});

// Leaving ends the microphone's work but not the recording: nothing is sent until the user is back
// and presses again. Coming back also hides the notice, since the dock now says the same.
test.each([
  ['the memory', () => enterPage('memory'), leavePage],
  ['the settings', () => openOverlay('settings'), closeOverlay],
])('whoever opens %s finds what they have said, once they are back', async (name, leave, comeBack) => {
  vendors.answer(speaks({ text: name, key: 'sk' }));
  await beginRecording();
  leave();
  await expect.poll(openMicrophones).toBe(0);
  expect(toast()).toContain('麦克风已关闭');
  comeBack();
  await expect.poll(dockTitle).toBe('麦克风已关闭');
  expect([isDockShown(), isToastShown(), vendors.requests]).toEqual([true, false, []]);
  handleMicClick();
  await over();
  expect(said()).toEqual([name]);
});

test('each conversation keeps what was said there, while the user speaks in another', async () => {
  const open = (id: string | null) => {
    state.currentConversationId = id;
    showInitialState();
  };
  await beginRecording();
  open('other');
  await expect.poll(openMicrophones).toBe(0);
  // The waiting recording belongs to the first conversation, so the other one looks idle, yet
  // leaving the page would still lose it.
  expect([isDockShown(), state.voiceState, hasUnsentSpeech()]).toEqual([false, 'idle', true]);
  // It must be cancelable, or else preventDefault would have no effect and the check below would
  // fail.
  const leaving = new Event('beforeunload', { cancelable: true });
  dispatchEvent(leaving);
  expect(leaving.defaultPrevented).toBe(true);
  // The user stays, and nothing that they press waits for the page's end.
  dispatchEvent(new Event('pointerdown'));

  expect(isToastShown()).toBe(true);
  // This is a second recording, next to the one that waits. Cancelling it must leave the first
  // untouched, which the rest of the test proves.
  await beginRecording();
  expect(isToastShown()).toBe(false);
  control('floatingCancelBtn').click();
  await over();
  open(null);
  await expect.poll(dockTitle).toBe('麦克风已关闭');
  vendors.answer(speaks({ text: '说到海边', key: 'sk' }));
  handleMicClick();
  await over();
  expect([said(), hasUnsentSpeech()]).toEqual([['说到海边'], false]);
});

test('what was said in a conversation that is deleted then holds up nobody who leaves the page', async () => {
  state.currentConversationId = 'gone';
  showInitialState();
  await beginRecording();
  state.currentConversationId = null;
  showInitialState();
  await expect.poll(openMicrophones).toBe(0);
  expect(hasUnsentSpeech()).toBe(true);
  // Unsent speech counts only while its conversation exists, so the warning on leaving the page
  // ends with the deletion.
  forgetInBrowser((id) => id === 'gone');
  expect(hasUnsentSpeech()).toBe(false);
});

// There are four tries on one recording: two meet a busy service, the third finds no service and
// sends nothing, and the fourth uses the new service and key. The service is looked up again
// before each try, and the single recorder at the end shows that the user didn't have to speak
// again.
test('the same recording is tried again, with the service that is then set up', async () => {
  // Reads the alert without closing it, so that the test can press the button that tries again.
  const alertSays = (words: string) => expect.poll(() => control('customModalMessage').textContent).toContain(words);
  vendors.answer(json({ message: 'busy' }, 503), json({ message: 'still busy' }, 503));
  await beginRecording();
  handleMicClick();
  await alertSays('busy');
  control('customModalConfirmBtn').click();
  await alertSays('still busy');
  // The next try fails for want of a service.
  state.settings.defaultAsrProviderId = '';
  control('customModalConfirmBtn').click();
  await alertSays('语音识别需要先配置云端服务');
  await alert();
  expect([isDockShown(), dockTitle()]).toEqual([true, '还没有识别成功']);
  use('mimo', 'new');
  vendors.answer(speaks({ text: '终于', key: 'new' }));
  handleMicClick();
  await over();
  expect([said(), recorders.length]).toEqual([['终于'], 1]);
});

test('a recognition that fails waits for the end of the word that the user is writing', async () => {
  const write = (type: string) => control('initialTextInput').dispatchEvent(new Event(type, { bubbles: true }));
  // The user starts a word while the request is under way, so the failure comes in the middle of
  // it.
  vendors.answer(async (...asked) => {
    write('compositionstart');
    write('compositionupdate');
    await json({ message: 'busy' }, 503)(...asked);
  });
  await beginRecording();
  handleMicClick();
  // The failure is logged before dictation waits for the end of the word, so this shows that the
  // waiting has begun. The timeout after it leaves time for an alert that comes too early.
  await expect.poll(() => vi.mocked(console.error).mock.calls.length).toBeGreaterThan(0);
  await new Promise((later) => setTimeout(later));
  const isAsked = () => !control('customModal').classList.contains('hidden');
  // Read while the word is unfinished, when neither the dock nor the alert may cover the composer.
  const seen = [isDockShown(), isAsked()];
  write('compositionend');
  await alert();
  expect([...seen, dockTitle()]).toEqual([false, false, '还没有识别成功']);
  await drop();
});

test('the dock hides on a page over the conversation, where the microphone does nothing', async () => {
  await beginRecording();
  enterPage('notes');
  // On such a page a press returns at once, so it neither ends the recording nor sends it.
  handleMicClick();
  expect([isDockShown(), state.voiceState]).toEqual([false, 'listening']);
  showInitialState();
  expect(isDockShown()).toBe(true);
  control('floatingCancelBtn').click();
  await over();
  expect(vendors.requests).toEqual([]);
});

/**
 * Leaves the topmost layer. One has to be open, which the dock is while the microphone is being
 * opened or is on.
 */
const goBack = () => openLayers().at(-1)!.leave!();
test.each([
  ['going back', goBack],
  ['Escape', () => document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))],
])('%s only switches the microphone off: what was said can still be sent', async (name, leave) => {
  vendors.answer(speaks({ text: name, key: 'sk' }));
  await beginRecording();
  leave();
  await expect.poll(dockTitle).toBe('麦克风已关闭');
  // The dock stays visible but is no longer a layer, so going back once more isn't caught by it.
  expect([openMicrophones(), isDockShown(), openLayers()]).toEqual([0, true, []]);
  handleMicClick();
  await over();
  expect(said()).toEqual([name]);
});

// The permission never comes, so there is no sound to keep: going back drops the recording instead
// of letting it wait.
test('whoever goes back before the microphone is open has said nothing', async () => {
  permission = () => new Promise(() => {});
  handleMicClick();
  goBack();
  await over();
  expect([isDockShown(), hasUnsentSpeech()]).toEqual([false, false]);
});

// A key of blanks counts as missing. The service is checked before the microphone is requested, so
// no device is opened and the state stays idle.
test.each([
  ['no service', () => (state.settings.defaultAsrProviderId = ''), '设置 → 模型 → 语音转文字'],
  ['no key', () => use('aliyun', ' '), '设置 → 模型 → 语音转文字'],
])('with %s, the user learns where it is entered', async (_, prepare, place) => {
  prepare();
  handleMicClick();
  expect(await alert()).toContain(`语音识别不可用: 语音识别需要先配置云端服务：\n\n${place}`);
  expect([state.voiceState, microphones]).toEqual(['idle', []]);
});
