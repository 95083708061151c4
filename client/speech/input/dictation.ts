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
import { setVoiceState } from '../../state/app-state.ts';
import { openUnsent } from '../../state/unsent.ts';
import { view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { alertWithAction, gapField, showClientApiError } from '../../ui/error-alert.ts';
import { stopActiveVoicePlayback } from '../output/playback.ts';
import { showRecording, startDock } from './dock.ts';
import { offerHttpsSwitch } from './https-offer.ts';
import { decodeRecording, recordSpeech } from './recording.ts';

const NOTHING_HEARD = '没有识别到清晰语音，请重试';
const FULL = '已录满 60 秒，后面说的不会录进去了。点击麦克风发送';
const FULL_TOAST_MS = 10_000;
/** How long the toast shows at most. Recognition takes less time, and hides it at its end. */
const RECOGNITION_TOAST_MS = 60_000;

/** The running recording. Aborting it ends the recording, which is then sent unless the reason is `CANCELLED`. */
let recording: AbortController | null = null;
const CANCELLED = 'cancelled';
let isRecognising = false;

export function startDictation() {
  controls.microphone.provide(handleMicClick);
  startDock(endListening, cancelListening);
}

/** Begins a recording or ends it. */
export function handleMicClick() {
  if (view.page || isRecognising) return;
  if (recording) endListening();
  else void startListening();
}

const endListening = () => recording?.abort();
const cancelListening = () => recording?.abort(CANCELLED);

async function startListening() {
  // Some web views don't say whether they are secure.
  if (globalThis.isSecureContext === false) return offerHttpsSwitch();
  const provider = activeAsrProvider();
  const target = provider && asrTarget(provider);
  if (!target?.key) return leadToService(provider?.id ?? '');

  const { signal } = (recording = new AbortController());
  // The persona stops speaking, since the microphone would hear her.
  stopActiveVoicePlayback();
  showRecording('opening');
  setVoiceState('listening');
  let sound: Blob;
  try {
    sound = await recordSpeech(signal, {
      onStart: () => showRecording('listening'),
      onFull() {
        showRecording('full');
        showToast(FULL, { duration: FULL_TOAST_MS });
      },
    });
  } catch (error) {
    recording = null;
    console.error('[ASR] 录音启动失败', error);
    showTurnState('error');
    await showCustomAlert(`语音识别启动失败: ${(error as Error).message}`, '语音识别错误', { plain: true });
    return;
  }
  recording = null;
  if (signal.reason === CANCELLED) showTurnState('idle');
  else await submit(sound, target);
}

/** Lets the voice state tell of the turns again, now that no recording is under way. */
function showTurnState(otherwise: 'idle' | 'error') {
  setVoiceState(activeReplyAborts.size > 0 ? 'thinking' : otherwise);
}

async function submit(sound: Blob, target: AsrTarget) {
  const spokenIn = openUnsent();
  isRecognising = true;
  setVoiceState('thinking');
  let words = '';
  let failure: unknown;
  try {
    words = await recognise(sound, target);
  } catch (error) {
    failure = error;
    if (!(error as ClientApiError).providerLogged) console.error('[ASR] 云端识别失败：', error);
  }
  isRecognising = false;
  if (words) takeSpokenWords(words, spokenIn);
  showTurnState('idle');
  if (failure) showClientApiError(failure, { kind: 'asr', id: activeAsrProvider()?.id ?? '' });
  else if (!words) showToast(NOTHING_HEARD);
}

async function recognise(sound: Blob, target: AsrTarget): Promise<string> {
  const samples = await decodeRecording(sound);
  // For a minute of speech, each step takes as long as the page may be busy at a time, so there is a pause between
  // them.
  await nextTask();
  if (!holdsSpeech(samples)) return '';
  const hide = showToast(`正在用 ${target.name} 识别...`, { duration: RECOGNITION_TOAST_MS });
  await nextTask();
  return transcribeRecordedAudioWithCloud(samples, target).finally(hide);
}

/** Leads to where the user chooses a service, or fills in its key. */
function leadToService(id: string) {
  const message = `语音识别需要先配置云端服务：

设置 → 模型 → 语音转文字，选「阿里百炼」或「小米 MiMo」，填入 API Key。`;
  const provider = { kind: 'asr', id } as const;
  return alertWithAction(message, '语音识别不可用', gapAction('key', provider), () => gapField.call(provider));
}
