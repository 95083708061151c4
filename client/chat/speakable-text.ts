/** The part of a text that is spoken, and how long that takes. */
import { state } from '../state/app-state.ts';
import { stripReplyTags } from './roleplay/reply-tags.ts';

/** Stage directions in brackets. Nested ones are removed one layer at a time. */
const DIRECTIONS = /（[^（）]*）|\([^()]*\)|【[^【】]*】|\[[^[\]]*\]/g;
const DIRECTION_LAYERS = 4;

export function sanitizeTtsText(text: string, stripKana = false): string {
  let spoken = stripReplyTags(String(text ?? ''));
  for (let layer = 0; layer < DIRECTION_LAYERS; layer++) spoken = spoken.replace(DIRECTIONS, ' ');
  if (stripKana) spoken = spoken.replace(/[\u3040-\u30ff]/g, '');
  return spoken
    .replace(/\s+/g, (blanks) => (blanks.length > 1 ? ' ' : blanks))
    .replace(/(?<![，、])[，、]+(?=[。！？；：,.!?;:])/g, '')
    .replace(/([。！？；：,.!?;:])\1+/g, '$1')
    .replace(/^[—―〜～~，、。！？；：,.!?;:\s]+/, '')
    .replace(/(?<![—―〜～~，、。！？；：,.!?;:\s])[—―〜～~，、。！？；：,.!?;:\s]+$/, '');
}

/** In whole seconds; 0 when there is nothing to speak. */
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

/** As "1:03". */
export function formatVoiceDuration(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds) || 0);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
