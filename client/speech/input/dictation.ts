/** Turns what the user says into a message. */
import type { ClientApiError } from '../../base/errors/client-api-error.ts';
import { gapAction } from '../../base/gap.ts';
import { nextTask } from '../../base/in-slices.ts';
import { activeReplyAborts } from '../../chat/turn/turn.ts';
import { takeSpokenWords } from '../../conversation/composer/composer.ts';
import {
  activeAsrProvider,
  asrTarget,
  type AsrTarget,
  holdsSpeech,
  transcribeRecordedAudioWithCloud,
} from '../../providers/speech/input.ts';
import { setVoiceState, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { hasConversation, openUnsent, type Unsent } from '../../state/unsent.ts';
import { view } from '../../state/view.ts';
import { wordEnd } from '../../ui/composition.ts';
import { controls } from '../../ui/controls.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { alertWithAction, gapField, showClientApiError } from '../../ui/error-alert.ts';
import { stopActiveVoicePlayback } from '../output/playback.ts';
import { type DockPhase, showRecording, startDock } from './dock.ts';
import { offerHttpsSwitch } from './https-offer.ts';
import { aborted, decodeRecording, type OffReason, recordSpeech } from './recording.ts';

const NOTHING_HEARD = '没有识别到清晰语音，请重试';
const SILENT = '麦克风里没有声音。请检查它有没有静音，系统里选的是不是它';
/** What a microphone that is muted or not the right one stays below. */
const SILENCE_LEVEL = 0.001;
/** Why the microphone is off, for users who don't see the dock. */
const OFF: Readonly<Record<OffReason, string>> = {
  full: '已录满 60 秒，后面说的不会录进去了。点击麦克风发送',
  lost: '麦克风断开了，后面说的不会录进去。前面的话还在，点击麦克风发送',
  left: '麦克风已关闭。说过的话还在原处，回去后点击麦克风发送',
};
const OFF_TOAST_MS = 10_000;
/** Hides that notice, once the user is back at the dock or speaks again. */
let hideOffNotice = () => {};
/** How long the toast shows at most. Recognition takes less time, and hides it at its end. */
const RECOGNITION_TOAST_MS = 60_000;

/** What the user says, from the press on the microphone until its words are written. */
interface Recording {
  phase: DockPhase | 'recognising';
  /** The user's next press: it ends the recording, or tries again after a failure. With `CANCELLED`, they drop it all. */
  press: AbortController;
  /** Aborted when the user leaves or goes back while the microphone is on. */
  leave: AbortController;
}

const CANCELLED = 'cancelled';

/** By the place to which the words belong. There is one at each place at most, and only one microphone is on. */
const recordings = new Map<Unsent, Recording>();
const recordingHere = () => recordings.get(openUnsent());

const isInSight = (place: Unsent) => place === openUnsent() && !view.page && !view.cover;

/** Whether something that the user has said would be lost with the page. */
export const hasUnsentSpeech = () =>
  [...recordings].some(([place, { phase }]) => phase !== 'opening' && hasConversation(place));

export function startDictation() {
  controls.microphone.provide(handleMicClick);
  startDock(endListening, cancelListening, () => switchOff(recordingHere()));
  changes.view.add(followUser);
  addEventListener('beforeunload', (event) => hasUnsentSpeech() && event.preventDefault());
}

/** Begins a recording or ends it. */
export function handleMicClick() {
  if (view.page || recordingHere()?.phase === 'recognising') return;
  if (recordingHere()) endListening();
  else void startListening();
}

const endListening = () => recordingHere()?.press.abort();
const cancelListening = () => recordingHere()?.press.abort(CANCELLED);

/** Switches the microphone off. What was said waits for the user's next press. */
function switchOff(recording?: Recording) {
  if (recording?.phase === 'opening') recording.press.abort(CANCELLED);
  if (recording?.phase === 'listening') recording.leave.abort();
}

/**
 * Switches the microphone off when the user leaves the composer, and shows what waits where they come to. What was said
 * in a deleted conversation goes with it.
 */
function followUser() {
  for (const [place, recording] of recordings) {
    if (isInSight(place)) {
      hideOffNotice();
      continue;
    }
    if (!hasConversation(place)) recording.press.abort(CANCELLED);
    switchOff(recording);
  }
  if (recordingHere() || state.voiceState === 'listening') showHere();
}

/** Shows the recording in the open conversation, or without one, how its turns go. */
function showHere(otherwise: 'idle' | 'error' = 'idle') {
  const phase = recordingHere()?.phase;
  if (phase && phase !== 'recognising') {
    showRecording(phase);
    setVoiceState('listening');
  } else setVoiceState(phase || activeReplyAborts.size > 0 ? 'thinking' : otherwise);
}

function enter(recording: Recording, phase: Recording['phase']) {
  recording.phase = phase;
  if (recording === recordingHere()) showHere();
}

async function startListening() {
  // Some web views don't say whether they are secure.
  if (globalThis.isSecureContext === false) return offerHttpsSwitch();
  if (!readyService()) return;

  const place = openUnsent();
  const recording: Recording = { phase: 'opening', press: new AbortController(), leave: new AbortController() };
  recordings.set(place, recording);
  // The persona stops speaking, since the microphone would hear her.
  stopActiveVoicePlayback();
  hideOffNotice();
  showHere();
  let sound: Blob;
  try {
    sound = await recordSpeech(recording.press.signal, recording.leave.signal, {
      onStart: () => enter(recording, 'listening'),
      onOff(reason) {
        enter(recording, reason);
        // Who has only gone back reads the same on the dock.
        if (reason !== 'left' || !isInSight(place)) hideOffNotice = showToast(OFF[reason], { duration: OFF_TOAST_MS });
      },
    });
  } catch (error) {
    recordings.delete(place);
    console.error('[ASR] 录音启动失败', error);
    showHere('error');
    await showCustomAlert(`语音识别启动失败: ${(error as Error).message}`, '语音识别错误', { plain: true });
    return;
  }
  const words = await wordsOf(sound, recording);
  recordings.delete(place);
  if (words) takeSpokenWords(words, place);
  showHere();
  if (words === '') showToast(NOTHING_HEARD);
}

/**
 * Has a recording recognised, as often as the user wants to try. Null when they have dropped it, or have read why there
 * are no words in it.
 */
async function wordsOf(sound: Blob, recording: Recording): Promise<string | null> {
  while (recording.press.signal.reason !== CANCELLED) {
    // The user may have chosen another service since the last try.
    const target = readyService();
    if (target) {
      enter(recording, 'recognising');
      try {
        return await recognise(sound, target);
      } catch (error) {
        if (!(error as ClientApiError).providerLogged) console.error('[ASR] 云端识别失败：', error);
        // The dock is about to cover the composer, where the user may be writing by now.
        await wordEnd();
        showClientApiError(error, { kind: 'asr', id: activeAsrProvider()?.id ?? '' }, () => recording.press.abort());
      }
    }
    recording.press = new AbortController();
    enter(recording, 'failed');
    await aborted(recording.press.signal);
  }
  return null;
}

async function recognise(sound: Blob, target: AsrTarget): Promise<string | null> {
  const samples = await decodeRecording(sound);
  // For a minute of speech, each step takes as long as the page may be busy at a time, so there is a pause between
  // them.
  await nextTask();
  if (samples.length > 0 && samples.every((level) => Math.abs(level) < SILENCE_LEVEL)) {
    showToast(SILENT, { duration: OFF_TOAST_MS });
    return null;
  }
  if (!holdsSpeech(samples)) return '';
  const hide = showToast(`正在用 ${target.name} 识别...`, { duration: RECOGNITION_TOAST_MS });
  await nextTask();
  return transcribeRecordedAudioWithCloud(samples, target).finally(hide);
}

/** The service in use. If there is none, or its key is missing, the user is led to where they enter it. */
function readyService(): AsrTarget | null {
  const provider = activeAsrProvider();
  const target = provider && asrTarget(provider);
  if (target?.key) return target;
  const message = `语音识别需要先配置云端服务：

设置 → 模型 → 语音转文字，选「阿里百炼」或「小米 MiMo」，填入 API Key。`;
  const place = { kind: 'asr', id: provider?.id ?? '' } as const;
  void alertWithAction(message, '语音识别不可用', gapAction('key', place), () => gapField.call(place));
  return null;
}
