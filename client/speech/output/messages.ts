/** Messages in the persona's voice. */
import { type ClientApiError, toClientApiError } from '../../base/errors/client-api-error.ts';
import { lookupTable } from '../../base/json.ts';
import { cutText } from '../../base/text.ts';
import { translateToJapanese } from '../../chat/roleplay/voice-script.ts';
import { sanitizeTtsText } from '../../chat/speakable-text.ts';
import { findConversation, getCurrentConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { loadHistory } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage } from '../../state/records.ts';
import {
  setMessageVoiceError,
  startVoicePlaybackOnce,
  stopActiveVoicePlayback,
  toggleVoicePlayback,
} from './playback.ts';

/** For the button on a message: plays, pauses, and goes on. */
export async function replayAIMessage(messageId: string) {
  // A press on the voice that is already loading, playing or paused ends here, before the history
  // is loaded for it.
  if (toggleVoicePlayback(messageId)) return;
  const conversation = getCurrentConversation();
  const message = conversation && (await loadHistory(conversation)).find(({ id }) => id === messageId);
  if (message) await speakMessage(message, conversation.id);
}

/** See `SpeechService`. */
export async function speakMessage(message: ChatMessage, conversationId: string, onStart?: () => void): Promise<void> {
  const { id, text } = message;
  const isJapanese = state.settings.ttsLang === 'japanese';
  // Handed over as a function, so that a call which joins a running voice doesn't ask for a
  // translation.
  const findWords = async () => (isJapanese ? ensureJapaneseVoiceText(message) : text);
  // With the conversation goes the player, by which the user could stop the voice.
  const unfollow = changes.conversations.add(() => {
    if (!findConversation(conversationId)) stopActiveVoicePlayback();
  });
  try {
    // False means that there was nothing to say. A stopped voice resolves with true, so a stop
    // leaves no notice below the message.
    if (await startVoicePlaybackOnce(id, findWords, onStart)) return;
    // If words remain after sanitizing, it is the Japanese script that is missing. A message with
    // nothing to speak gets the general notice instead.
    const lacksScript = isJapanese && sanitizeTtsText(text);
    setMessageVoiceError(id, lacksScript ? NO_SCRIPT : '本次回复没有可播放的语音，已保留文字回复。');
  } catch (error) {
    console.error('[TTS] 语音播放失败:', error);
    const failure = toClientApiError(error);
    setMessageVoiceError(id, `语音生成失败：${voiceErrorSummary(failure)}`, failure);
  } finally {
    unfollow();
  }
}

const NO_SCRIPT = '未能生成日语朗读稿，本次不会回退播放中文，请稍后重试。';

/**
 * Hiragana and katakana. Ideographs alone don't match, since Chinese uses them too.
 */
const KANA = /[\u3040-\u30ff]/;
/** Paid for once, however often the user asks meanwhile. */
const pendingJapaneseVoiceTextTasks = new WeakMap<ChatMessage, Promise<string>>();

/** The message's Japanese script. A message without one gets a translation, for good. Empty when there is nothing to say. */
function ensureJapaneseVoiceText(message: ChatMessage): Promise<string> {
  const written = message.voiceJp?.trim() ?? '';
  if (KANA.test(written)) return Promise.resolve(written);
  let task = pendingJapaneseVoiceTextTasks.get(message);
  if (!task) {
    // The entry goes after a failure as well, so the next press tries again. After a success the
    // script is found on the message itself.
    task = translate(message).finally(() => pendingJapaneseVoiceTextTasks.delete(message));
    pendingJapaneseVoiceTextTasks.set(message, task);
  }
  return task;
}

async function translate(message: ChatMessage): Promise<string> {
  const dialogue = sanitizeTtsText(message.text);
  // Without dialogue no translation is asked for: the empty string passes through, fails the kana
  // test and comes back as ''.
  const script = dialogue && (await translateToJapanese(dialogue)).trim();
  if (!KANA.test(script)) return '';
  // Set before saving, so that the stored conversation contains it and later calls return it
  // without a request.
  message.voiceJp = script;
  saveConversations();
  return script;
}

const REASONS = lookupTable<string>({
  APP_KEY_INVALID: 'Key 无效或已失效，请在设置中更换',
  MINIMAX_QUOTA_EXHAUSTED: '服务额度或余额不足，请检查服务商账号',
  RATE_LIMITED: '请求过于频繁，请稍后再试',
  UPSTREAM_RATE_LIMITED: '请求过于频繁，请稍后再试',
  REQUEST_TIMEOUT: '请求超时，请稍后重试',
  NETWORK_ERROR: '请求没能发出去（网络或跨域问题）',
});
const LONGEST_REASON = 80;

/** Short enough for the line under a message. */
function voiceErrorSummary({ code, message }: ClientApiError): string {
  const text = message.replace(/\s+/g, ' ').trim();
  // A text of 80 is shown whole; one of 81 is cut and gets an ellipsis.
  const own = text.length > LONGEST_REASON ? `${cutText(text, LONGEST_REASON)}…` : text;
  // A known code wins over the error's own words. The general advice is left for an unknown code
  // with a blank message.
  return REASONS[code] ?? (own || '请稍后重试');
}
