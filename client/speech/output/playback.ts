/** Whose voice is heard. There is one at a time; stopping it ends all that it waits for. */
import { isAbortError } from '../../base/errors/client-api-error.ts';
import { port } from '../../base/port.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { pauseSound } from './loudspeaker.ts';
import { speakText } from './speak.ts';

export type VoiceStatus = 'idle' | 'loading' | 'playing' | 'paused';

export interface SpeakResult {
  /** Stopped, or replaced by another voice. */
  cancelled?: true;
  /** There was nothing to say. */
  empty?: true;
}

interface VoiceOptions {
  /** Comes with the first sound. */
  onStart?: (() => void) | undefined;
  /** The sound is kept under this key for the next time. */
  cacheKey?: ((text: string) => string) | undefined;
}

interface VoiceSession {
  readonly messageId: string;
  readonly stop: AbortController;
  status: VoiceStatus;
  task: Promise<SpeakResult>;
}

let activeVoiceSession: VoiceSession | null = null;
/** Why a message's last voice failed. */
const messageVoiceErrors = new Map<string, string>();

/** The state or the error of a message's voice is another one now. */
export const voiceChanged = port<[messageId: string]>('[TTS] 语音卡片没有更新:');

export const voiceStatus = (messageId: string): VoiceStatus =>
  activeVoiceSession?.messageId === messageId ? activeVoiceSession.status : 'idle';

export const messageVoiceError = (messageId: string): string => messageVoiceErrors.get(messageId) ?? '';

export function setMessageVoiceError(messageId: string, text: string) {
  if (text) messageVoiceErrors.set(messageId, text);
  else messageVoiceErrors.delete(messageId);
  voiceChanged.call(messageId);
}

/**
 * Stops whatever is heard and speaks. `text` may still have to be made, which is part of the voice's
 * loading. While a message's voice lasts, further calls for it join it.
 */
export function startVoicePlaybackOnce(
  messageId: string,
  text: string | (() => Promise<string>),
  options: VoiceOptions = {},
): Promise<SpeakResult> {
  if (activeVoiceSession?.messageId === messageId) {
    console.log('[TTS] 复用同一消息正在进行的播放任务');
    return activeVoiceSession.task;
  }
  stopActiveVoicePlayback();
  const session: VoiceSession = {
    messageId,
    stop: new AbortController(),
    status: 'loading',
    task: Promise.resolve({}),
  };
  activeVoiceSession = session;
  setMessageVoiceError(messageId, '');
  session.task = play(session, text, options);
  return session.task;
}

async function play(
  session: VoiceSession,
  text: string | (() => Promise<string>),
  { onStart, cacheKey }: VoiceOptions,
) {
  const { messageId, stop } = session;
  const { signal } = stop;
  try {
    const words = typeof text === 'string' ? text : await unlessStopped(signal, text);
    const isHeard = await speakText(words, {
      signal,
      cacheKey: cacheKey?.(words),
      onStart() {
        session.status = 'playing';
        voiceChanged.call(messageId);
        onStart?.();
      },
    });
    return isHeard ? {} : { empty: true as const };
  } catch (error) {
    if (signal.aborted || isAbortError(error)) return { cancelled: true as const };
    throw error;
  } finally {
    if (activeVoiceSession === session) {
      activeVoiceSession = null;
      voiceChanged.call(messageId);
    }
  }
}

export function stopActiveVoicePlayback() {
  // Plug-ins may speak with the browser's own voice.
  globalThis.speechSynthesis?.cancel();
  const session = activeVoiceSession;
  activeVoiceSession = null;
  if (!session) return;
  session.stop.abort();
  voiceChanged.call(session.messageId);
}

/** Pauses the message's voice, or goes on where it was paused. False when it isn't the one that is heard. */
export function toggleVoicePlayback(messageId: string): boolean {
  const session = activeVoiceSession;
  if (session?.messageId !== messageId) return false;
  if (session.status === 'loading') console.log('[TTS] 语音仍在生成，点击复用当前任务');
  else {
    session.status = session.status === 'playing' ? 'paused' : 'playing';
    pauseSound(session.status === 'paused');
    voiceChanged.call(messageId);
  }
  return true;
}
