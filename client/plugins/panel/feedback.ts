/** How the panel tells the user what came of a press: in a line of text, and on the plug-in's card. */
import { prefersReducedMotion } from '../../ui/motion.ts';
import { hintLine } from '../../ui/outcome.ts';

const line = document.getElementById('modsHint')!;

export const showHint = hintLine(line);

let failures = '';

/**
 * Tells of packages that can't be unpacked, but only once until something about them changes or other news replaces it.
 */
export function showInstallFailures(text: string) {
  if (text === failures) return;
  if (text) showHint(text, 'danger');
  else if (line.textContent === failures) showHint('');
  failures = text;
}

export function clearHint() {
  showHint('');
  failures = '';
}

const DOT_PX = 22;
const OUTLINE_MS = 1400;

/** Shows which card a switch belongs to: a circle spreads from it over the card. */
export function rippleCard(control: Element) {
  const card = control.closest('.mod-card');
  if (!card) return;
  if (prefersReducedMotion()) {
    card.classList.add('rd-ripple-static');
    setTimeout(() => card.classList.remove('rd-ripple-static'), OUTLINE_MS);
    return;
  }
  const box = card.getBoundingClientRect();
  const { left, top, width, height } = control.getBoundingClientRect();
  const x = left + width / 2 - box.left;
  const y = top + height / 2 - box.top;
  const farthest = Math.hypot(Math.max(x, box.width - x), Math.max(y, box.height - y));

  const layer = document.createElement('span');
  layer.className = 'rd-ripple';
  const dot = document.createElement('span');
  Object.assign(dot.style, { left: `${x}px`, top: `${y}px` });
  layer.append(dot);
  card.prepend(layer);
  const spread = dot.animate(
    [
      { transform: 'scale(.35)', opacity: 1 },
      { transform: `scale(${(2.1 * farthest) / DOT_PX})`, opacity: 0 },
    ],
    { duration: 850, easing: 'cubic-bezier(.2, .65, .35, 1)' },
  );
  spread.onfinish = spread.oncancel = () => layer.remove();
}

/** Leads the user to a new plug-in at the end of the list. Returns its switch. */
export function pointAt(id: string): HTMLElement | null {
  const control = document.querySelector<HTMLElement>(`.mod-card[data-mod-id="${CSS.escape(id)}"] .mod-toggle`);
  if (!control) return null;
  control.closest('.mod-card')!.scrollIntoView({ block: 'nearest' });
  rippleCard(control);
  return control;
}
