/**
 * Plays decoded sound. One audio context serves the whole page, as long as it can be heard: some browsers let only a
 * context sound that was started by a touch, and the voice comes seconds after it.
 */
import { unlessStopped } from '../../base/unless-stopped.ts';
import { pluginHost } from '../../chat/services.ts';
import { activeTtsProvider } from '../../providers/speech/output-settings.ts';
import { beginAudioUse } from '../audio-session.ts';
import { watchSound } from './standstill.ts';

/** The longest delay between a sound's end and the moment when the user hears it, as with wireless headphones. */
const LATENCY_MS = 1000;
/** How long a context may take to begin. What a page does later than a second after a press, Safari takes for unasked. */
const BEGIN_MS = 800;

let context: AudioContext | null = null;
/** Whether the user has touched the page since the context was opened. */
let isUnlocked = false;
/** Has the voice go on in the present context. */
let moveVoice = () => {};
/** Nobody plays along with her voice, so there is time for a buffer that a busy computer doesn't drain. */
const openContext = () => new AudioContext({ latencyHint: 'playback' });

/** The number of voices to be heard: one, or for a moment none or two while one takes the other's place. */
let voices = 0;
let isPaused = false;

const isHeard = () => voices > 0 && !isPaused;

/** Switches the audio hardware on or, while there is nothing to hear, off. */
function runOrRest() {
  // Until the user touches the page, `resume` neither succeeds nor fails.
  void (isHeard() ? context?.resume() : context?.suspend())?.catch(() => {});
}

/** Replaces the context if it doesn't begin: after a phone call, iPhones may keep one silent for good. */
function replaceIfSilent() {
  const [before, start] = [context, context?.currentTime];
  setTimeout(() => {
    if (!isHeard() || context !== before || context?.currentTime !== start) return;
    context = openContext();
    isUnlocked = false;
    runOrRest();
    moveVoice();
  }, BEGIN_MS);
}

export function startLoudspeaker() {
  const unlock = () => {
    // A voice that has been paused isn't heard by accident.
    if (isUnlocked || (isPaused && voices > 0) || !activeTtsProvider()) return;
    context ??= openContext();
    // A refused start, for instance during a phone call, is tried again with the next touch.
    const unlocked = () => {
      isUnlocked = true;
      runOrRest();
    };
    void context.resume().then(unlocked, () => {});
  };
  for (const gesture of ['pointerup', 'keydown']) addEventListener(gesture, unlock, { capture: true, passive: true });
}

function pause(isNow: boolean) {
  isPaused = isNow;
  runOrRest();
}

/** Pauses the sound, or has it go on, as the user has just asked for by a press. */
export function pauseSound(isNow: boolean) {
  pause(isNow);
  if (!isNow) replaceIfSilent();
}

export interface SoundNews {
  /** Called just before the sound is heard. */
  onStart: () => void;
  /** Called when it can't be heard any more, as during a phone call. It is then paused. */
  onLost: () => void;
}

/** Plays a sound. Resolves when it has ended, and rejects as soon as it is stopped. */
export async function playSound(file: ArrayBuffer, signal: AbortSignal, { onStart, onLost }: SoundNews): Promise<void> {
  const output = (context ??= openContext());
  const endUse = beginAudioUse('playback');
  voices += 1;
  pause(false);
  try {
    const sound = await unlessStopped(signal, () => decode(output, file));
    onStart();
    let position: number | null = 0;
    while (position !== null) position = await playFrom(position, sound, signal, onLost);
  } finally {
    voices -= 1;
    setTimeout(() => {
      endUse();
      runOrRest();
    }, LATENCY_MS);
  }
}

/**
 * Plays a sound from a position, in seconds, to its end. Resolves with null then, or with the position that it has
 * reached when another context takes over.
 */
async function playFrom(
  position: number,
  buffer: AudioBuffer,
  signal: AbortSignal,
  onLost: () => void,
): Promise<number | null> {
  const output = context!;
  const source = new AudioBufferSourceNode(output, { buffer });
  source.connect(output.destination);
  const endEnergy = tellVoiceEnergy(source);
  const lose = () => {
    pause(true);
    onLost();
  };
  const endWatch = watchSound(output, () => isPaused, lose);
  const start = output.currentTime;
  const over = new Promise<number | null>((resolve) => {
    source.addEventListener('ended', () => resolve(null), { once: true });
    moveVoice = () => resolve(position + output.currentTime - start);
  });
  source.start(0, position);
  try {
    return await unlessStopped(signal, () => over);
  } finally {
    // The sound is stopped and not only disconnected: browsers keep all that plays in memory.
    source.stop();
    endWatch();
    endEnergy();
    if (output !== context) void output.close().catch(() => {});
  }
}

async function decode(output: AudioContext, file: ArrayBuffer): Promise<AudioBuffer> {
  try {
    // A copy is decoded, since decoding empties its input, which may be played again.
    return await output.decodeAudioData(file.slice(0));
  } catch (error) {
    throw new Error('收到的声音无法播放', { cause: error });
  }
}

const ENERGY = 'voice-energy';

/**
 * Tells plug-ins how loud the voice is, once a frame, so that a figure's mouth can move by it. Returns a function that
 * ends this, with the mouth closed.
 */
function tellVoiceEnergy(source: AudioNode): () => void {
  const bus = pluginHost.current;
  if (!bus?.hasListeners(ENERGY)) return () => {};
  const analyser = new AnalyserNode(source.context, { fftSize: 256 });
  source.connect(analyser);
  const loudness = new Uint8Array(analyser.frequencyBinCount);
  let frame = 0;
  const tell = () => {
    analyser.getByteFrequencyData(loudness);
    // While the sound is paused, the analyser repeats its last levels.
    const sum = isPaused ? 0 : loudness.reduce((total, level) => total + level, 0);
    bus.emit(ENERGY, sum / loudness.length / 128);
    frame = requestAnimationFrame(tell);
  };
  tell();
  return () => {
    cancelAnimationFrame(frame);
    bus.emit(ENERGY, 0);
  };
}
