/**
 * The open conversation, drawn from the records at most once a frame. What is on screen already
 * stays there as it is, so a change from elsewhere disturbs nobody who reads.
 */
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
import { changes } from '../../state/changes.ts';
import { getUserProfileName } from '../../state/profile/index.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { setChildren } from '../../ui/children.ts';
import { elements } from '../../ui/elements.ts';
import { fadeOut } from '../../ui/motion.ts';
import { favoriteMessageIds } from '../notes/favorites.ts';
import { boundCardInitial } from '../persona-face.ts';
import { isPendingToolReply } from '../turns/agent-steps.ts';
import { awaitedTurns, isUnanswered, liveTurnsChanged, turnTrace, typeOn, type LiveTurn } from '../turns/live-turns.ts';
import { createProcessView, hasProcess } from '../turns/process-view.ts';
import { typesetterArrived } from './formulas.ts';
import { releaseChatScroll, stickChatScrollToBottom } from './history-scroll.ts';
import { createReplyPreview, createThinkingBubble, type LiveBubble } from './live-bubble.ts';
import { MessageRow } from './message-row.ts';
import { resendLine } from './resend-line.ts';

// The last rows are drawn whole at once, so that a conversation opens exactly at its end. Where the
// browser doesn't tell when a row comes near, that holds for all.
const COMES_NEAR = 'contentvisibilityautostatechange';
const LAST_ROWS = `on${COMES_NEAR}` in HTMLElement.prototype ? 20 : Infinity;

// What is drawn of one conversation, by message.
let drawnConversation = '';
const rows = new Map<string, MessageRow>();
const processes = new Map<string, ReturnType<typeof createProcessView>>();
const bubbles = new Map<string, LiveBubble>();

const rowOf = new WeakMap<Element, MessageRow>();

/** As long as the style sheet's pulse. */
const PULSE_MS = 2200;

let nextFrame = 0;

export function drawHistorySoon() {
  nextFrame ||= requestAnimationFrame(drawHistory);
}

/** The row around an element of the history. */
export const rowAround = (element: Element) => rowOf.get(element.closest('.message-item') ?? element);

export function drawHistory() {
  cancelAnimationFrame(nextFrame);
  nextFrame = 0;
  const conversation = getCurrentConversation();
  if (!conversation) return forgetConversation('');
  const wasOpen = conversation.id === drawnConversation;
  if (!wasOpen) forgetConversation(conversation.id);

  // A reply takes the place of its preview without a move.
  const animate = wasOpen && ![...bubbles.values()].some(({ isPreview }) => isPreview);
  const turns = awaitedTurns(conversation.id);
  const content = [...drawMessages(conversation, animate), ...turns.map((turn) => drawLiveTurn(turn, conversation))];
  if (isUnanswered(conversation.messages.at(-1)?.id ?? '')) content.push(resendLine());
  removeBubblesExcept(turns);
  setChildren(elements.conversationHistory!, content);
  stickChatScrollToBottom();
}

function forgetConversation(next: string) {
  drawnConversation = next;
  for (const parts of [rows, processes, bubbles]) parts.clear();
  elements.conversationHistory!.replaceChildren();
}

/** The messages, and behind a question what the persona did for it. */
function drawMessages(conversation: Conversation, animate: boolean): HTMLElement[] {
  const visible = conversation.messages.filter(({ id, hidden }) => !hidden && !isPendingToolReply(id));
  const favorites = favoriteMessageIds(conversation.id);
  const user = getUserProfileName() || '旅人';
  const persona = conversationBotName(conversation);
  const initial = boundCardInitial(conversation);
  const hasFace = showFace(conversationBotAvatar(conversation));

  return visible.flatMap((message, index) => {
    const row = rows.get(message.id) ?? createRow(message, animate);
    row.draw(message, { speaker: message.role === 'user' ? user : persona, isFavorite: favorites.has(message.id), initial, hasFace });
    if (index >= visible.length - LAST_ROWS) row.standAtEnd();
    const process = message.role === 'user' ? drawProcess(message) : null;
    return process ? [row.element, process] : row.element;
  });
}

/** All rows of the persona take its picture from here. */
function showFace(avatar: string): boolean {
  const { style } = elements.conversationHistory!;
  const value = avatar && `url("${avatar}")`;
  if (style.getPropertyValue('--rd-ai-avatar') !== value) style.setProperty('--rd-ai-avatar', value);
  return Boolean(avatar);
}

function createRow(message: ChatMessage, animate: boolean): MessageRow {
  const row = new MessageRow(message, animate);
  rows.set(message.id, row);
  rowOf.set(row.element, row);
  return row;
}

function drawProcess(message: ChatMessage): HTMLElement | null {
  const trace = turnTrace(message);
  const withReasoning = state.settings.thinkingMode;
  if (!trace || !hasProcess(trace, withReasoning)) return null;
  const process = processes.get(message.id) ?? createProcessView(message.id);
  processes.set(message.id, process);
  process.draw(trace, withReasoning);
  return process.element;
}

function drawLiveTurn(turn: LiveTurn, conversation: Conversation): HTMLElement {
  const { text, done } = typeOn(turn);
  if (!done) drawHistorySoon();
  let bubble = bubbles.get(turn.messageId);
  if (bubble?.isPreview !== Boolean(text)) {
    bubble = text ? createReplyPreview(conversation, conversationBotName(conversation)) : createThinkingBubble(conversation);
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

export function startHistoryView() {
  const history = elements.conversationHistory!;
  history.addEventListener(COMES_NEAR, (event) => {
    if (!(event as Event & { skipped: boolean }).skipped) rowOf.get(event.target as Element)?.comeNear();
  }, true);
  typesetterArrived.add(() => {
    for (const row of rows.values()) row.formatAgain();
  });
  liveTurnsChanged.add(drawHistorySoon);
  for (const change of [changes.conversations, changes.cards, changes.profile, changes.settings, changes.favorites]) change.add(drawHistorySoon);
}

/** Leads the eye to a message of the open conversation. */
export function showMessage(id: string) {
  const row = rows.get(id);
  if (!row) return;
  row.comeNear();
  releaseChatScroll();
  row.element.scrollIntoView({ block: 'center' });
  row.element.classList.add('highlight-pulse');
  setTimeout(() => row.element.classList.remove('highlight-pulse'), PULSE_MS);
}
