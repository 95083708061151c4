/** The running turns for screens, and the messages that got no reply. */
import { TIME_MARK_STARTS, withoutTimeMarks } from '../../chat/prompt/day-marks.ts';
import { stripReplyTags, TAG_NAMES } from '../../chat/roleplay/reply-tags.ts';
import type { TurnKey } from '../../chat/services.ts';
import { showsWithVoice } from '../../chat/turn/deliver.ts';
import { turnEvents } from '../../chat/turn/turn.ts';
import { visibleSoFar } from '../../providers/chat/reply.ts';

export interface LiveTurn extends TurnKey {
  /** The reply as the model has written it so far. */
  streamedReplyText: string;
  /** The reason for the wait; empty while the persona thinks. */
  notice: string;
  committed: boolean;
}

/** The running turns by the id of the user's message. */
const liveTurns = new Map<string, LiveTurn>();
/** Messages without a reply, by id, and whether the user stopped it. */
const unanswered = new Map<string, { stopped: boolean }>();

/** The turns of a conversation whose replies are still to come, oldest first. */
export function runningTurns(conversationId: string): LiveTurn[] {
  return [...liveTurns.values()].filter((turn) => turn.conversationId === conversationId && !turn.committed);
}

/** Whether a message has no reply and no turn of this page that could bring one. */
export const isUnanswered = (messageId: string) => unanswered.has(messageId);

export const isReplyStopped = (messageId: string) => unanswered.get(messageId)?.stopped === true;

/** Marks the user's message at the end of a conversation as unanswered, after the page that sent it has ended. */
export function markUnanswered(messageId: string) {
  if (!liveTurns.has(messageId) && !unanswered.has(messageId)) unanswered.set(messageId, { stopped: false });
}

/** The part of a running reply that may be shown by now. */
export const replySoFar = (turn: LiveTurn) =>
  showsWithVoice() ? '' : sanitizeStreamingPreviewText(turn.streamedReplyText);

turnEvents.add((event) => {
  const { conversationId, messageId } = event;
  if (event.type === 'begin') {
    unanswered.delete(messageId);
    liveTurns.set(messageId, { conversationId, messageId, streamedReplyText: '', notice: '', committed: false });
  }
  const turn = liveTurns.get(messageId);
  if (!turn) return;
  if (event.type === 'text') turn.streamedReplyText += event.text;
  if (event.type === 'notice') Object.assign(turn, { notice: event.text, streamedReplyText: '' });
  if (event.type === 'voice') turn.notice = '正在生成语音…';
  if (event.type === 'commit') turn.committed = true;
  if (event.type !== 'end') return;
  liveTurns.delete(messageId);
  if (!turn.committed) unanswered.set(messageId, { stopped: event.outcome === 'stopped' });
});

// Scenes and voice scripts. An open one reaches to the end of the text.
const SCENES = /<scene>[^<\r\n]*(?:<\/scene>|(?:<\/?\w*)?$)/gi;
const VOICE = /<voice_jp>[\s\S]*?(?:<\/voice_jp>|$)/gi;

const MARKERS = [
  '<voice_jp>',
  '<scene>',
  ...TIME_MARK_STARTS,
  '[think]',
  '[/think]',
  '[tool_calls]',
  ...TAG_NAMES.map((name) => `[${name}`),
];

/** The part of an unfinished text that may be shown: no thoughts, marks, tags or voice script. */
export function sanitizeStreamingPreviewText(text: string): string {
  const written = withoutPartialTag(withoutTimeMarks(visibleSoFar(text)));
  return stripReplyTags(written, true).replace(VOICE, '').replace(SCENES, '').trim();
}

/**
 * The text without the beginning of a marker at its end. More characters must arrive until it is clear what they are.
 */
function withoutPartialTag(text: string): string {
  const start = Math.max(...['<', '[', '［', '【', '〔'].map((character) => text.lastIndexOf(character)));
  const end = text
    .slice(start)
    .toLowerCase()
    .replace(/^[［【]/, '[');
  return start >= 0 && MARKERS.some((marker) => marker.startsWith(end)) ? text.slice(0, start) : text;
}

/**
 * How many characters show after the next frame. An eighth of the waiting ones is added, so that the typing never falls
 * far behind.
 */
export function nextRevealedLength(revealed: number, length: number): number {
  return revealed < length ? revealed + Math.ceil((length - revealed) / 8) : length;
}
