/**
 * Stand in for the replies that are still to come: three stars first, then the words as they are
 * typed. While two turns run there are two of a kind; an id then finds the older one.
 */
import { cutText } from '../../base/text.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import type { Conversation } from '../../state/records.ts';
import { build } from '../../ui/build.ts';
import { fadeOut } from '../../ui/motion.ts';
import { personaFace } from '../persona-face.ts';
import { isUnanswered, replySoFar, type LiveTurn } from '../turns/live-turns.ts';
import { revealMore } from '../turns/preview-text.ts';

interface LiveBubble {
  element: HTMLElement;
  words: Text;
  isPreview: boolean;
  /** How many characters are typed out. */
  revealed: number;
}

/** By the message that is being answered. */
const bubbles = new Map<string, LiveBubble>();

export const forgetBubbles = () => bubbles.clear();
export const isReplyPreviewed = () => [...bubbles.values()].some(({ isPreview }) => isPreview);

/** `isTyping` while words wait to be typed out. With `atOnce` they are there from the start. */
export function drawBubbles(turns: readonly LiveTurn[], conversation: Conversation, atOnce: boolean) {
  let isTyping = false;
  const drawn = turns.map((turn) => {
    const text = replySoFar(turn);
    let bubble = bubbles.get(turn.messageId);
    if (bubble?.isPreview !== Boolean(text)) {
      bubble = text ? createReplyPreview(conversation) : createThinkingBubble(conversation);
      if (atOnce) bubble.revealed = text.length;
      bubbles.set(turn.messageId, bubble);
    }
    bubble.revealed = revealMore(bubble.revealed, text.length);
    bubble.words.data = cutText(text, bubble.revealed) || turn.notice || '欧丝翠正在想...';
    isTyping ||= bubble.revealed < text.length;
    return bubble.element;
  });
  removeExcept(turns);
  return { drawn, isTyping };
}

/** Those whose reply came make way at once, the others fade. */
function removeExcept(turns: readonly LiveTurn[]) {
  for (const [messageId, { element }] of bubbles) {
    if (turns.some((turn) => turn.messageId === messageId)) continue;
    bubbles.delete(messageId);
    if (isUnanswered(messageId)) fadeOut(element, () => element.remove());
  }
}

function createThinkingBubble(conversation: Conversation): LiveBubble {
  const words = document.createTextNode('');
  const stars = [1, 2, 3].map(() => build('span', 'thinking-dot'));
  return bubble(conversation, 'thinking-bubble', words, [...stars, build('span', 'thinking-label', words)]);
}

function createReplyPreview(conversation: Conversation): LiveBubble {
  const words = document.createTextNode('');
  const head = build('div', 'msg-head', build('span', 'ai-speaker-name', conversationBotName(conversation)), build('span', '', '正在输入…'));
  const text = build('div', 'whitespace-pre-wrap typing-cursor', words);
  text.id = 'streaming-reply-text';
  return bubble(conversation, 'streaming-reply-preview', words, [head, text]);
}

function bubble(conversation: Conversation, id: string, words: Text, content: HTMLElement[]): LiveBubble {
  const avatar = build('div', 'dived-chat-avatar', personaFace(conversation, { letter: 'ai-av-letter' }));
  avatar.ariaHidden = 'true';
  const element = build('div', 'animate-fade-in-up', avatar, build('div', 'bubble-ai', ...content));
  element.id = id;
  return { element, words, isPreview: id === 'streaming-reply-preview', revealed: 0 };
}
