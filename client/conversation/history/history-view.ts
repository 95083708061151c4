/**
 * Draws the open conversation from its records, at most once a frame. It opens at its end; the earlier messages follow
 * in slices, so that the page can react meanwhile. Of a conversation of years, most come only when the user goes there.
 */
import { isMessageShown } from '../../chat/turn/deliver.ts';
import { turnTraceChanged } from '../../chat/turn/trace.ts';
import { turnEvents } from '../../chat/turn/turn.ts';
import { messageWithoutEnd } from '../../chat/turn/under-way.ts';
import { HAS_EMBEDDED_SERVER } from '../../platform/edition.ts';
import { admission, admissionChanged, worthAskingAgain } from '../../platform/server/contact.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import {
  hasEarlier,
  historyEnd,
  hurryHistory,
  loadHistory,
  loadHistoryUntil,
  messageCount,
  messagesHere,
} from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { conversationOpened, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { painted } from '../../ui/motion.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { toggleMessageFavorite } from '../notes/favorites.ts';
import { answeringKnown } from '../turns/elsewhere.ts';
import { runningTurns } from '../turns/live-turns.ts';
import { clearHistoryEnd, drawHistoryEnd, isReplyPreviewed } from './history-end.ts';
import { readOnIn, scrollToRow, userWent } from './history-scroll.ts';
import { beginList, drawSlice, findRow, messageAround, redrawMessage, setMessages } from './message-list.ts';
import { typesetterArrived } from './message-text.ts';
import { keepSelection } from './selection.ts';
import { announce } from './turn-status.ts';

/** The number of messages that are drawn first, enough to fill a tall screen. */
const FIRST_MESSAGES = 24;
/** The least number of messages that come unasked: most conversations, and months of a long one. */
const AT_HAND = 2000;
/** The duration of the pulse in the style sheet. */
const PULSE_MS = 2200;
/** How long the earlier messages may be on their way before the user reads about it: longer than the server restarts. */
const SLOW_MS = 5000;

/** Sought in place of a message's id: the first message, whichever that is. */
const FIRST = '/';

const start = document.getElementById('historyStart')!;

let openId = '';
/** How many messages of the open conversation the user may want to see. */
let wanted = AT_HAND;
/** The conversation whose earlier messages are being read. */
let readingId = '';
/** Whether the user is near the first message that is here. */
let isNearStart = false;
let isNearSince = 0;
/** The message that the user wants to see, while it isn't here yet. */
let soughtId = '';
/** Whether the open conversation has yet to show its first messages: the last ones may all be hidden. */
let isOpening = false;
/** Whether all messages that the page has are drawn, and not only the last ones. */
let isEndDrawn = false;
/** Whether the list begins with the first message of the conversation, and not with the first one that is here. */
let isWhole = false;
let messages: readonly ChatMessage[] = [];
let areMessagesStale = true;
/** Messages whose turns have something new to show. */
const changedTurns = new Set<string>();
let nextFrame = 0;

export function startHistoryView() {
  for (const change of [
    changes.conversations,
    changes.cards,
    changes.profile,
    changes.settings,
    changes.favorites,
    typesetterArrived,
  ])
    change.add(drawHistorySoon);
  turnEvents.add(({ type, messageId }) => (type === 'text' ? drawFrameSoon() : drawTurnSoon(messageId)));
  turnTraceChanged.add(drawTurnSoon);
  answeringKnown.add(drawFrameSoon);
  admissionChanged.add(drawFrameSoon);
  new IntersectionObserver(([entry]) => approachStart(entry!.isIntersecting), {
    root: elements.conversationHistory,
    rootMargin: '400%',
  }).observe(start);
  // The browser's own search finds only what is in the page.
  addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
    if (!(ctrlKey || metaKey) || key.toLowerCase() !== 'f') return;
    wanted = Infinity;
    hurryEarlier();
  });
  userWent.add((where) => {
    if (where === 'Home') showMessage(FIRST);
    // Whoever looks for the beginning has found something to read on the way.
    else if (where === 'End' || soughtId === FIRST) stopSeeking();
  });
  // Whoever goes elsewhere, or writes a message, isn't led back.
  conversationOpened.add(stopSeeking);
  changes.view.add(() => view.mainPart !== 'conversation' && stopSeeking());
}

export function drawHistorySoon() {
  areMessagesStale = true;
  drawFrameSoon();
}

function drawTurnSoon(messageId: string) {
  changedTurns.add(messageId);
  drawFrameSoon();
}

const drawFrameSoon = () => void (nextFrame ||= requestAnimationFrame(drawFrame));

/** Draws the open conversation now and not with the next frame. */
export function drawHistory() {
  areMessagesStale = true;
  cancelAnimationFrame(nextFrame);
  drawFrame();
}

function drawFrame() {
  nextFrame = 0;
  const conversation = getCurrentConversation();
  if (conversation?.id !== openId) openHistory(conversation);
  if (!conversation) return void (drawSlice() || drawFrameSoon());

  let arrived: readonly ChatMessage[] = [];
  if (areMessagesStale) {
    areMessagesStale = false;
    messages = isEndDrawn ? messagesHere(conversation) : historyEnd(conversation, FIRST_MESSAGES);
    isWhole = isEndDrawn && !hasEarlier(conversation);
    // New messages are animated, except for a reply that takes the place of its preview.
    arrived = setMessages(conversation, messages, !isOpening && !isReplyPreviewed());
    if (!isOpening) announce(arrived);
  }
  for (const id of changedTurns) redrawMessage(id);
  changedTurns.clear();
  const isDrawn = drawSlice();
  if (soughtId) seek();
  drawStart(conversation);

  // If several replies are on their way, the newest shows.
  const turn = runningTurns(conversation.id).at(-1);
  const reply = turn || !isReplyPreviewed() ? undefined : arrived[0];
  const row = reply && findRow(reply.id);
  if (row) readOnIn(row);
  const unfinished = messageWithoutEnd(conversation, messages);
  const drawEnd = () => drawHistoryEnd(conversation, unfinished, turn, isOpening);
  const isTyping = row ? keepSelection(drawEnd, row.querySelector('.whitespace-pre-wrap')) : drawEnd();
  isOpening &&= (!isEndDrawn || hasEarlier(conversation)) && !messages.some(isMessageShown);
  if (isTyping || !isDrawn) drawFrameSoon();
}

