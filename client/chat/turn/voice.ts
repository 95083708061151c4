import { unlessStopped } from '../../base/unless-stopped.ts';
import { live2dService } from '../../platform/runtime.ts';
import { state } from '../../state/app-state.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage } from '../../state/records.ts';
import { speech, type SpeechService } from '../services.ts';
import { estimateVoiceDurationSeconds } from '../speakable-text.ts';
import { guarded } from './guarded.ts';
import type { Reply } from './reply.ts';

/** Null when there is no speech output or nothing to speak with. */
export function configuredSpeech(): SpeechService | null {
  return speech.current?.isTtsConfigured(state.settings) ? speech.current : null;
}

/** Empty when nothing is to be heard; where the user should know why, the message then says so. */
export async function textToSpeak(voice: SpeechService, reply: Reply, signal: AbortSignal): Promise<string> {
  const { message, taggedText, japanese } = reply;
  // The speech output itself passes over the tags.
  const text = japanese ? await japaneseScript(voice, message, signal) : taggedText;
  if (signal.aborted) return '';
  if (!text) {
    voice.setMessageVoiceError(message.id, '本次回复没有可播放的语音，已保留文字回复。');
    return '';
  }
  if (live2dService()?.isVoiceMuted?.()) {
    console.log('[TTS] AI 声音已静音，跳过语音播放，保留文字回复');
    return '';
  }
  return text;
}

/** The reply's own script, else a translation. Chinese never takes its place. */
async function japaneseScript(voice: SpeechService, message: ChatMessage, signal: AbortSignal): Promise<string> {
  const written = voice.getJapaneseVoiceText(message);
  if (written) return written;
  try {
    const translated = await unlessStopped(signal, () => voice.ensureJapaneseVoiceText(message));
    if (translated) {
      console.log('[TTS] 已生成仅含对白的日语朗读文本');
      saveConversations(); // The script is now part of the message.
    } else {
      console.warn('[TTS] 未能生成日语朗读稿，本轮不播放中文兜底');
    }
    return translated;
  } catch (error) {
    if (!signal.aborted) console.warn('[TTS] 日语翻译失败，本轮不播放中文兜底:', (error as Error).message);
    return '';
  }
}

/** Plays a reply's voice. `show` is called with the first sound, or as soon as it is clear that there will be none. */
export async function playVoice(
  voice: SpeechService,
  message: ChatMessage,
  text: string,
  conversationId: string,
  show: () => void,
) {
  const { id } = message;
  let heard = false;
  const onStart = () => {
    heard = true;
    voice.clearMessageVoiceError(id);
    show();
    voice.markVoicePlaybackStarted(id, estimateVoiceDurationSeconds(text));
    guarded(() => presenter()?.speakStart?.());
  };
  const onEnd = () => {
    voice.setVoicePlaybackState(id, false);
    guarded(() => presenter()?.speakEnd?.());
  };
  const fail = (reason: string) => {
    voice.setVoicePlaybackState(id, false);
    voice.setMessageVoiceError(id, reason);
  };

  try {
    const cacheKey = voice.buildMessageTtsCacheKey(message, text, conversationId);
    const { cancelled } = await voice.startVoicePlaybackOnce(id, text, onStart, { cacheKey, onEnd });
    show();
    if (heard || cancelled) return;
    console.warn('[TTS] 没有收到可播放语音，降级为纯文字回复（正文与记录均保留）');
    fail('本次语音未能生成，已保留文字回复。');
  } catch (error) {
    show();
    if (voice.isVoiceCancellation(error)) return;
    console.error('[TTS] 自动语音播放失败:', error);
    fail(`语音生成失败：${voice.voiceErrorSummary(error)}`);
  }
}

/** Whoever shows the persona moves its lips. */
function presenter() {
  const service = live2dService();
  return service?.isOpen?.() ? service : null;
}
