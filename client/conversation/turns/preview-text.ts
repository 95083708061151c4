/** What of a reply may be shown while the model is still writing it. */
import { TAG_NAMES } from '../../chat/roleplay/reply-tags.ts';
import { agent } from '../../chat/services.ts';

// Each reaches to the end of the text while it is still open.
const TAGS = new RegExp(`\\[(?:${TAG_NAMES.join('|')})[:：][^\\]]*(?:\\]|$)`, 'g');
const SCENES = /<scene>[^<\r\n]*(?:<\/scene>|(?:<\/?\w*)?$)/gi;
const VOICE_AND_THOUGHTS = /[<[](voice_jp|think|thinking)[>\]][\s\S]*?(?:[<[]\/\1[>\]]|$)/gi;

const OPENINGS = ['<voice_jp>', '<think>', '<thinking>', '[think]', '<scene>', ...TAG_NAMES.map((name) => `[${name}`)];

export function sanitizeStreamingPreviewText(text: string): string {
  const visible = (agent.tags?.strip(text) ?? text).replace(VOICE_AND_THOUGHTS, '').replace(SCENES, '').replace(TAGS, '');
  return withoutBegunOpening(visible).trim();
}

/** A marker arrives in pieces; its first characters wait until it is clear what they are. */
function withoutBegunOpening(text: string): string {
  const start = Math.max(text.lastIndexOf('<'), text.lastIndexOf('['));
  const end = text.slice(start).toLowerCase();
  return start >= 0 && OPENINGS.some((opening) => opening.startsWith(end)) ? text.slice(0, start) : text;
}

/** How much is typed out after the next frame: an eighth of what waits, so a burst never falls far behind. */
export function revealMore(revealed: number, length: number): number {
  return revealed < length ? revealed + Math.ceil((length - revealed) / 8) : length;
}
