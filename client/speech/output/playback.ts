/**
 * Messages in the persona's voice. One voice is heard at a time; stopping it ends all that it waits for: a translation,
 * the provider, or its own end.
 */
import { causeInShort } from '../../base/errors/causes.ts';
import { type ClientApiError, toClientApiError } from '../../base/errors/client-api-error.ts';
import { quoteOf } from '../../base/errors/reply-words.ts';
import { port } from '../../base/port.ts';
import { inOneLine } from '../../base/text.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { ensureJapaneseVoiceText, sanitizeTtsText } from '../../chat/spoken-text.ts';
import { isTurnedDown } from '../../providers/speech/output-settings.ts';
import { generateTtsAudio, readyTtsProvider } from '../../providers/speech/output.ts';
import { findConversation, getCurrentConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { loadHistoryUntil } from '../../state/conversation-records.ts';
import type { ChatMessage, ProviderProfile } from '../../state/records.ts';
import type { PlaybackSetting } from '../../ui/error-alert.ts';
import { pauseSound, playSound, type SoundNews } from './loudspeaker.ts';

/** Plays a message, pauses it, or goes on: what the button on the message does. */
export async function replayAIMessage(messageId: string) {
  if (toggleVoicePlayback(messageId)) return;
  const conversation = getCurrentConversation();
  if (!conversation) return;
  const find = (messages: readonly ChatMessage[]) => messages.find(({ id }) => id === messageId);
  const message = find(await loadHistoryUntil(conversation, (messages) => find(messages) !== undefined));
  if (message) await speakMessage(message, conversation.id);
}

/** See `SpeechService`. */
export async function speakMessage(message: ChatMessage, conversationId: string, onStart?: () => void): Promise<void> {
  const { id, text } = message;
  // A message without words, such as "……", has no player, and nothing has failed.
  if (!sanitizeTtsText(message.voiceJp || text)) return;
  if (isTurnedDown()) return setMessageVoiceError(id, '音量是 0，所以没有声音。', { setting: 'ttsVolume' });
  const isJapanese = state.settings.ttsLang === 'japanese';
  const findWords = async () => (isJapanese ? ensureJapaneseVoiceText(message) : text);
  // A deleted conversation has no player any more, by which the user could stop the voice.
  const unfollow = changes.conversations.add(() => {
    if (!findConversation(conversationId)) stopActiveVoicePlayback();
  });
  try {
    if (await startVoicePlaybackOnce(id, findWords, { onStart, hasPlayer: true })) return;
    if (isJapanese) setMessageVoiceError(id, NO_SCRIPT, { setting: 'ttsLang' });
    else setMessageVoiceError(id, '本次回复没有可播放的语音，已保留文字回复。');
  } catch (error) {
    console.error('[TTS] 语音播放失败:', error);
    const failure = toClientApiError(error);
    setMessageVoiceError(id, `语音生成失败：${voiceErrorSummary(failure)}`, { cause: failure });
  } finally {
    unfollow();
  }
}

const NO_SCRIPT = '未能生成日语朗读稿，本次不会回退播放中文，请稍后重试。';

/** The reason of a failure, short enough for the line under a message. */
function voiceErrorSummary({ code, message, words }: ClientApiError): string {
  const reason = causeInShort(code);
  if (!reason) return quoteOf(inOneLine(message)) || '请稍后重试';
  return words ? `${reason}。服务商返回：${quoteOf(inOneLine(words))}` : reason;
}

export type VoiceStatus = 'idle' | 'loading' | 'playing' | 'paused';

interface VoiceSession {
  readonly messageId: string;
  readonly stop: AbortController;
  status: VoiceStatus;
  /** Resolves when the voice is over; with false when there was nothing to say. */
  task: Promise<boolean>;
}

interface VoiceError {
  /** The reason for the user; empty when nothing has failed. */
  text: string;
  cause?: ClientApiError;
  /** What the user can change about it, beside the provider. */
  setting?: PlaybackSetting;
}

let activeVoiceSession: VoiceSession | null = null;
export const isSpeaking = () => activeVoiceSession !== null;

/** See `SpeechService`. */
export async function untilSilent() {
  while (activeVoiceSession && activeVoiceSession.status !== 'paused')
    await new Promise<void>((resolve) => {
      const unfollow = voiceChanged.add(() => {
        unfollow();
        resolve();
      });
    });
}

/** Why a message's last voice failed. */
const messageVoiceErrors = new Map<string, VoiceError>();

/** The status or the error of a message's voice has changed. */
export const voiceChanged = port<[messageId: string]>('[TTS] 语音卡片没有更新:');

export const voiceStatus = (messageId: string): VoiceStatus =>
  activeVoiceSession?.messageId === messageId ? activeVoiceSession.status : 'idle';

export const messageVoiceError = (messageId: string): VoiceError => messageVoiceErrors.get(messageId) ?? { text: '' };

/** Clears the failures, once the user has changed what stood in the way of the persona's voice. */
export function forgetVoiceErrors() {
  for (const messageId of messageVoiceErrors.keys()) setMessageVoiceError(messageId, '');
}

function setMessageVoiceError(messageId: string, text: string, remedy: Omit<VoiceError, 'text'> = {}) {
  if (text) messageVoiceErrors.set(messageId, { text, ...remedy });
  else messageVoiceErrors.delete(messageId);
  voiceChanged.call(messageId);
}

interface VoiceOptions {
  /** Called with the first sound. */
  onStart?: (() => void) | undefined;
  /** Called at the end, unless the voice was stopped. */
  onEnd?: (() => void) | undefined;
  /** Whether the user has a player, by which they can let the voice go on. Without it, one that gets lost ends. */
  hasPlayer?: boolean;
}

/**
 * Speaks a text, and stops any other voice. `findWords` may take time, and is part of the voice's loading. Resolves when
 * it is over or stopped, with false if there was nothing to say. While a message's voice lasts, further calls for it join
 * it.
 */
export function startVoicePlaybackOnce(
  messageId: string,
  findWords: () => Promise<string>,
  options: VoiceOptions = {},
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
  session.task = play(session, findWords, options);
  return session.task;
}

async function play(
  session: VoiceSession,
  findWords: () => Promise<string>,
  { onStart, onEnd, hasPlayer }: VoiceOptions,
): Promise<boolean> {
  const { messageId, stop } = session;
  const { signal } = stop;
  try {
    const hasSpoken = await speakText(findWords, signal, {
      onStart() {
        session.status = 'playing';
        voiceChanged.call(messageId);
        onStart?.();
      },
      onLost() {
        // Browsers keep a page silent until it was pressed. A voice that waited in it would stand in the way of the next.
        if (!hasPlayer || navigator.userActivation?.hasBeenActive === false) return stopActiveVoicePlayback();
        session.status = 'paused';
        voiceChanged.call(messageId);
      },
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

/** Pauses the message's voice, or goes on where it was paused. Returns false when another voice is heard, or none. */
function toggleVoicePlayback(messageId: string): boolean {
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

/**
 * Speaks a text with a kept sound, or else with a new one from the provider. Resolves at the end of the sound, with
 * false if there was nothing to say. `signal` ends every wait.
 */
async function speakText(findWords: () => Promise<string>, signal: AbortSignal, news: SoundNews): Promise<boolean> {
  // The provider is checked first, since finding the words may mean to pay for a translation.
  const provider = await unlessStopped(signal, readyTtsProvider);
  if (isTurnedDown()) return true;
  const text = await unlessStopped(signal, findWords);
  const spoken = sanitizeTtsText(text, state.settings.ttsLang === 'chinese');
  if (!spoken) return false;
  const key = cacheKey(spoken, provider);
  const audio =
    ttsMemoryCache.get(key) ?? (await unlessStopped(signal, () => generateTtsAudio(spoken, provider, signal)));
  await playSound(audio, signal, {
    ...news,
    onStart() {
      // The sound is kept only now: one that can't be decoded has to be made anew.
      keepSound(key, audio);
      news.onStart();
    },
  });
  return true;
}

const TTS_MEMORY_LIMIT = 5;

/** The last sounds, so that playing one again costs nothing. The least recently used comes first. */
const ttsMemoryCache = new Map<string, ArrayBuffer>();

function keepSound(key: string, audio: ArrayBuffer) {
  ttsMemoryCache.delete(key);
  ttsMemoryCache.set(key, audio);
  const [oldest] = ttsMemoryCache.keys();
  if (ttsMemoryCache.size > TTS_MEMORY_LIMIT) ttsMemoryCache.delete(oldest!);
}

/** The key of a kept sound, made of all that the sound depends on. */
function cacheKey(spoken: string, { id, model, voice, voiceDesignPrompt }: ProviderProfile): string {
  const { ttsLang, ttsSpeed, ttsVolume, mimoTtsCloneSample, mimoTtsCloneSampleName } = state.settings;
  // The name and length stand for the sample, a recording of some megabytes.
  const sample = [mimoTtsCloneSampleName, mimoTtsCloneSample.length];
  return JSON.stringify([id, model, voice, voiceDesignPrompt, sample, ttsLang, ttsSpeed, ttsVolume, spoken]);
}
