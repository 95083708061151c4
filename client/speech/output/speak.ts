/** Text to sound: from the last voices, or else from the provider. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { generateTtsAudio } from '../../chat/speech/output.ts';
import { activeTtsProvider } from '../../chat/speech/output-settings.ts';
import { sanitizeTtsText } from '../../chat/speakable-text.ts';
import { state } from '../../state/app-state.ts';
import { getCachedTtsAudio, saveCachedTtsAudio } from './audio-cache.ts';
import { playSound } from './loudspeaker.ts';

interface SpeakOptions {
  /** Ends every wait: for the provider, for its file, and for the end of the sound. */
  signal: AbortSignal;
  onStart: () => void;
  /** Without one, the sound is not kept. */
  cacheKey?: string | undefined;
}

/** Resolves at the end of the sound. False when there was nothing to say. */
export async function speakText(text: string, { signal, onStart, cacheKey }: SpeakOptions): Promise<boolean> {
  const spoken = sanitizeTtsText(text, state.settings.ttsLang === 'chinese');
  if (!spoken) return false;
  const kept = cacheKey && getCachedTtsAudio(cacheKey);
  if (kept) {
    try {
      await playSound(kept.bytes, signal, onStart);
      return true;
    } catch (error) {
      if (signal.aborted) throw error;
      console.warn('[TTS Cache] 缓存播放失败，将重新生成:', error);
    }
  }

  const provider = activeTtsProvider();
  if (!provider)
    throw new ClientApiError(
      'APP_KEY_MISSING',
      '还没有可用的文字转语音服务：先在 设置 → 模型 → 文字转语音 里点「＋新增」添加一家并填好 Key',
    );
  const audio = await unlessStopped(signal, () => generateTtsAudio(spoken, provider, signal));
  if (cacheKey) saveCachedTtsAudio(cacheKey, audio);
  await playSound(audio.bytes, signal, onStart);
  return true;
}
