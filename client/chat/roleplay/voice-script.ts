/** A reply may carry the Japanese script of its dialogue: `<voice_jp>…</voice_jp>`. */

/** A reply that was cut off may lack the closing tag; the script then runs to its end. */
const VOICE_SCRIPT = /<voice_jp>([\s\S]*?)(<\/voice_jp>|$)/i;

const KANA = /[\u3040-\u30ff]/;

/** `voiceJp` is empty when there is no script or when it isn't Japanese. */
export function splitVoiceReply(rawText: string): { displayText: string; voiceJp: string } {
  const [block = '', content = ''] = VOICE_SCRIPT.exec(rawText) ?? [];
  const script = content.trim();
  return {
    // With nothing but a script, the script is what there is to read.
    displayText: rawText.replace(block, '').trim() || script,
    voiceJp: KANA.test(script) ? script : '',
  };
}

/** The text with its script closed, so that more text can follow. */
export function closeVoiceScript(text: string): string {
  const open = VOICE_SCRIPT.exec(text)?.[2] === '';
  return open ? `${text}</voice_jp>` : text;
}
