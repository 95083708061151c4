/**
 * The open conversation, drawn from the records at most once a frame. What is on screen already
 * stays there as it is, so a change from elsewhere disturbs nobody who reads.
 */
import { turnTraceChanged } from '../../chat/turn/trace.ts';
import { turnEvents } from '../../chat/turn/turn.ts';
import { getCurrentConversation } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { Conversation } from '../../state/records.ts';
import { setChildren } from '../../ui/children.ts';
import { elements } from '../../ui/elements.ts';
import { awaitedTurns, isReplyStopped, isUnanswered, type LiveTurn } from '../turns/live-turns.ts';
import { typesetterArrived } from './formulas.ts';
import { releaseChatScroll, stickChatScrollToBottom } from './history-scroll.ts';
import { drawBubble, forgetBubble, isReplyPreviewed, removeBubble } from './live-bubble.ts';
import { drawMessages, findRow, forgetRows, formatRowsAgain, updateProcess, watchRows } from './message-list.ts';
import { resendLine } from './resend-line.ts';

/** As long as the style sheet's pulse. */
const PULSE_MS = 2200;

let drawnConversation = '';
/** The messages as they were drawn last. While a reply streams in, they stay as they are. */
let messages: HTMLElement[] = [];
let areMessagesStale = true;
let lastElement: HTMLElement | null = null;
let nextFrame = 0;

export function startHistoryView() {
  watchRows();
  typesetterArrived.add(() => {
    formatRowsAgain();
    stickChatScrollToBottom();
  });
  for (const change of [changes.conversations, changes.cards, changes.profile, changes.settings, changes.favorites])
    change.add(drawHistorySoon);
  turnEvents.add(({ type }) => (type === 'commit' || type === 'end' ? drawHistorySoon() : drawFrameSoon()));
  turnTraceChanged.add(drawHistorySoon);
}

function drawHistorySoon() {
  areMessagesStale = true;
  drawFrameSoon();
}

const drawFrameSoon = () => void (nextFrame ||= requestAnimationFrame(drawFrame));

export function drawHistory() {
  areMessagesStale = true;
  cancelAnimationFrame(nextFrame);
  drawFrame();
}

function drawFrame() {
  nextFrame = 0;
  const conversation = getCurrentConversation();
  const wasOpen = conversation?.id === drawnConversation;
  if (!wasOpen) forgetConversation(conversation?.id ?? '');
  if (!conversation) return;

  const turns = awaitedTurns(conversation.id);
  const asked = conversation.messages.filter(({ id }) => turns.some(({ messageId }) => messageId === id));
  const isStale = areMessagesStale || !asked.every(updateProcess);
  // A reply takes the place of its preview without a move.
  if (isStale) messages = drawMessages(conversation, wasOpen && !isReplyPreviewed());
  areMessagesStale = false;

  const last = drawLast(conversation, turns.at(-1), !wasOpen);
  if (isStale || last !== lastElement)
    setChildren(elements.conversationHistory!, last ? [...messages, last] : messages);
  lastElement = last;
  stickChatScrollToBottom();
}

/** Below the messages: the reply that is to come (of several, the newest), or the way to ask again. */
function drawLast(conversation: Conversation, turn: LiveTurn | undefined, atOnce: boolean): HTMLElement | null {
  if (turn) {
    const { element, isTyping } = drawBubble(turn, conversation, atOnce);
    if (isTyping) drawFrameSoon();
    return element;
  }
  removeBubble();
  const lastId = conversation.messages.at(-1)?.id ?? '';
  return isUnanswered(lastId) ? resendLine(isReplyStopped(lastId)) : null;
}

function forgetConversation(next: string) {
  drawnConversation = next;
  areMessagesStale = true;
  forgetRows();
  forgetBubble();
  elements.conversationHistory!.replaceChildren();
}

/** Leads the eye to a message of the open conversation. */
export function showMessage(id: string) {
  const row = findRow(id);
  if (!row) return;
  row.comeNear();
  releaseChatScroll();
  const isTall = row.element.offsetHeight > elements.conversationHistory!.clientHeight;
  row.element.scrollIntoView({ block: isTall ? 'start' : 'center' });
  row.element.classList.add('highlight-pulse');
  setTimeout(() => row.element.classList.remove('highlight-pulse'), PULSE_MS);
}