function openHistory(conversation: Conversation | null) {
  openId = conversation?.id ?? '';
  isOpening = true;
  isEndDrawn = false;
  areMessagesStale = true;
  wanted = AT_HAND;
  isNearSince = performance.now();
  beginList();
  draw(start, nothing);
  clearHistoryEnd();
  if (!conversation) return;
  // Whoever comes back from the list may find it being read, but what is here has to be drawn anew.
  readingId = '';
  void readEarlier(conversation);
  setTimeout(drawFrameSoon, SLOW_MS);
}

function approachStart(isNear: boolean) {
  isNearStart = isNear;
  if (!isNear) return;
  isNearSince = performance.now();
  setTimeout(drawFrameSoon, SLOW_MS);
  readOn();
}

/** Reads earlier messages, unless that has still to begin. */
function readOn() {
  const conversation = getCurrentConversation();
  if (conversation && isEndDrawn && hasEarlier(conversation)) void readEarlier(conversation);
}

/** To be called when the user waits for earlier messages. */
function hurryEarlier() {
  const conversation = getCurrentConversation();
  if (conversation) hurryHistory(conversation);
  readOn();
}

/** Tells why the conversation seems to begin where it doesn't. */
function drawStart(conversation: Conversation) {
  const words = soughtId || (isNearStart && hasEarlier(conversation)) ? whatIsToCome() : '';
  start.classList.toggle('is-pinned', soughtId !== '');
  draw(start, words ? html`<span>${words}</span>` : nothing);
}

function whatIsToCome(): string {
  if (admission() !== 'admitted') return '较早的消息都还在，连上后显示';
  if (soughtId) return soughtId === FIRST ? '正在翻到最早的消息…' : '正在翻到那条消息…';
  return performance.now() - isNearSince < SLOW_MS ? '' : '正在加载较早的消息…';
}

async function readEarlier(conversation: Conversation) {
  if (readingId === conversation.id) return;
  readingId = conversation.id;
  await readWhatIsWanted(conversation);
  if (readingId === conversation.id) readingId = '';
}

async function readWhatIsWanted(conversation: Conversation) {
  // The last messages are drawn before the earlier ones are read.
  await painted();
  // They come in pieces, each of which is drawn as it arrives. The app's cache has them all at once.
  if (!HAS_EMBEDDED_SERVER && hasEarlier(conversation)) drawEarlier(conversation);
  const isEnough = () => conversation.id !== openId || (!soughtId && messageCount(conversation) >= wanted);
  for (;;) {
    const isWholeHere = HAS_EMBEDDED_SERVER || !hasEarlier(conversation);
    const loaded = isWholeHere ? loadHistory(conversation) : loadHistoryUntil(conversation, isEnough);
    await loaded.catch((error) => console.warn('[Chat] 较早的消息没有读到:', error));
    drawEarlier(conversation);
    // The line may have broken. In the app, the store goes on by itself.
    if (HAS_EMBEDDED_SERVER || !hasEarlier(conversation)) return;
    if (isEnough()) {
      // By then, what has come stands above the user, unless most of it is hidden.
      await painted();
      if (conversation.id !== openId) return;
      // Meanwhile the user may have asked for more.
      if (!isEnough()) continue;
      if (!isNearStart) return;
      wanted = 2 * messageCount(conversation);
    } else await worthAskingAgain();
  }
}

function drawEarlier({ id }: Conversation) {
  if (id !== openId) return;
  isEndDrawn = true;
  drawHistorySoon();
}

/** Scrolls to a message of the open conversation, as soon as it is here, and marks it for a moment. */
export function showMessage(id: string) {
  soughtId = id;
  hurryEarlier();
  drawFrameSoon();
}

function seek() {
  const first = soughtId === FIRST && isWhole && messages.find(isMessageShown);
  const row = findRow(first ? first.id : soughtId);
  if (row) scrollToRow(row);
  if (row && !first) mark(row);
  // It may have been deleted.
  if (row || isWhole) soughtId = '';
}

function stopSeeking() {
  if (!soughtId) return;
  soughtId = '';
  drawFrameSoon();
}

function mark(row: HTMLElement) {
  row.classList.add('highlight-pulse');
  setTimeout(() => row.classList.remove('highlight-pulse'), PULSE_MS);
}

/**
 * Handles clicks on the buttons in rows. One listener serves all: with thousands of rows, a listener for each button
 * would cost memory.
 */
export function startRowButtons() {
  elements.conversationHistory!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    const message = button && messageAround(button);
    if (!message) return;
    // Buttons of plug-ins look the same, but stand elsewhere.
    if (button.matches('.msg-head > .message-action-btn')) toggleMessageFavorite(state.currentConversationId!, message);
    if (button.matches('.ai-voice-player')) controls.replay.press(message.id);
  });
}
