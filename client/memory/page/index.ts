/** The page on which the user reads what the persona remembers. */
import { findConversation } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { enterPage, leavePage, view } from '../../state/view.ts';
import { markChosen } from '../../ui/choice.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { giveFocusBack } from '../../ui/overlay.ts';
import { draw } from '../../ui/template.ts';
import { ensureMemoryConvFilter } from '../tiers/config.ts';
import { resetCardLists, startCardLists, watchCardLists } from './card-list.ts';
import { startConversationFilter } from './conversation-filter.ts';
import { diaryView } from './diary-view.ts';
import { closeMemoryTierSettings, openMemoryTierSettings } from './tier-dialog.ts';
import { tierView } from './tier-view.ts';

/**
 * Both views offer `refresh`, which gathers the data, and `content`, which turns it into what
 * `drawPage` shows.
 */
type MemoryView = typeof tierView | typeof diaryView;

const tabs = new Map<HTMLElement, MemoryView>([
  [elements.memoryViewTiers!, tierView],
  [elements.memoryViewDiary!, diaryView],
]);

/**
 * Kept when the user leaves the page, so the same tab is open on return.
 */
let memoryView: MemoryView = tierView;
let wasShown = false;

export function startMemoryPage() {
  controls.memoryPage.provide(() => enterPage('memory'));
  elements.exitMemoryBtn!.addEventListener('click', () => {
    leavePage();
    giveFocusBack(elements.railMemoryBtn);
  });
  elements.memoryTierSettingsBtn!.addEventListener('click', () => openMemoryTierSettings(renderMemoryPage));
  for (const [button, shows] of tabs)
    button.addEventListener('click', () => {
      memoryView = shows;
      renderMemoryPage();
    });
  // Coming near an unbuilt part changes no data, so `drawPage` is enough here and `refresh` isn't
  // run again.
  startCardLists(elements.memoryBody!.parentElement!, drawPage);
  startConversationFilter(renderMemoryPage);
  changes.view.add(followView);
  for (const change of [changes.memory, changes.conversations, changes.settings]) change.add(renderMemoryPage);
}

/**
 * Acts only when the page appears or disappears. Other calls of `changes.view` must not fold the
 * tiers or reset the card lists under the user's eyes.
 */
function followView() {
  const isShown = view.page === 'memory';
  if (isShown === wasShown) return;
  wasShown = isShown;
  if (!isShown) return closeMemoryTierSettings();
  // Both resets come before drawing, or the parts and tiers opened on the last visit would be
  // drawn once more.
  tierView.reset();
  resetCardLists();
  renderMemoryPage();
}

/**
 * Changes that arrive while the page is closed are skipped, since `followView` refreshes on
 * entering anyway. The view is handed `drawPage` so that it can show results that come later
 * without gathering everything again.
 */
function renderMemoryPage() {
  if (view.page !== 'memory') return;
  memoryView.refresh(findConversation(ensureMemoryConvFilter()), drawPage);
  drawPage();
}

function drawPage() {
  markChosen(tabs.keys(), (tab) => tabs.get(tab) === memoryView);
  const { count, emptyIcon, emptyText, isEmpty, groups } = memoryView.content();
  draw(elements.memoryCount!, count);
  elements.memoryEmpty!.classList.toggle('hidden', !isEmpty);
  draw(elements.memoryEmpty!.querySelector<HTMLElement>('.empty-mark')!, emptyIcon);
  elements.memoryEmpty!.querySelector('p')!.textContent = emptyText;
  draw(elements.memoryBody!, groups);
  // Has to come last: the unbuilt parts are looked up in the DOM, where this drawing has just put
  // them.
  watchCardLists();
}
