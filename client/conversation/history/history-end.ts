/**
 * What stands below the messages: the reply that is being written (first three stars, then its words), or a button to
 * ask again when no reply came. Of a reply that another page waits for, only the stars show.
 */
import { guard } from 'lit-html/directives/guard.js';
import { cutText } from '../../base/text.ts';
import { handleUserInput } from '../../chat/turn/answer.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { elements } from '../../ui/elements.ts';
import { growingText } from '../../ui/grow-text.ts';
import { fadeOut, prefersReducedMotion } from '../../ui/motion.ts';
import { draw, html, icon, nothing, type TemplateResult } from '../../ui/template.ts';
import { boundCardInitial, personaFace } from '../persona-face.ts';
import { isAnsweredElsewhere, watchForAnswer } from '../turns/elsewhere.ts';
import { isReplyStopped, isUnanswered, replySoFar, type LiveTurn, nextRevealedLength } from '../turns/live-turns.ts';
import { expectFormulas } from './message-text.ts';

const box = document.getElementById('historyEnd')!;

interface Bubble {
  /** The user's message that is being answered. */
  messageId: string;
  view: TemplateResult;
  isPreview: boolean;
  /** How many characters are typed out. */
  revealed: number;
  /** Whether the bubble is fading out or has faded. */
  isLeaving?: boolean;
}

let bubble: Bubble | null = null;
/** What shows while this page doesn't wait for a reply, such as the button to ask again. */
let retryLine: unknown = nothing;

export const isReplyPreviewed = () => bubble?.isPreview === true;

export function clearHistoryEnd() {
  bubble = null;
  watchForAnswer(null);
  draw(box, nothing);
}

/**
 * Draws what stands below the messages. `unfinished` is the user's message that has no reply, or whose task has no end
 * and isn't under way here. Returns true while words wait to be typed out; while the conversation opens, the words so far
 * show without typing.
 */
export function drawHistoryEnd(
  conversation: Conversation,
  unfinished: ChatMessage | undefined,
  turn: LiveTurn | undefined,
  isOpening: boolean,
): boolean {
  const waiting = turn ? undefined : unfinished;
  watchForAnswer(waiting?.id ?? null, !isOpening);
  if (turn) return drawReplySoFar(conversation, turn, isOpening);
  retryLine = waiting ? withoutReply(conversation, waiting) : nothing;
  if (bubble && !bubble.isLeaving) removeBubble(bubble);
  drawBoth();
  return false;
}

const drawBoth = () => draw(box, html`${bubble?.view ?? nothing}${retryLine}`);

function drawReplySoFar(conversation: Conversation, turn: LiveTurn, atOnce: boolean): boolean {
  // A new reply gets a new element, since the old one is fading.
  if (bubble?.isLeaving) clearHistoryEnd();
  const text = replySoFar(turn);
  expectFormulas(text);
  const before = bubble?.messageId === turn.messageId ? bubble.revealed : atOnce ? text.length : 0;
  const revealed = prefersReducedMotion() ? text.length : nextRevealedLength(before, text.length);
  const view = text ? previewBubble(conversation, cutText(text, revealed)) : thinkingBubble(conversation, turn.notice);
  bubble = { messageId: turn.messageId, view, isPreview: text !== '', revealed };
  retryLine = nothing;
  drawBoth();
  return revealed < text.length;
}

/** Removes the preview of a reply. The reply replaces it at once; without a reply, the preview fades out. */
function removeBubble(last: Bubble) {
  if (!isUnanswered(last.messageId)) return void (bubble = null);
  last.isLeaving = true;
  fadeOut(box.firstElementChild!, () => {
    // Another turn or conversation may have taken the box meanwhile.
    if (bubble !== last) return;
    bubble = null;
    drawBoth();
  });
}

const face = (conversation: Conversation) =>
  guard([conversationBotAvatar(conversation), boundCardInitial(conversation)], () =>
    personaFace(conversation, { letter: 'ai-av-letter' }),
  );

const thinkingBubble = (conversation: Conversation, notice: string) =>
  html`<div id="thinking-bubble" class="animate-fade-in-up">
    <div class="dived-chat-avatar" aria-hidden="true">${face(conversation)}</div>
    <div class="bubble-ai">
      <span class="thinking-dot"></span><span class="thinking-dot"></span><span class="thinking-dot"></span>
      <span class="thinking-label">${notice || '欧丝翠正在想...'}</span>
    </div>
  </div>`;

const previewBubble = (conversation: Conversation, text: string) =>
  html`<div id="streaming-reply-preview" class="animate-fade-in-up">
    <div class="dived-chat-avatar" aria-hidden="true">${face(conversation)}</div>
    <div class="bubble-ai">
      <div class="msg-head">
        <span class="ai-speaker-name">${conversationBotName(conversation)}</span>
        <span>正在输入…</span>
      </div>
      <div id="streaming-reply-text" class="whitespace-pre-wrap typing-cursor">${growingText(text)}</div>
    </div>
  </div>`;

function withoutReply(conversation: Conversation, message: ChatMessage) {
  if (isAnsweredElsewhere(message.id)) return thinkingBubble(conversation, '正在别处回复…');
  return isUnanswered(message.id) ? resendLine(conversation, message) : nothing;
}

function howItStands({ underWay }: Conversation, { id }: ChatMessage): string {
  if (isReplyStopped(id)) return '已停止回复';
  return underWay?.messageId === id ? '还没有做完就中断了' : '还没有收到回复';
}

function resendLine(conversation: Conversation, message: ChatMessage): TemplateResult {
  const resend = () => {
    void handleUserInput(message, conversation);
    // The line disappears while its button has the focus.
    elements.conversationHistory!.focus({ preventScroll: true });
  };
  return html`<div class="resend-line">
    ${howItStands(conversation, message)}
    <button type="button" class="btn btn-quiet btn-sm" @click=${resend}>${icon('refresh')}重新发送</button>
  </div>`;
}
