/** A small menu beside what it belongs to. There is one at a time. */
import { build, icon } from './build.ts';
import { walkByArrows } from './walk-by-arrows.ts';

const EDGE = 10;
const GAP = 6;
const FADE_MS = 170;

export interface MenuEntry {
  action: string;
  icon: string;
  text: string;
  danger?: boolean;
  run(): void;
}

let open: { menu: HTMLElement; anchor: HTMLElement } | null = null;

/** `subject` names the attribute by which others find an entry, as in `data-conversation-action`. */
export function openContextMenu(anchor: HTMLElement, label: string, subject: string, entries: readonly MenuEntry[]) {
  if (open?.anchor === anchor) return;
  closeContextMenu();
  const menu = build('div', 'conversation-context-menu');
  menu.role = 'menu';
  menu.ariaLabel = label;
  for (const { action, icon: name, text, danger, run } of entries) {
    const button = build('button', danger ? 'danger' : '', icon(name), text);
    Object.assign(button, { type: 'button', role: 'menuitem' });
    button.setAttribute(`data-${subject}-action`, action);
    button.addEventListener('click', () => {
      closeContextMenu();
      run();
    });
    menu.append(button);
  }
  menu.addEventListener('contextmenu', (event) => event.preventDefault());
  document.body.append(menu);
  anchor.classList.add('is-context-target');
  open = { menu, anchor };
  placeMobileMenu(menu, anchor);
  menu.querySelector('button')?.focus({ preventScroll: true });
  requestAnimationFrame(() => menu.classList.add('is-open'));
}

export function closeContextMenu() {
  if (!open) return;
  const { menu, anchor } = open;
  open = null;
  anchor.classList.remove('is-context-target');
  menu.classList.remove('is-open');
  if (menu.contains(document.activeElement)) anchor.focus({ preventScroll: true });
  setTimeout(() => menu.remove(), FADE_MS);
}

/** Below its anchor, or above where there is no room, and never beyond the edge. */
function placeMobileMenu(menu: HTMLElement, anchor: HTMLElement) {
  const { offsetWidth: width, offsetHeight: height } = menu;
  const { right, top, bottom } = anchor.getBoundingClientRect();
  const fitsBelow = bottom + GAP + height <= innerHeight - EDGE;
  menu.classList.toggle('is-up', !fitsBelow);
  menu.style.left = `${Math.min(Math.max(EDGE, right - width), innerWidth - width - EDGE)}px`;
  menu.style.top = `${fitsBelow ? bottom + GAP : Math.max(EDGE, top - height - GAP)}px`;
}

document.addEventListener('pointerdown', ({ target }) => {
  if (!open?.menu.contains(target as Node)) closeContextMenu();
});
document.addEventListener(
  'keydown',
  (event) => {
    if (!open) return;
    if (walkByArrows(event, [...open.menu.querySelectorAll('button')])) event.preventDefault();
    // What lies below has its own use for the key.
    if (event.key === 'Escape') event.stopPropagation();
    if (['Escape', 'Tab'].includes(event.key)) closeContextMenu();
  },
  true,
);
addEventListener('resize', closeContextMenu);
document.addEventListener(
  'scroll',
  ({ target }) => {
    if ((target as Node).contains(open?.anchor ?? null)) closeContextMenu();
  },
  true,
);
