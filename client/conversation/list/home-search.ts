/**
 * The search of the home list. While it is open, the quote and the composer make room: above a phone's keyboard there
 * is little more than what it finds.
 */
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { onSearch, searchedWords } from '../../ui/composition.ts';
import { elements } from '../../ui/elements.ts';
import { emptyByEscape } from '../../ui/keyboard.ts';
import { closeLayer, type Layer, openLayer } from '../../ui/layers.ts';

const field = document.getElementById('mobileConvSearch') as HTMLInputElement;
const button = document.getElementById('mobileConvSearchBtn')!;
const layer: Layer = { element: field, leave: () => setOpen(false) };

let isOpen = false;
let isEntered = false;
let changed = () => {};

export const homeSearch = () => searchedWords(field);

/** `onChange` is called whenever the words change. */
export function startHomeSearch(onChange: () => void) {
  changed = onChange;
  button.addEventListener('click', () => setOpen(!isOpen));
  onSearch(field, onChange);
  emptyByEscape(field, onChange);
  changes.view.add(syncLayer);
}

function setOpen(open: boolean) {
  isOpen = open;
  field.classList.toggle('hidden', !open);
  elements.initialState!.classList.toggle('is-searching', open);
  button.ariaExpanded = String(open);
  button.querySelector('use')!.setAttribute('href', open ? '#i-x' : '#i-search');
  syncLayer();
  // At once, or iPhones show no keyboard.
  if (open) return field.focus();
  field.value = '';
  changed();
}

/** The search stays open while the user looks at what it has found, but is no layer there: going back leads home first. */
function syncLayer() {
  const isInSight = isOpen && view.narrow && view.mainPart === 'home';
  if (isInSight === isEntered) return;
  isEntered = isInSight;
  if (isInSight) openLayer(layer);
  else closeLayer(layer);
}
