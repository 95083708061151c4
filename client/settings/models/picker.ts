/** A list to choose from that follows the theme also while it is open. */
import { build, buildButton, icon } from '../../ui/build.ts';
import { walkByArrows } from '../../ui/walk-by-arrows.ts';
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

/** Whose list is open. It stays so when what is around it changes. */
let openKind = '';

export function modelPicker({ kind, label, choices, chosen, text, isSmall }: Picker): HTMLElement {
  const current = text ?? (choices.find(({ value }) => value === chosen) ?? choices[0])?.label ?? '';
  const button = buildButton(
    `mo-picker-btn${isSmall ? ' mo-picker-btn-sm' : ''}`,
    {},
    build('span', 'mo-picker-value', current),
  );
  if (!isSmall) button.append(build('span', 'mo-picker-chev', icon('chev-d')));
  const isOpen = kind === openKind;
  Object.assign(button, { ariaHasPopup: 'listbox', ariaExpanded: String(isOpen), ariaLabel: `${label}：${current}` });
  const menu = build(
    'div',
    `mo-picker-menu${isOpen ? '' : ' hidden'}`,
    ...choices.flatMap((choice, at) => [
      ...(choice.group && choice.group !== choices[at - 1]?.group
        ? [build('div', 'mo-picker-group-label', choice.group)]
        : []),
      option(choice, choice.value === chosen),
    ]),
  );
  // Who drags its scroll bar stays in the list.
  Object.assign(menu, { role: 'listbox', ariaLabel: label, tabIndex: -1 });
  const picker = build('div', `mo-picker${isSmall ? ' mo-picker-fb' : ''}`, button, menu);
  picker.dataset.moPicker = kind;
  return picker;
}

function option({ value, label }: Choice, isChosen: boolean): HTMLElement {
  const element = buildButton(
    `mo-picker-option${isChosen ? ' is-selected' : ''}`,
    { moValue: value, key: value },
    build('span', 'mo-picker-option-label', label),
  );
  if (isChosen) element.append(build('span', 'mo-picker-check', '✓'));
  // Tab leaves the list; arrows walk through it.
  Object.assign(element, { role: 'option', ariaSelected: String(isChosen), tabIndex: -1 });
  return element;
}

export function closeModelPickers() {
  openKind = '';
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
      openKind = picker!.dataset.moPicker!;
      menu.classList.remove('hidden');
      button.ariaExpanded = 'true';
      menu.scrollIntoView({ block: 'nearest' });
      (menu.querySelector<HTMLElement>('.is-selected') ?? menu.querySelector<HTMLElement>('button'))?.focus();
    }
  });
  box.addEventListener('keydown', moveByKeys);
  box.addEventListener('focusout', ({ target, relatedTarget }) => {
    const picker = (target as Element).closest('.mo-picker');
    if (relatedTarget && picker && !picker.contains(relatedTarget as Node)) closeModelPickers();
  });
  document.addEventListener('click', ({ target }) => {
    if (!(target as Element).closest('.mo-picker')) closeModelPickers();
  });
}

function moveByKeys(event: KeyboardEvent) {
  const picker = (event.target as Element).closest('.mo-picker');
  const menu = picker?.querySelector('.mo-picker-menu:not(.hidden)');
  if (!menu) return;
  const options = [...menu.querySelectorAll<HTMLElement>('.mo-picker-option')];
  if (walkByArrows(event, options)) event.preventDefault();
  if (event.key !== 'Escape') return;
  // It closes the list and not the panel around it.
  event.stopPropagation();
  closeModelPickers();
  picker!.querySelector<HTMLElement>('.mo-picker-btn')!.focus();
}
