/** What of a reply may be shown while the model is still writing it. */
import { stripReplyTags, TAG_NAMES } from '../../chat/roleplay/reply-tags.ts';
import { stripThinkTags } from '../../providers/chat/thoughts.ts';

// Each reaches to the end of the text while it is still open.
const SCENES = /<scene>[^<\r\n]*(?:<\/scene>|(?:<\/?\w*)?$)/gi;
const VOICE = /<voice_jp>[\s\S]*?(?:<\/voice_jp>|$)/gi;

const THOUGHTS = ['<think>', '<thinking>', '[think]', '</think>', '</thinking>', '[/think]'];
const MARKERS = ['<voice_jp>', '<scene>', ...THOUGHTS, ...TAG_NAMES.map((name) => `[${name}`)];

export function sanitizeStreamingPreviewText(text: string): string {
  const written = withoutPartialTag(stripThinkTags(text));
  return stripReplyTags(written, true).replace(VOICE, '').replace(SCENES, '').trim();
}

/** A marker arrives in pieces; its first characters wait until it is clear what they are. */
function withoutPartialTag(text: string): string {
  const start = Math.max(text.lastIndexOf('<'), text.lastIndexOf('['));
  const end = text.slice(start).toLowerCase();
  return start >= 0 && MARKERS.some((marker) => marker.startsWith(end)) ? text.slice(0, start) : text;
}

/** How much is typed out after the next frame: an eighth of what waits, so a burst never falls far behind. */
export function nextRevealedLength(revealed: number, length: number): number {
  return revealed < length ? revealed + Math.ceil((length - revealed) / 8) : length;
}
