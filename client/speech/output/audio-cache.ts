/** The last voices, so that playing one again costs nothing. */
import type { TtsAudio } from '../../chat/speech/output.ts';
import { activeTtsProvider } from '../../chat/speech/output-settings.ts';
import { sanitizeTtsText } from '../../chat/speakable-text.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';

const TTS_MEMORY_LIMIT = 5;

/** The least recently used comes first. */
const ttsMemoryCache = new Map<string, TtsAudio>();

export function getCachedTtsAudio(key: string): TtsAudio | null {
  const audio = ttsMemoryCache.get(key);
  if (!audio) return null;
  ttsMemoryCache.delete(key);
  ttsMemoryCache.set(key, audio);
  return audio;
}

export function saveCachedTtsAudio(key: string, audio: TtsAudio) {
  ttsMemoryCache.delete(key);
  ttsMemoryCache.set(key, audio);
  const [oldest] = ttsMemoryCache.keys();
  if (ttsMemoryCache.size > TTS_MEMORY_LIMIT) ttsMemoryCache.delete(oldest!);
}

/** Says all that the sound depends on. */
export function buildMessageTtsCacheKey({ id }: ChatMessage, text: string): string {
  const { ttsLang, ttsSpeed, ttsVolume, mimoTtsCloneSample, mimoTtsCloneSampleName } = state.settings;
  const { id: provider, model, voice, voiceDesignPrompt } = activeTtsProvider() ?? {};
  // A sample is a recording of some megabytes.
  const sample = [mimoTtsCloneSampleName, mimoTtsCloneSample.length];
  const speaker = [provider, model, voice, voiceDesignPrompt, ...sample];
  return JSON.stringify([id, ...speaker, ttsLang, ttsSpeed, ttsVolume, sanitizeTtsText(text)]);
}
