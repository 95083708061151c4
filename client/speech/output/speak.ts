/** Text to sound: one of the last sounds, or else a new one from the provider. */
import { unlessStopped } from '../../base/unless-stopped.ts';
import { sanitizeTtsText } from '../../chat/speakable-text.ts';
import { generateTtsAudio, readyTtsProvider } from '../../providers/speech/output.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { playSound } from './loudspeaker.ts';

/**
 * Resolves at the end of the sound, with false if there was nothing to say. `signal` ends every wait: for
 * the words, for the provider, for its file, and for the end of the sound.
 */
export async function speakText(
  findWords: () => Promise<string>,
  signal: AbortSignal,
  onStart: () => void,
): Promise<boolean> {
  // First: finding the words may mean to pay for a translation.
  const provider = await unlessStopped(signal, readyTtsProvider);
  const text = await unlessStopped(signal, findWords);
  const spoken = sanitizeTtsText(text, state.settings.ttsLang === 'chinese');
  if (!spoken) return false;
  const key = cacheKey(spoken, provider);
  const audio =
    ttsMemoryCache.get(key) ?? (await unlessStopped(signal, () => generateTtsAudio(spoken, provider, signal)));
  await playSound(audio, signal, () => {
    // Not before: what can't be decoded has to be made anew.
    keep(key, audio);
    onStart();
  });
  return true;
}

const TTS_MEMORY_LIMIT = 5;

/** Playing one of the last sounds again costs nothing. The least recently used comes first. */
const ttsMemoryCache = new Map<string, ArrayBuffer>();

function keep(key: string, audio: ArrayBuffer) {
  ttsMemoryCache.delete(key);
  ttsMemoryCache.set(key, audio);
  const [oldest] = ttsMemoryCache.keys();
  if (ttsMemoryCache.size > TTS_MEMORY_LIMIT) ttsMemoryCache.delete(oldest!);
}

/** All that the sound depends on. */
function cacheKey(spoken: string, { id, model, voice, voiceDesignPrompt }: ProviderProfile): string {
  const { ttsLang, ttsSpeed, ttsVolume, mimoTtsCloneSample, mimoTtsCloneSampleName } = state.settings;
  // A sample is a recording of some megabytes.
  const sample = [mimoTtsCloneSampleName, mimoTtsCloneSample.length];
  return JSON.stringify([id, model, voice, voiceDesignPrompt, sample, ttsLang, ttsSpeed, ttsVolume, spoken]);
}
