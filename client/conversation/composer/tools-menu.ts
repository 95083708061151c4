/** What a message can be sent with, and what can be done with the conversation: behind the plus of each composer. */
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { openConversationPromptEditor } from '../own-settings/editor.ts';

const menus = [
  { button: elements.initialComposerMoreBtn!, menu: elements.initialComposerMoreMenu! },
  { button: elements.composerMoreBtn!, menu: elements.composerMoreMenu! },
];

const isOpen = () => menus.some(({ menu }) => !menu.classList.contains('hidden'));

export function startToolsMenu() {
  for (const { button, menu } of menus)
    button.addEventListener('click', () => showMenu(menu.classList.contains('hidden') ? menu : null));
  for (const row of [elements.initialComposerMemoryBtn, elements.composerMemoryBtn]) {
    row?.addEventListener('click', () => {
      closeComposerToolsMenu();
      controls.summariseMemory.press();
    });
  }
  for (const row of [elements.initialComposerPromptBtn, elements.composerPromptBtn]) {
    row?.addEventListener('click', () => {
      closeComposerToolsMenu();
      openConversationPromptEditor();
    });
  }
  // Also whoever leaves it by Tab.
  for (const event of ['click', 'focusin']) {
    document.addEventListener(event, ({ target }) => {
      if (isOpen() && !(target as Element).closest('.composer-tools')) closeComposerToolsMenu();
    });
  }
  document.addEventListener('keydown', ({ key }) => key === 'Escape' && closeComposerToolsMenu());
}

export const closeComposerToolsMenu = () => showMenu(null);

function showMenu(shown: HTMLElement | null) {
  for (const { button, menu } of menus) {
    // An entry that is hidden loses the focus.
    if (menu !== shown && menu.contains(document.activeElement)) button.focus();
    menu.classList.toggle('hidden', menu !== shown);
    button.ariaExpanded = String(menu === shown);
  }
  // The home view's opens downwards, and may end below the window.
  shown?.scrollIntoView({ block: 'nearest' });
}
