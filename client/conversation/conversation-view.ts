/** Shows either the home view or the open conversation, with its title above. */
import { getCurrentConversation } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { DEFAULT_CHARACTER_CARD } from '../state/persona/default-card.ts';
import { elements } from '../ui/elements.ts';
import { startGreeting } from './greeting.ts';
import { scrollChatToBottom, watchChatScroll } from './history-scroll.ts';
import { drawHistory, drawHistorySoon } from './history-view.ts';
import { liveTurnsChanged, markUnanswered } from './live-turns.ts';
import { currentView, showInitialState, switchConversation, viewChanged } from './main-view.ts';
import { startNarrowView } from './narrow-view.ts';

/** Begins where the person was last. The records must have been read. */
export function startConversationView() {
  startGreeting();
  startNarrowView();
  watchChatScroll();
  // The listeners are added before the first view is chosen below, so that showView hears of that
  // choice too.
  viewChanged.add(showView);
  liveTurnsChanged.add(drawHistorySoon);
  changes.conversations.add(updateCurrentConversationTitle);
  // Each of these changes can alter what a row shows. Several of them within one frame cost a
  // single drawing, since drawHistorySoon keeps one pending frame.
  for (const change of [changes.conversations, changes.cards, changes.profile, changes.settings]) change.add(drawHistorySoon);

  const lastOpen = getCurrentConversation();
  const lastMessage = lastOpen?.messages.at(-1);
  // A conversation without messages counts like none at all, and the home view shows.
  if (!lastOpen || !lastMessage) return showInitialState();
  // The page was left before the reply came.
  if (lastMessage.role === 'user') markUnanswered(lastMessage.id);
  // Comes after the mark, because drawHistory asks isUnanswered about the last message when it
  // decides on the line for sending again.
  switchConversation(lastOpen.id);
}

function showView() {
  const inConversation = currentView() === 'conversation';
  elements.initialState!.classList.toggle('hidden', inConversation);
  elements.conversationHistory!.classList.toggle('hidden', !inConversation);
  elements.inputBar!.classList.toggle('hidden', !inConversation);
  document.body.classList.toggle('mm-in-conv', inConversation);
  updateCurrentConversationTitle();
  if (!inConversation) return;
  // Drawn at once rather than with the next frame, and after the history is unhidden: the
  // scrolling below needs the rows in place and laid out.
  drawHistory();
  scrollChatToBottom();
}

/**
 * With no conversation or an empty title, the heading falls back to the default card's name, while
 * the tooltip stays empty.
 */
export function updateCurrentConversationTitle() {
  const title = getCurrentConversation()?.title ?? '';
  elements.currentConversationTitle!.textContent = title || DEFAULT_CHARACTER_CARD.name;
  elements.currentConversationTitle!.title = title;
}
