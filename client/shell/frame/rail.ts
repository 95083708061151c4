/** The navigation at the left edge, which marks the page that is shown. */
import { enterNotesMode } from '../../conversation/notes/notes-page.ts';
import { leaveWizard } from '../../settings/models/wizard/index.ts';
import { changes } from '../../state/changes.ts';
import { leavePage, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { expandSidebarPanel, isCollapsed } from './side-panel.ts';

export function startRail() {
  for (const [button, go] of [
    [elements.railChatBtn, openChat],
    [elements.notesBtn, enterNotesMode],
    [elements.manageCategoriesBtn, () => controls.achievements.press()],
    [elements.railMemoryBtn, () => controls.memoryPage.press()],
  ] as const)
    button!.addEventListener('click', () => leaveWizard(go));
  changes.view.add(syncRailActive);
  syncRailActive();
}

function openChat() {
  const wasShown = !view.page && !view.overlay;
  leavePage();
  if (wasShown && isCollapsed()) expandSidebarPanel();
}

/** Marks the button of the page that is shown. The settings' button is never marked. */
function syncRailActive() {
  const active = view.cover ?? view.page ?? 'chat';
  for (const button of elements.sidebar!.querySelectorAll<HTMLElement>('.sidebar-rail-btn')) {
    const isActive = button.dataset.railAction === active && active !== 'settings';
    button.classList.toggle('active', isActive);
    button.ariaCurrent = isActive ? 'page' : null;
  }
}
