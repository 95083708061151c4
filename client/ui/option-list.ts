/**
 * The options of a select in the theme's look. Only a press opens this list: keys open the
 * browser's own, and scripts that fill or read the select need not know about it.
 */
import { closePopup, togglePopup } from './popup.ts';
import { draw, html } from './template.ts';

const THEMED =
  '#settingsPanel select:is(.modal-input, .log-select), :is(#conversationPromptOverlay, #memoryTierOverlay) select.modal-input';

const list = document.getElementById('optionList')!;

/** Opens this list for all selects of the settings and some dialogs, even for those that are drawn later. */
export function initSettingsDropdowns() {
  document.addEventListener('mousedown', (event) => {
    const select = (event.target as Element).closest<HTMLSelectElement>(THEMED);
    if (!select || event.button !== 0) return;
    event.preventDefault();
    drawOptions(select);
    togglePopup(list, select, { gap: 4, anchorClass: 'cselect-open' });
  });
  // After a letter, the closed select looks for an option by itself.
  list.addEventListener('keydown', ({ key }) => key.length === 1 && key !== ' ' && closePopup());
}

export const closeCselect = () => closePopup(list);

function drawOptions(select: HTMLSelectElement) {
  const options = [...select.options].filter((option) => !option.hidden && !option.disabled);
  draw(
    list,
    options.length === 0
      ? html`<div class="model-combo-empty" role="option" aria-disabled="true">没有可选项目</div>`
      : options.map(({ text, value }) => {
          const isCurrent = value === select.value;
          return html`<button
            type="button"
            role="option"
            tabindex="-1"
            class="model-combo-item ${isCurrent ? 'is-current' : ''}"
            aria-selected=${isCurrent}
            @click=${() => choose(select, value)}
          >
            ${text}
          </button>`;
        }),
  );
}

function choose(select: HTMLSelectElement, value: string) {
  // The options may have changed since the list was opened.
  const isOffered = [...select.options].some((option) => option.value === value);
  if (!isOffered || value === select.value) return;
  select.value = value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}
