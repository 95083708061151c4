/** The narrow strip that leads to the parts of the product, and its light on the one that shows. */
import { openCategoriesModal } from '../../conversation/folders/categories-dialog.ts';
import { enterNotesMode } from '../../conversation/notes/notes-page.ts';
import { changes } from '../../state/changes.ts';
import { leavePage, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { expandSidebarPanel, isCollapsed } from './side-panel.ts';

export function startRail() {
  // Until there is a page for them, the folders stand in.
  controls.achievements.own(openCategoriesModal);
  elements.railChatBtn!.addEventListener('click', openChat);
  elements.notesBtn!.addEventListener('click', enterNotesMode);
  elements.manageCategoriesBtn!.addEventListener('click', () => controls.achievements.press());
  elements.railMemoryBtn!.addEventListener('click', () => controls.memoryPage.press());
  changes.view.add(syncRailActive);
  syncRailActive();
}

function openChat() {
  const isThere = !view.page && !view.overlay;
  leavePage();
  if (isThere && isCollapsed()) expandSidebarPanel();
}

function activeAction(): string {
  if (view.overlay) return view.overlay === 'categories' ? 'achievements' : view.overlay;
  return view.page ?? 'chat';
}

/** The settings stand at the foot of the rail and have no light, nor has the diary. */
function syncRailActive() {
  const active = activeAction();
  for (const button of document.querySelectorAll<HTMLElement>('.sidebar-rail-btn')) {
    const isActive = button.dataset.railAction === active && active !== 'settings';
    button.classList.toggle('active', isActive);
    button.ariaCurrent = isActive ? 'page' : null;
  }
}
