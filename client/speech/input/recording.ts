/** Records the user's speech, from the browser's question for permission to the samples. */
import { lookupTable } from '../../base/json.ts';
import { HAS_SITE_SETTINGS } from '../../platform/edition.ts';
import { ASR_TARGET_SAMPLE_RATE } from '../../providers/speech/input.ts';
import { decodeMono } from '../../providers/speech/wav.ts';
import { beginAudioUse } from '../audio-session.ts';

const ASR_MAX_RECORD_SECONDS = 60;

const SPEECH: MediaTrackConstraints = {
  channelCount: 1,
  echoCancellation: true,
  noiseSuppression: true,
  autoGainControl: true,
};

/** The bit rate is twice what speech needs, so that recognisers lose nothing by the compression. */
const BITS_PER_SECOND = 64_000;

/** How long a track may be silenced before its microphone counts as lost. Wireless ones begin that way. */
const LONGEST_MUTE_MS = 2000;

/**
 * Why the microphone is off before the end: a minute has passed, the device or its permission is gone, or the user has
 * left.
 */
export type OffReason = 'full' | 'lost' | 'left';

interface RecordingNews {
  /** Called when the microphone begins to hear the user. */
  onStart: () => void;
  /** Called when the microphone is off, and the recording waits for its end. */
  onOff: (reason: OffReason) => void;
}

/**
 * Records until `end` is aborted; `leave` only switches the microphone off. Returns an empty recording when the end
 * comes before the permission.
 */
export async function recordSpeech(
  end: AbortSignal,
  leave: AbortSignal,
  { onStart, onOff }: RecordingNews,
): Promise<Blob> {
  if (!navigator.mediaDevices?.getUserMedia || !globalThis.MediaRecorder) throw new Error('当前浏览器不支持语音采集');
  const pieces: Blob[] = [];
  const endUse = beginAudioUse('play-and-record');
  const reason = await recordTo(pieces, end, leave, onStart).finally(endUse);
  if (!end.aborted) {
    onOff(reason);
    await aborted(end);
  }
  return new Blob(pieces);
}

/** Records as long as the microphone is on, and returns why it is off. */
async function recordTo(pieces: Blob[], end: AbortSignal, leave: AbortSignal, onStart: () => void): Promise<OffReason> {
  // A recorder that stops by itself has lost its microphone.
  let reason: OffReason = 'lost';
  const microphone = await openMicrophone(end);
  if (!microphone) return reason;
  try {
    const recorder = new MediaRecorder(microphone, { audioBitsPerSecond: BITS_PER_SECOND });
    recorder.addEventListener('dataavailable', ({ data }) => pieces.push(data));
    const stopped = new Promise((resolve) => recorder.addEventListener('stop', resolve, { once: true }));
    const stop = () => recorder.state !== 'inactive' && recorder.stop();
    const stopFor = (why: OffReason) => {
      reason = why;
      stop();
    };
    recorder.addEventListener('start', onStart, { once: true });
    recorder.start();
    end.addEventListener('abort', stop, { once: true });
    leave.addEventListener('abort', () => stopFor('left'), { once: true });
    whenLost(microphone, stop);
    const limit = setTimeout(() => stopFor('full'), ASR_MAX_RECORD_SECONDS * 1000);
    await stopped;
    clearTimeout(limit);
    return reason;
  } finally {
    close(microphone);
  }
}

/** Advice by the name of the browser's error, whose own message is in English and gives none. */
const NO_MICROPHONE = lookupTable<string>({
  NotAllowedError: `没有使用麦克风的权限。请在${HAS_SITE_SETTINGS ? '浏览器地址栏旁的网站设置' : '系统设置的本应用权限'}里允许麦克风，再试一次`,
  NotFoundError: '没有找到麦克风。请检查它有没有接好',
  NotReadableError: '麦克风打不开，可能正被别的程序占用。请关掉那个程序再试',
});

/** Opens the microphone; null when `end` comes before the user has answered the browser's question. */
function openMicrophone(end: AbortSignal): Promise<MediaStream | null> {
  const opening = navigator.mediaDevices.getUserMedia({ audio: SPEECH }).catch((error: Error) => {
    throw new Error(NO_MICROPHONE[error.name] ?? error.message, { cause: error });
  });
  // If the permission comes too late, the microphone is closed again: it would listen on.
  opening.then(
    (microphone) => end.aborted && close(microphone),
    () => {},
  );
  return Promise.race([opening, aborted(end).then(() => null)]);
}

/** Calls `lost` when the microphone hears nothing any more: unplugged, forbidden, or taken by a phone call. */
function whenLost(microphone: MediaStream, lost: () => void) {
  for (const track of microphone.getTracks()) {
    const checkMute = () => void setTimeout(() => track.muted && lost(), LONGEST_MUTE_MS);
    track.onended = lost;
    track.onmute = checkMute;
    checkMute();
  }
}

export const aborted = (signal: AbortSignal) =>
  new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }));

function close(microphone: MediaStream) {
  for (const track of microphone.getTracks()) track.stop();
}

/** The samples of a recording, as recognisers want them. */
export async function decodeRecording(recording: Blob): Promise<Float32Array> {
  try {
    const samples = await decodeMono(await recording.arrayBuffer(), ASR_TARGET_SAMPLE_RATE);
    return samples.subarray(0, ASR_MAX_RECORD_SECONDS * ASR_TARGET_SAMPLE_RATE);
  } catch (error) {
    // Less than a second may contain no sound at all, which browsers refuse to decode.
    if (recording.size < BITS_PER_SECOND / 8) return new Float32Array();
    throw new Error('浏览器读不出这段录音。请再试一次，还不行就关掉它，重新说一遍。', { cause: error });
  }
}
