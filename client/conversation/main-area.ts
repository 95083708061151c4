/** What fills the main area: the home view, the open conversation, or a page over both. */
import { IS_MOBILE_DEVICE } from '../platform/edition.ts';
import { getCurrentConversation, state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { hasMessages } from '../state/conversation-records.ts';
import {
  conversationOpened,
  enterPage,
  leaveConversation,
  showInitialState,
  switchConversation,
  view,
} from '../state/view.ts';
import { elements } from '../ui/elements.ts';
import { startChatNotices } from './chat-notices.ts';
import { scrollChatToBottom, watchChatScroll } from './history/history-scroll.ts';
import { drawHistory, drawHistorySoon, startHistoryView } from './history/history-view.ts';
import { startTurnStatus } from './history/turn-status.ts';
import { leftOff, rememberPlace } from './left-off.ts';

export function startMainArea() {
  startChatNotices();
  watchChatScroll();
  startHistoryView();
  startTurnStatus();
  changes.view.add(showMainPart);
  conversationOpened.add(showOpened);
  // The open conversation was deleted, here or on another device.
  changes.conversations.add(() => view.chat === 'conversation' && !getCurrentConversation() && leaveConversation());

  if (leftOff) state.currentConversationId = leftOff.conversation;
  // Phones start with the list of conversations.
  else if (IS_MOBILE_DEVICE) state.currentConversationId = null;
  const lastOpen = getCurrentConversation();
  if (lastOpen && hasMessages(lastOpen)) switchConversation(lastOpen.id);
  else showInitialState();
  if (leftOff?.page) enterPage(leftOff.page);
  rememberPlace();
}

function showMainPart() {
  const parts = {
    home: elements.initialState,
    draft: elements.conversationHistory,
    conversation: elements.conversationHistory,
    notes: elements.notesPage,
    memory: elements.memoryPage,
  };
  const shown = parts[view.mainPart];
  const inConversation = shown === elements.conversationHistory;
  if (!inConversation) inSight = null;
  for (const part of new Set(Object.values(parts))) part!.classList.toggle('hidden', part !== shown);
  elements.inputBar!.classList.toggle('hidden', !inConversation);
  document.body.classList.toggle('mm-in-conv', inConversation);
}

/** The conversation whose history is in sight. */
let inSight: string | null = null;

function showOpened() {
  const { currentConversationId: opened } = state;
  if (opened && opened === inSight) {
    // The user has sent a message: the next frame shows it, and lays out the page once.
    drawHistorySoon();
    requestAnimationFrame(scrollChatToBottom);
    return;
  }
  inSight = opened;
  drawHistory();
  scrollChatToBottom();
}
