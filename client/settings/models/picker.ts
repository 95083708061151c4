/** A button that shows what is chosen, with a list of the choices. */
import { togglePopup } from '../../ui/popup.ts';
import { html, icon, nothing, type TemplateResult } from '../../ui/template.ts';
import type { Choice } from './choices.ts';

interface Picker {
  /** What is chosen here; given back with the choice. */
  kind: string;
  label: string;
  choices: readonly Choice[];
  /** The value that is marked; none for a list of things to add. */
  chosen?: string;
  /** On the button in place of the chosen one's label. */
  text?: string;
  isSmall?: boolean;
}

export function modelPicker({ kind, label, choices, chosen, text, isSmall }: Picker): TemplateResult {
  const current = text ?? (choices.find(({ value }) => value === chosen) ?? choices[0])?.label ?? '';
  return html`<div class="mo-picker ${isSmall ? 'mo-picker-fb' : ''}" data-mo-picker=${kind}>
    <button
      type="button"
      class="mo-picker-btn ${isSmall ? 'mo-picker-btn-sm' : ''}"
      aria-haspopup="listbox"
      aria-expanded="false"
      aria-label="${label}：${current}"
    >
      <span class="mo-picker-value">${current}</span>
      ${isSmall ? nothing : html`<span class="mo-picker-chev">${icon('chev-d')}</span>`}
    </button>
    <div class="mo-picker-menu hidden" role="listbox" aria-label=${label} popover="manual">
      ${choices.map((choice, at) => [
        choice.group && choice.group !== choices[at - 1]?.group
          ? html`<div class="mo-picker-group-label">${choice.group}</div>`
          : nothing,
        option(choice, choice.value === chosen),
      ])}
    </div>
  </div>`;
}

const option = ({ value, label }: Choice, isChosen: boolean) =>
  html`<button
    type="button"
    role="option"
    tabindex="-1"
    class="mo-picker-option ${isChosen ? 'is-selected' : ''}"
    data-mo-value=${value}
    aria-selected=${isChosen}
  >
    <span class="mo-picker-option-label">${label}</span>
    ${isChosen ? html`<span class="mo-picker-check">✓</span>` : nothing}
  </button>`;

/** Opens and closes the pickers in a box, and tells what was chosen. */
export function onPicked(box: HTMLElement, picked: (kind: string, value: string) => void) {
  box.addEventListener('click', ({ target }) => {
    const pressed = target as Element;
    const picker = pressed.closest<HTMLElement>('.mo-picker');
    const button = pressed.closest<HTMLElement>('.mo-picker-btn');
    const option = pressed.closest<HTMLElement>('.mo-picker-option');
    if (picker && button) togglePopup(picker.querySelector<HTMLElement>('.mo-picker-menu')!, button, { gap: 5 });
    if (picker && option) picked(picker.dataset.moPicker!, option.dataset.moValue!);
  });
}
