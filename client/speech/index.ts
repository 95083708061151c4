/*
 * Connects the voice features to the rest of the client. startSpeech hands startAll three labelled
 * starters, and startVoices fills the ports through which chat, speech providers and buttons reach
 * playback and the built-in sample.
 */
import { startAll } from '../base/start.ts';
import { speech } from '../chat/services.ts';
import { cloneSample } from '../providers/speech/output-settings.ts';
import { controls } from '../ui/controls.ts';
import { startCloneSampleControls } from './clone-sample/controls.ts';
import { ensureBuiltinMimoCloneSample } from './clone-sample/sample.ts';
import { startDictation } from './input/dictation.ts';
import { startLoudspeaker } from './output/loudspeaker.ts';
import { replayAIMessage, speakMessage, stopActiveVoicePlayback, untilSilent } from './output/playback.ts';
import { startVoiceCards } from './output/voice-card.ts';

export const startSpeech = () =>
  startAll([
    ['朗读', startVoices],
    ['语音输入', startDictation],
    ['参考音频', startCloneSampleControls],
  ]);

function startVoices() {
  speech.provide({ speakMessage, stopActiveVoicePlayback, untilSilent });
  // Handing this over loads nothing: the sample is fetched when the function is called while the
  // settings hold none.
  cloneSample.provide({ ensureBuiltinMimoCloneSample });
  controls.replay.provide(replayAIMessage);
  startLoudspeaker();
  startVoiceCards();
  // An earlier version kept all voices in this database.
  globalThis.indexedDB?.deleteDatabase('ostrel_open_tts_cache_v1');
}
