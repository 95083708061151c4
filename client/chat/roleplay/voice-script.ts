/**
 * Japanese speech for Chinese replies. The model may write the script itself, as `<voice_jp>…</voice_jp>` at the end of
 * its reply or after each part; otherwise the reply is translated.
 */
import { callChatAPI } from '../../providers/call-chat.ts';

/** A reply that was cut off may lack the closing tag; the script then runs to its end. */
const VOICE_SCRIPTS = /<voice_jp>([\s\S]*?)(?:<\/voice_jp>|$)/gi;
const OPEN_SCRIPT = /<voice_jp>(?![\s\S]*<\/voice_jp>)/i;

const KANA = /[\u3040-\u30ff]/;

/** `voiceJp` is empty when there is no script or when it isn't Japanese. */
export function splitVoiceReply(rawText: string): { displayText: string; voiceJp: string } {
  const scripts = [...rawText.matchAll(VOICE_SCRIPTS)].map(([, script = '']) => script.trim());
  const script = scripts.join('\n').trim();
  return {
    // A reply that is nothing but a script shows the script.
    displayText: rawText.replace(VOICE_SCRIPTS, '').trim() || script,
    voiceJp: KANA.test(script) ? script : '',
  };
}

/** The text with its script closed, so that more text can follow. */
export function closeVoiceScript(text: string): string {
  return OPEN_SCRIPT.test(text) ? `${text}</voice_jp>` : text;
}

const TRANSLATOR = `你是专业的配音文本译者。请把用户给出的中文台词译成自然的日语口语，假名与汉字混写，适合语音合成朗读。
规则：
1. 只输出译文本身，不加解释、引号、注释或前缀。
2. 内容与原文一致，逐句对应，不改写，不增添。
3. 保留口语里的语气词和感叹词（如 ふふ、ね、よ、な），让它们自然。`;

export function translateToJapanese(text: string): Promise<string> {
  return callChatAPI([
    { role: 'system', content: TRANSLATOR },
    { role: 'user', content: text },
  ]);
}
