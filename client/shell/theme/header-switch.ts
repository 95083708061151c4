/*
 * Turns a click on a segment into a choice of mode, and marks the chosen segment at the start and
 * on every `choiceChanged`.
 */
import { choiceChanged, chooseDarkMode, darkMode } from './choice.ts';

/** Wires the header's switch between the system's look, light and dark. */
export function bindHeaderThemeSwitch() {
  const box = document.getElementById('headerThemeBtn');
  if (!box) return;
  const mark = () => {
    for (const segment of box.querySelectorAll<HTMLElement>('.theme-seg')) {
      const active = segment.dataset.mode === darkMode();
      segment.classList.toggle('is-active', active);
      segment.setAttribute('aria-pressed', String(active));
    }
  };
  box.addEventListener('click', ({ target }) => {
    // A click may hit an element inside a segment, or a gap between two, which chooses nothing.
    const segment = target instanceof Element && target.closest<HTMLElement>('.theme-seg');
    if (segment) chooseDarkMode(segment.dataset.mode);
  });
  choiceChanged.add(mark);
  mark();
}
