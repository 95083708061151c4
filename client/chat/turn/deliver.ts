/** Brings a reply to the user: into the conversation, and to their ears. */
import { unlessStopped } from '../../base/unless-stopped.ts';
import { live2dService } from '../../platform/runtime.ts';
import { Store } from '../../platform/store/index.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage } from '../../state/records.ts';
import { agent, speech, type SpeechService } from '../services.ts';
import { estimateVoiceDurationSeconds } from '../speakable-text.ts';
import { summariseWhenDue } from './auto-memory.ts';
import type { Reply } from './reply.ts';
import { holdToolReply } from './tool-replies.ts';
import { guarded, type Turn } from './turn.ts';

/** The replies that are about to speak by themselves. Until they have, they can't be played by hand. */
export const pendingAutomaticVoiceMessageIds = new Set<string>();

/**
 * Commits the reply exactly once: at once, or with the first sound of its voice. Speech is an
 * addition and never a gate: whatever becomes of it, the text stands.
 */
export async function deliverReply(turn: Turn, reply: Reply, voice: SpeechService | null): Promise<void> {
  const { message } = reply;
  const { id } = message;
  const commit = once(() => commitReply(turn, reply));
  if (!voice) return commit();

  pendingAutomaticVoiceMessageIds.add(id);
  const textFirst = state.settings.replyDisplayMode !== 'simultaneous';
  if (textFirst) commit();

  const text = await textToSpeak(voice, reply, turn.signal).catch((error) => {
    console.error('[TTS] 准备语音时出错，保留文字回复:', error);
  });
  if (!text) {
    pendingAutomaticVoiceMessageIds.delete(id);
    return commit();
  }
  const shown = new Promise<void>((resolve) => {
    const show = () => {
      commit();
      resolve();
    };
    void playVoice(voice, message, text, turn.conversationId, show).finally(() =>
      pendingAutomaticVoiceMessageIds.delete(id),
    );
  });
  if (textFirst) return;

  turn.release();
  turn.tell({ type: 'voice' });
  await shown;
}

function once(action: () => void): () => void {
  let done = false;
  return () => {
    if (done) return;
    done = true;
    action();
  };
}

/** Puts the reply into its conversation, and does what it asks for. One that was deleted meanwhile stays deleted. */
function commitReply(turn: Turn, { message, taggedText }: Reply) {
  const conversation = findConversation(turn.conversationId);
  if (!conversation) return turn.settle('dropped');

  if (message.toolCalls && !message.hidden) holdToolReply(turn, message.id, turn.isTyped);
  conversation.updatedAt = new Date().toISOString();
  turn.commit(message, conversation);
  saveConversations();
  // A reply has cost time and money: write it now, without the debounce.
  Store._flush();
  turn.settle('replied', { tools: Boolean(message.toolCalls) });

  // What the user has stopped acts no more.
  if (!turn.signal.aborted)
    guarded(() => agent.current?.carryOut(turn, { taggedText, toolCalls: message.toolCalls ?? [] }));
  void summariseWhenDue(conversation);
}

/** Null when there is no speech output or nothing to speak with. */
export function configuredSpeech(): SpeechService | null {
  return speech.current?.isTtsConfigured(state.settings) ? speech.current : null;
}

/** Empty when nothing is to be heard; where the user should know why, the message then says so. */
async function textToSpeak(voice: SpeechService, reply: Reply, signal: AbortSignal): Promise<string> {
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
async function playVoice(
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

/** The plug-in that shows the persona moves its lips. */
function presenter() {
  const service = live2dService();
  return service?.isOpen?.() ? service : null;
}
