/** A reply may carry the Japanese script of its dialogue: `<voice_jp>…</voice_jp>`, at its end or after each part. */

/** A reply that was cut off may lack the closing tag; the script then runs to its end. */
const VOICE_SCRIPTS = /<voice_jp>([\s\S]*?)(?:<\/voice_jp>|$)/gi;
const OPEN_SCRIPT = /<voice_jp>(?![\s\S]*<\/voice_jp>)/i;

const KANA = /[\u3040-\u30ff]/;

/** `voiceJp` is empty when there is no script or when it isn't Japanese. */
export function splitVoiceReply(rawText: string): { displayText: string; voiceJp: string } {
  const scripts = [...rawText.matchAll(VOICE_SCRIPTS)].map(([, script = '']) => script.trim());
  const script = scripts.join('\n').trim();
  return {
    // With nothing but a script, the script is what there is to read.
    displayText: rawText.replace(VOICE_SCRIPTS, '').trim() || script,
    voiceJp: KANA.test(script) ? script : '',
  };
}

/** The text with its script closed, so that more text can follow. */
export function closeVoiceScript(text: string): string {
  return OPEN_SCRIPT.test(text) ? `${text}</voice_jp>` : text;
}
