/** The menu of a row with its actions. */
import { openPopup } from './popup.ts';
import { draw, html, icon, nothing } from './template.ts';

const menu = document.getElementById('contextMenu')!;
menu.addEventListener('contextmenu', (event) => event.preventDefault());

interface MenuEntry {
  action: string;
  icon: string;
  text: string;
  danger?: boolean;
  run(): void;
}

/** Opens the menu. `subject` is what its entries act on, and names their attribute, as in `data-conversation-action`. */
export function openContextMenu(
  row: HTMLElement,
  label: string,
  subject: 'conversation' | 'category',
  entries: readonly MenuEntry[],
) {
  menu.ariaLabel = label;
  draw(
    menu,
    entries.map(
      ({ action, icon: name, text, danger, run }) =>
        html`<button
          type="button"
          role="menuitem"
          tabindex="-1"
          class=${danger ? 'danger' : ''}
          data-conversation-action=${subject === 'conversation' ? action : nothing}
          data-category-action=${subject === 'category' ? action : nothing}
          @click=${run}
        >
          ${icon(name)}${text}
        </button>`,
    ),
  );
  openPopup(menu, row, { anchorClass: 'is-context-target' });
}
