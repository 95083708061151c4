/** Stands in for the reply that is still to come: three stars first, then the words as they are typed. */
import { cutText } from '../../base/text.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
import type { Conversation } from '../../state/records.ts';
import { build } from '../../ui/build.ts';
import { growText } from '../../ui/grow-text.ts';
import { fadeOut, prefersReducedMotion } from '../../ui/motion.ts';
import { draw } from '../../ui/template.ts';
import { boundCardInitial, personaFace } from '../persona-face.ts';
import { isUnanswered, replySoFar, type LiveTurn } from '../turns/live-turns.ts';
import { revealMore } from '../turns/preview-text.ts';

interface LiveBubble {
  element: HTMLElement;
  words: Text;
  isPreview: boolean;
  /** Whose name and face it bears. */
  speaker: string;
  /** The message that is being answered. */
  messageId: string;
  /** How many characters are typed out. */
  revealed: number;
}

let bubble: LiveBubble | null = null;

export const isReplyPreviewed = () => bubble?.isPreview === true;

export function forgetBubble() {
  bubble = null;
}

/** `isTyping` while words wait to be typed out. With `atOnce` they are there from the start. */
export function drawBubble(
  turn: LiveTurn,
  conversation: Conversation,
  atOnce: boolean,
): { element: HTMLElement; isTyping: boolean } {
  const text = replySoFar(turn);
  const speaker = [
    conversationBotName(conversation),
    conversationBotAvatar(conversation),
    boundCardInitial(conversation),
  ].join('\n');
  const isSameTurn = bubble?.messageId === turn.messageId;
  if (!bubble || !isSameTurn || bubble.isPreview !== Boolean(text) || bubble.speaker !== speaker) {
    const revealed = isSameTurn ? bubble!.revealed : atOnce ? text.length : 0;
    bubble = { ...createBubble(conversation, text !== ''), speaker, messageId: turn.messageId, revealed };
  }
  bubble.revealed = prefersReducedMotion() ? text.length : revealMore(bubble.revealed, text.length);
  growText(bubble.words, cutText(text, bubble.revealed) || turn.notice || '欧丝翠正在想...');
  return { element: bubble.element, isTyping: bubble.revealed < text.length };
}

/** One whose reply came makes way at once, another fades. */
export function removeBubble() {
  if (!bubble) return;
  const { element, messageId } = bubble;
  bubble = null;
  if (isUnanswered(messageId)) fadeOut(element, () => element.remove());
}

function createBubble(conversation: Conversation, isPreview: boolean) {
  const words = document.createTextNode('');
  const avatar = build('div', 'dived-chat-avatar');
  draw(avatar, personaFace(conversation, { letter: 'ai-av-letter' }));
  avatar.ariaHidden = 'true';
  const content = isPreview ? previewContent(conversation, words) : thinkingContent(words);
  const element = build('div', 'animate-fade-in-up', avatar, build('div', 'bubble-ai', ...content));
  element.id = isPreview ? 'streaming-reply-preview' : 'thinking-bubble';
  return { element, words, isPreview };
}

const thinkingContent = (words: Text) => [
  ...[1, 2, 3].map(() => build('span', 'thinking-dot')),
  build('span', 'thinking-label', words),
];

function previewContent(conversation: Conversation, words: Text) {
  const head = build(
    'div',
    'msg-head',
    build('span', 'ai-speaker-name', conversationBotName(conversation)),
    build('span', '', '正在输入…'),
  );
  const text = build('div', 'whitespace-pre-wrap typing-cursor', words);
  text.id = 'streaming-reply-text';
  return [head, text];
}
