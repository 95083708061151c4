/**
 * A list in the theme's look for selects that are opened by a press. The select stays what it is:
 * keys open its own list, and whoever fills it or reads it notices nothing.
 */
import { build } from './build.ts';

const THEMED = '#settingsPanel select:is(.modal-input, .log-select), #conversationPromptOverlay select.modal-input';

/** What stays free between the list and the edge of the window. */
const EDGE = 8;

let open: { list: HTMLElement; select: HTMLSelectElement; place: string } | null = null;

/** Holds for selects that are drawn later, too. */
export function initSettingsDropdowns() {
  document.addEventListener('mousedown', onPress, true);
  document.addEventListener('keydown', onKey, true);
  document.addEventListener('scroll', closeWhenMoved, true);
  addEventListener('resize', closeWhenMoved);
}

export function openCselect(select: HTMLSelectElement) {
  closeCselect();
  const offered = [...select.options].filter((option) => !option.hidden && !option.disabled);
  const list = build('div', 'cselect-panel', ...offered.map((option) => item(select, option)));
  list.role = 'listbox';
  if (offered.length === 0) list.append(build('div', 'model-combo-empty', '没有可选项目'));
  document.body.append(list);
  select.classList.add('cselect-open');
  open = { list, select, place: placeOf(select) };
  place(list, select);
  list.querySelector('.is-current')?.scrollIntoView({ block: 'nearest' });
}

export function closeCselect() {
  if (!open) return;
  const { list, select } = open;
  open = null;
  select.classList.remove('cselect-open');
  if (list.contains(document.activeElement)) select.focus({ preventScroll: true });
  list.remove();
}

/** The list doesn't follow its select. What scrolls elsewhere, like a reply that is being written, leaves it open. */
function closeWhenMoved() {
  if (open && placeOf(open.select) !== open.place) closeCselect();
}

function placeOf(select: HTMLSelectElement): string {
  const { left, top, width } = select.getBoundingClientRect();
  return [left, top, width].join();
}

function item(select: HTMLSelectElement, { text, value }: HTMLOptionElement): HTMLElement {
  const isCurrent = value === select.value;
  const button = build('button', `model-combo-item${isCurrent ? ' is-current' : ''}`, text);
  Object.assign(button, { type: 'button', role: 'option', ariaSelected: String(isCurrent) });
  button.addEventListener('click', () => {
    closeCselect();
    choose(select, value);
  });
  return button;
}

function choose(select: HTMLSelectElement, value: string) {
  // The options may have changed since the list was opened.
  const isOffered = [...select.options].some((option) => option.value === value);
  if (!isOffered || value === select.value) return;
  select.value = value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Below its select, or above where there is more room. Where neither is enough, it is as long as fits. */
function place(list: HTMLElement, select: HTMLSelectElement) {
  const { left, top, bottom, width } = select.getBoundingClientRect();
  list.style.left = `${left}px`;
  list.style.width = `${width}px`;
  const above = top - EDGE;
  const below = innerHeight - EDGE - bottom;
  const opensUp = list.offsetHeight > below && above > below;
  const room = opensUp ? above : below;
  if (list.offsetHeight > room) list.style.height = `${room}px`;
  list.classList.toggle('cselect-panel--up', opensUp);
  list.style.top = `${opensUp ? top - list.offsetHeight : bottom}px`;
}

function onPress(event: MouseEvent) {
  const target = event.target as Element;
  if (open?.list.contains(target)) return;
  const closed = open?.select;
  closeCselect();
  const select = target.closest<HTMLSelectElement>(THEMED);
  if (!select || event.button !== 0) return;
  event.preventDefault();
  if (select !== closed) openCselect(select);
}

/** Arrows walk through the list. Any other key closes it and goes where it was meant to. */
function onKey(event: KeyboardEvent) {
  if (!open) return;
  const items = [...open.list.querySelectorAll<HTMLElement>('.model-combo-item')];
  const focused = items.indexOf(document.activeElement as HTMLElement);
  // The press left the focus where it was, perhaps in a text that the key would end up in.
  if (focused < 0) open.select.focus({ preventScroll: true });
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (step) {
    const from = focused < 0 ? items.findIndex((each) => each.matches('.is-current')) : focused;
    items[Math.min(Math.max(from + step, 0), items.length - 1)]?.focus();
  } else if (focused >= 0 && ['Enter', ' '].includes(event.key)) {
    return;
  } else {
    closeCselect();
    if (event.key !== 'Escape') return;
  }
  event.preventDefault();
  event.stopPropagation();
}
