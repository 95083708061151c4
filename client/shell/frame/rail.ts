/** The navigation at the left edge, which marks the page that is shown. */
import { openCategoriesModal } from '../../conversation/folders/categories-dialog.ts';
import { enterNotesMode } from '../../conversation/notes/notes-page.ts';
import { changes } from '../../state/changes.ts';
import { leavePage, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { expandSidebarPanel, isCollapsed } from './side-panel.ts';

export function startRail() {
  // Until the page of achievements is installed, its button opens the folders.
  controls.achievements.provide(openCategoriesModal);
  elements.railChatBtn!.addEventListener('click', openChat);
  elements.notesBtn!.addEventListener('click', enterNotesMode);
  elements.manageCategoriesBtn!.addEventListener('click', () => controls.achievements.press());
  elements.railMemoryBtn!.addEventListener('click', () => controls.memoryPage.press());
  changes.view.add(syncRailActive);
  syncRailActive();
}

function openChat() {
  const wasShown = !view.page && !view.overlay;
  leavePage();
  if (wasShown && isCollapsed()) expandSidebarPanel();
}

function activeAction(): string {
  if (view.overlay) return view.overlay === 'categories' ? 'achievements' : view.overlay;
  return view.page ?? 'chat';
}

/** The settings' button is never marked. */
function syncRailActive() {
  const active = activeAction();
  for (const button of elements.sidebar!.querySelectorAll<HTMLElement>('.sidebar-rail-btn')) {
    const isActive = button.dataset.railAction === active && active !== 'settings';
    button.classList.toggle('active', isActive);
    button.ariaCurrent = isActive ? 'page' : null;
  }
}
