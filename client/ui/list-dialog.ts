/** The dialog that offers a list to choose from, such as folders or conversations. */
import { elements } from './elements.ts';
import { navigateByArrows } from './keyboard.ts';
import { closablePanel } from './overlay.ts';
import { draw, html, icon, nothing, type TemplateResult } from './template.ts';

interface ListOption {
  text: string;
  icon: string;
  isCurrent?: boolean;
  /** Whether the option adds something new to the list. */
  isCreate?: boolean;
  /** Called when the user chooses this option. The function has to close the dialog. */
  choose: () => unknown;
}

const list = elements.conversationMoveList!;
const panel = closablePanel(elements.conversationMoveOverlay!, elements.conversationMoveClose!);
const rows = navigateByArrows(list, '.conversation-move-option');
elements.conversationMoveCancel!.addEventListener('click', panel.close);

export const closeListDialog = panel.close;

/** Opens the dialog. `empty` is its text when there is nothing to choose. */
export function openListDialog(title: string, options: readonly ListOption[], empty = '') {
  elements.conversationMoveTitle!.textContent = title;
  // Tab leads to the current option, not to the last one of the previous list.
  draw(list, nothing);
  draw(list, options.length > 0 ? options.map(row) : html`<div class="conv-filter-empty">${empty}</div>`);
  const current = list.querySelector<HTMLElement>('.is-current');
  rows.settle(current);
  panel.open();
  current?.scrollIntoView({ block: 'center' });
}

const row = ({ text, icon: name, isCurrent = false, isCreate = false, choose }: ListOption): TemplateResult =>
  html`<button
    type="button"
    tabindex="-1"
    class="conversation-move-option ${isCurrent ? 'is-current' : ''} ${isCreate ? 'is-create' : ''}"
    aria-current=${isCurrent}
    @click=${choose}
  >
    ${icon(name)}<span class="truncate">${text}</span>
  </button>`;
