/** The sheet "更多" of narrow pages: what a wide page has in the header of a conversation. */
import { openConversationPromptEditor } from '../../conversation/own-settings/editor.ts';
import { openSettingsAt } from '../../settings/frame/open-at.ts';
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { closablePanel } from '../../ui/overlay.ts';

/**
 * The keys are the `data-more` values in the markup. Each `.mss-row` needs an entry, since the
 * click handler calls what it finds without a check.
 */
const ACTIONS: Readonly<Record<string, () => void>> = {
  persona: openConversationPromptEditor,
  memory: () => controls.summariseMemory.press(),
  announcements: () => controls.announcements.press(),
  model: () => openSettingsAt('tab-model'),
};

export function startMoreSheet() {
  const sheet = document.getElementById('mobileShellSheet')!;
  const { open, close } = closablePanel(sheet, sheet.querySelector<HTMLElement>('.mss-close')!);
  document.getElementById('mobileMoreBtn')!.addEventListener('click', () => open());
  for (const row of sheet.querySelectorAll<HTMLElement>('.mss-row')) {
    row.addEventListener('click', () => {
      // The sheet closes first, so that it has given the focus back before the action opens a
      // layer of its own.
      close();
      ACTIONS[row.dataset.more!]!();
    });
  }
  // Closes the sheet once the page is no longer narrow. On a wide page this calls `close` at every
  // change of the view, even when the sheet is shut.
  changes.view.add(() => view.narrow || close());
}
