/** The buttons of the navigation at the left edge. */
import { enterNotesMode } from '../../conversation/notes/notes-page.ts';
import { leaveWizard } from '../../settings/models/wizard/index.ts';
import { leavePage, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { expandSidebarPanel, isCollapsed } from './side-panel.ts';

/**
 * The click hands its action to leaveWizard instead of running it, so that function decides when
 * the screen changes.
 */
export function startRail() {
  for (const [button, go] of [
    [elements.railChatBtn, openChat],
    [elements.notesBtn, enterNotesMode],
    [elements.manageCategoriesBtn, () => controls.achievements.press()],
    [elements.railMemoryBtn, () => controls.memoryPage.press()],
  ] as const)
    button!.addEventListener('click', () => leaveWizard(go));
}

function openChat() {
  // Must be read before leavePage changes the view. The press unfolds the panel only if no page or
  // overlay was open; otherwise it just leads back.
  const wasShown = !view.page && !view.overlay;
  leavePage();
  if (wasShown && isCollapsed()) expandSidebarPanel();
}
