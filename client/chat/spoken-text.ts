/** The part of a reply that is spoken, in Chinese or Japanese, and how long that takes. */
import { hasKana, isJapanese } from '../base/japanese.ts';
import { readAloud } from '../base/markdown/aloud.ts';
import { withoutEnd } from '../base/text.ts';
import { callChatAPI } from '../providers/call-chat.ts';
import { state } from '../state/app-state.ts';
import { saveConversations } from '../state/conversations.ts';
import type { ChatMessage } from '../state/records.ts';
import { withoutTagsAndScenes } from './roleplay/reply-tags.ts';

/** Stage directions in brackets. Nested ones are removed one layer at a time. */
const DIRECTIONS = /（[^（）]*）|\([^()]*\)|【[^【】]*】|\[[^[\]]*\]/g;
const DIRECTION_LAYERS = 4;

/** Stage directions between asterisks, as in "*低头* 晚安". Whoever stresses a word has others right beside it. */
const STARRED_DIRECTIONS = /(?<=^|[\s。！？…”」])\*(?=[^*\n]*\p{Script=Han})[^\s*][^*\n]*\*(?=$|[\s“「])/gmu;

/** Smileys, notes of music, stars and the like, with what gives them a colour or joins them. */
const PICTOGRAMS =
  /(?:[\p{Extended_Pictographic}\p{Emoji_Modifier}\p{Regional_Indicator}\u2600-\u27bf]|\u200d|\u20e3|\ufe0f)+/gu;

/** The part of a text that is spoken; empty when there is nothing to say, as with "……" or a mere smiley. */
export function sanitizeTtsText(text: string, stripKana = false): string {
  const written = withoutTagsAndScenes(String(text ?? '')).replace(STARRED_DIRECTIONS, ' ');
  let spoken = readAloud(written).replace(PICTOGRAMS, ' ');
  for (let layer = 0; layer < DIRECTION_LAYERS; layer++) spoken = spoken.replace(DIRECTIONS, ' ');
  if (stripKana) spoken = spoken.replace(/[\u3040-\u30ff]/g, '');
  const joined = spoken
    .replace(/\s+/g, (blanks) => (blanks.length > 1 ? ' ' : blanks))
    .replace(/(?<![，、])[，、]+(?=[。！？；：,.!?;:])/g, '')
    .replace(/([。！？；：,.!?;:])\1+/g, '$1')
    .replace(/^[—―〜～~，、。！？；：,.!?;:\s]+/, '');
  if (!/[\p{L}\p{N}]/u.test(joined)) return '';
  const words = withoutEnd(joined, /[—―〜～~，、。！？；：,.!?;:\s]/);
  // "你回来了？" is another sentence without its last mark, for the voice as for the translator.
  return /[？?]/.test(joined.slice(words.length)) ? `${words}？` : words;
}

/** How long the spoken part of a text takes, in whole seconds; 0 when there is nothing to speak. */
export function estimateVoiceDurationSeconds(text: string): number {
  const spoken = sanitizeTtsText(text);
  if (!spoken) return 0;
  const characters = /[\u3400-\u9fff\u3040-\u30ff]/g;
  const count = (pattern: RegExp, of = spoken) => of.match(pattern)?.length ?? 0;
  const words = count(/\S+/g, spoken.replace(characters, ' '));
  const pauses = count(/[，。！？；：,.!?;:]/g);
  const speed = Math.max(0.5, state.settings.ttsSpeed || 1);
  return Math.max(2, Math.ceil((count(characters) / 4.5 + words / 2.4 + pauses * 0.16) / speed));
}

/** A duration such as "1:03". */
export function formatVoiceDuration(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds) || 0);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

// Japanese speech for Chinese replies. The model may write the script itself, as `<voice_jp>…</voice_jp>` at the end of
// its reply or after each part; otherwise the reply is translated.

/**
 * The Japanese script in a reply. A reply that was cut off may lack the closing tag; the script then runs to its end.
 */
const VOICE_SCRIPTS = /<voice_jp>([\s\S]*?)(?:<\/voice_jp>|$)/gi;

/**
 * Splits a reply into the visible text and the Japanese script. `voiceJp` is empty when there is no script or when it
 * has no kana: then the model may have written Chinese.
 */
export function splitVoiceReply(rawText: string): { displayText: string; voiceJp: string } {
  const scripts = [...rawText.matchAll(VOICE_SCRIPTS)].map(([, script = '']) => script.trim());
  const script = scripts.join('\n').trim();
  return {
    // A reply that is nothing but a script shows the script.
    displayText: rawText.replace(VOICE_SCRIPTS, '').trim() || script,
    voiceJp: hasKana(script) ? script : '',
  };
}

/** The place of a script that has no end; -1 if there is none. */
function openScriptIn(text: string): number {
  const tags = text.toLowerCase();
  const start = tags.lastIndexOf('<voice_jp>');
  return start > tags.lastIndexOf('</voice_jp>') ? start : -1;
}

/** The text with its script closed, so that more text can follow. */
export const closeVoiceScript = (text: string): string => (openScriptIn(text) < 0 ? text : `${text}</voice_jp>`);

/** A reply that was cut off, without the script if there was only that left to write. */
export function withoutOpenScript(text: string): string {
  const words = text.slice(0, Math.max(0, openScriptIn(text))).trim();
  return words && !/<voice_jp>/i.test(words) ? words : text;
}

/** The running translations. The user may ask again meanwhile, but each is paid for only once. */
const pendingJapaneseVoiceTextTasks = new WeakMap<ChatMessage, Promise<string>>();

/**
 * The message's Japanese script. If it has none, it is translated and keeps the translation. Empty when there is
 * nothing to say.
 */
export function ensureJapaneseVoiceText(message: ChatMessage): Promise<string> {
  const written = message.voiceJp?.trim() ?? '';
  if (isScriptFor(message, written)) return Promise.resolve(written);
  let task = pendingJapaneseVoiceTextTasks.get(message);
  if (!task) {
    task = translate(message).finally(() => pendingJapaneseVoiceTextTasks.delete(message));
    pendingJapaneseVoiceTextTasks.set(message, task);
  }
  return task;
}

async function translate(message: ChatMessage): Promise<string> {
  const dialogue = sanitizeTtsText(message.text);
  const script = dialogue && (await translateToJapanese(dialogue)).trim();
  if (!isScriptFor(message, script)) return '';
  message.voiceJp = script;
  saveConversations();
  return script;
}

/**
 * Whether a text may be spoken as the message's script. A translator that has failed answers in Chinese or English, but
 * an "OK" stays one in Japanese.
 */
const isScriptFor = ({ text }: ChatMessage, script: string) =>
  isJapanese(script) || (script !== '' && !/\p{Script=Han}/u.test(script) && wordsOf(script) === wordsOf(text));

const wordsOf = (text: string) => sanitizeTtsText(text).replace(/[^\p{L}\p{N}]+/gu, '');

const TRANSLATOR = `你是专业的配音文本译者。请把用户给出的中文台词译成自然的日语口语，假名与汉字混写，适合语音合成朗读。
规则：
1. 只输出译文本身，不加解释、引号、注释或前缀。
2. 内容与原文一致，逐句对应，不改写，不增添。
3. 保留口语里的语气词和感叹词（如 ふふ、ね、よ、な），让它们自然。`;

function translateToJapanese(text: string): Promise<string> {
  return callChatAPI([
    { role: 'system', content: TRANSLATOR },
    { role: 'user', content: text },
  ]);
}
