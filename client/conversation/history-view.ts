/**
 * The open conversation, drawn from the records at most once a frame. What is on screen already
 * stays there as it is, so a change from elsewhere disturbs nobody who reads.
 */
import { getCurrentConversation, state } from '../state/app-state.ts';
import { conversationBotName } from '../state/cards/binding.ts';
import { getUserProfileName } from '../state/profile/index.ts';
import type { ChatMessage } from '../state/records.ts';
import { setChildren } from '../ui/children.ts';
import { elements } from '../ui/elements.ts';
import { fadeOut } from '../ui/motion.ts';
import { stickChatScrollToBottom } from './history-scroll.ts';
import { createReplyPreview, createThinkingBubble, type LiveBubble } from './live-bubble.ts';
import { awaitedTurns, isUnanswered, liveTurn, typeOn, type LiveTurn } from './live-turns.ts';
import { createMessageRow } from './message-row.ts';
import { resendLine } from './resend-line.ts';
import { createThoughtsFold, hasThoughts } from './thoughts-fold.ts';
import type { TurnTrace } from './turn-trace.ts';

// What is drawn of one conversation, by message.
let drawnConversation = '';
const rows = new Map<string, ReturnType<typeof createMessageRow>>();
const folds = new Map<string, ReturnType<typeof createThoughtsFold>>();
const bubbles = new Map<string, LiveBubble>();

let nextFrame = 0;

export function drawHistorySoon() {
  nextFrame ||= requestAnimationFrame(drawHistory);
}

/** A conversation that another device deletes stays on screen until the person leaves it. */
export function drawHistory() {
  nextFrame = 0;
  const conversation = getCurrentConversation();
  if (!conversation) return removeBubblesExcept(awaitedTurns(drawnConversation));
  const { id, messages } = conversation;
  const wasOpen = id === drawnConversation;
  if (!wasOpen) for (const parts of [rows, folds, bubbles]) parts.clear();
  drawnConversation = id;

  // A reply takes the place of its preview without a move.
  const animate = wasOpen && ![...bubbles.values()].some(({ isPreview }) => isPreview);
  const turns = awaitedTurns(id);
  const lastId = messages.at(-1)?.id ?? '';
  const content = [
    ...messages.filter(({ hidden }) => !hidden).flatMap((message) => drawMessage(message, animate)),
    ...turns.map(drawLiveTurn),
    ...(isUnanswered(lastId) ? [resendLine()] : []),
  ];
  removeBubblesExcept(turns);
  setChildren(elements.conversationHistory!, content);
  stickChatScrollToBottom();
}

/** The message, and behind a question what the persona thought about it. */
function drawMessage(message: ChatMessage, animate: boolean): HTMLElement[] {
  const { id, role } = message;
  const row = rows.get(id) ?? createMessageRow(message, animate);
  rows.set(id, row);
  row.draw(message, role === 'user' ? getUserProfileName() || '旅人' : conversationBotName());

  const trace = liveTurn(id)?.trace ?? (message.turnTrace as TurnTrace | undefined);
  if (!trace || !hasThoughts(trace, state.settings.thinkingMode)) return [row.element];
  const fold = folds.get(id) ?? createThoughtsFold(id);
  folds.set(id, fold);
  fold.draw(trace, state.settings.thinkingMode);
  return [row.element, fold.element];
}

function drawLiveTurn(turn: LiveTurn): HTMLElement {
  const { text, done } = typeOn(turn);
  if (!done) drawHistorySoon();
  let bubble = bubbles.get(turn.messageId);
  if (bubble?.isPreview !== Boolean(text)) {
    bubble = text ? createReplyPreview(conversationBotName()) : createThinkingBubble();
    bubbles.set(turn.messageId, bubble);
  }
  bubble.words.data = text || turn.notice || '欧丝翠正在想...';
  return bubble.element;
}

/** Those whose reply came make way at once, the others fade. */
function removeBubblesExcept(turns: LiveTurn[]) {
  for (const [messageId, { element }] of bubbles) {
    if (turns.some((turn) => turn.messageId === messageId)) continue;
    bubbles.delete(messageId);
    if (isUnanswered(messageId)) fadeOut(element, () => element.remove());
  }
}
