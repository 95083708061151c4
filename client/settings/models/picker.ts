/** A list to choose from that follows the theme also while it is open. */
import { build, buildButton, icon } from '../../ui/build.ts';
import type { Choice } from './bindings.ts';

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

export function modelPicker({ kind, label, choices, chosen, text, isSmall }: Picker): HTMLElement {
  const current = text ?? (choices.find(({ value }) => value === chosen) ?? choices[0])?.label ?? '';
  const button = buildButton(`mo-picker-btn${isSmall ? ' mo-picker-btn-sm' : ''}`, {}, build('span', 'mo-picker-value', current));
  if (!isSmall) button.append(build('span', 'mo-picker-chev', icon('chev-d')));
  Object.assign(button, { ariaHasPopup: 'listbox', ariaExpanded: 'false', ariaLabel: `${label}：${current}` });
  const menu = build('div', 'mo-picker-menu hidden', ...choices.flatMap((choice, at) => [
    ...(choice.group && choice.group !== choices[at - 1]?.group ? [build('div', 'mo-picker-group-label', choice.group)] : []),
    option(choice, choice.value === chosen),
  ]));
  menu.role = 'listbox';
  menu.ariaLabel = label;
  const picker = build('div', `mo-picker${isSmall ? ' mo-picker-fb' : ''}`, button, menu);
  picker.dataset.moPicker = kind;
  return picker;
}

function option({ value, label }: Choice, isChosen: boolean): HTMLElement {
  const element = buildButton(`mo-picker-option${isChosen ? ' is-selected' : ''}`, { moValue: value }, build('span', 'mo-picker-option-label', label));
  if (isChosen) element.append(build('span', 'mo-picker-check', '✓'));
  Object.assign(element, { role: 'option', ariaSelected: String(isChosen) });
  return element;
}

export function closeModelPickers() {
  for (const menu of document.querySelectorAll('.mo-picker-menu:not(.hidden)')) menu.classList.add('hidden');
  for (const button of document.querySelectorAll('.mo-picker-btn[aria-expanded="true"]')) button.ariaExpanded = 'false';
}

/** Opens and closes the pickers in a box, and tells what was chosen. */
export function onPicked(box: HTMLElement, picked: (kind: string, value: string) => void) {
  box.addEventListener('click', ({ target }) => {
    const pressed = target as Element;
    const picker = pressed.closest<HTMLElement>('.mo-picker');
    const option = pressed.closest<HTMLElement>('.mo-picker-option');
    const button = pressed.closest('.mo-picker-btn');
    const menu = picker?.querySelector('.mo-picker-menu');
    const wasHidden = menu?.classList.contains('hidden');
    closeModelPickers();
    if (option && picker) {
      picker.querySelector<HTMLElement>('.mo-picker-btn')?.focus();
      picked(picker.dataset.moPicker ?? '', option.dataset.moValue ?? '');
    } else if (button && menu && wasHidden) {
      menu.classList.remove('hidden');
      button.ariaExpanded = 'true';
      menu.scrollIntoView({ block: 'nearest' });
    }
  });
  box.addEventListener('keydown', moveByKeys);
  document.addEventListener('click', ({ target }) => {
    if (!(target as Element).closest('.mo-picker')) closeModelPickers();
  });
}

function moveByKeys(event: KeyboardEvent) {
  const picker = (event.target as Element).closest('.mo-picker');
  const menu = picker?.querySelector('.mo-picker-menu:not(.hidden)');
  if (!picker || !menu) return;
  const stops = [picker.querySelector<HTMLElement>('.mo-picker-btn')!, ...menu.querySelectorAll<HTMLElement>('.mo-picker-option')];
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (step) {
    event.preventDefault();
    stops.at((stops.indexOf(event.target as HTMLElement) + step) % stops.length)?.focus();
  }
  if (event.key !== 'Escape') return;
  // It closes the list and not the panel around it.
  event.stopPropagation();
  closeModelPickers();
  stops[0]!.focus();
}
