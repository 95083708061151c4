/** Whose voice is heard. There is one at a time; stopping it ends all that it waits for. */
import type { ClientApiError } from '../../base/errors/client-api-error.ts';
import { port } from '../../base/port.ts';
import { pauseSound } from './loudspeaker.ts';
import { speakText } from './speak.ts';

export type VoiceStatus = 'idle' | 'loading' | 'playing' | 'paused';

interface VoiceSession {
  readonly messageId: string;
  readonly stop: AbortController;
  status: VoiceStatus;
  /** False when there was nothing to say. */
  task: Promise<boolean>;
}

interface VoiceError {
  /** Empty when nothing has failed. */
  text: string;
  cause?: ClientApiError | undefined;
}

let activeVoiceSession: VoiceSession | null = null;
/** Why a message's last voice failed. */
const messageVoiceErrors = new Map<string, VoiceError>();

/** The state or the error of a message's voice is another one now. */
export const voiceChanged = port<[messageId: string]>('[TTS] 语音卡片没有更新:');

export const voiceStatus = (messageId: string): VoiceStatus =>
  activeVoiceSession?.messageId === messageId ? activeVoiceSession.status : 'idle';

export const messageVoiceError = (messageId: string): VoiceError => messageVoiceErrors.get(messageId) ?? { text: '' };

/** The user has filled in what she lacked. */
export function forgetVoiceErrors() {
  for (const messageId of messageVoiceErrors.keys()) setMessageVoiceError(messageId, '');
}

export function setMessageVoiceError(messageId: string, text: string, cause?: ClientApiError) {
  if (text) messageVoiceErrors.set(messageId, { text, cause });
  else messageVoiceErrors.delete(messageId);
  voiceChanged.call(messageId);
}

/**
 * Stops whatever is heard and speaks. Finding the words may take time, and is part of the voice's loading.
 * `onStart` comes with the first sound, and `onEnd` when nobody has stopped the voice before its end. Resolves when
 * it is over or stopped, with false if there was nothing to say. While a message's voice lasts, further calls for it
 * join it.
 */
export function startVoicePlaybackOnce(
  messageId: string,
  findWords: () => Promise<string>,
  onStart?: () => void,
  onEnd?: () => void,
): Promise<boolean> {
  if (activeVoiceSession?.messageId === messageId) {
    console.log('[TTS] 复用同一消息正在进行的播放任务');
    return activeVoiceSession.task;
  }
  stopActiveVoicePlayback();
  const session: VoiceSession = {
    messageId,
    stop: new AbortController(),
    status: 'loading',
    task: Promise.resolve(true),
  };
  activeVoiceSession = session;
  setMessageVoiceError(messageId, '');
  session.task = play(session, findWords, onStart, onEnd);
  return session.task;
}

async function play(
  session: VoiceSession,
  findWords: () => Promise<string>,
  onStart?: () => void,
  onEnd?: () => void,
): Promise<boolean> {
  const { messageId, stop } = session;
  const { signal } = stop;
  try {
    const hasSpoken = await speakText(findWords, signal, () => {
      session.status = 'playing';
      voiceChanged.call(messageId);
      onStart?.();
    });
    onEnd?.();
    return hasSpoken;
  } catch (error) {
    if (signal.aborted) return true;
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
