/** The panel's line for what came of the last action. */
import { draw } from '../../ui/template.ts';
import type { News } from '../news.ts';
import { withMark } from '../outcome-mark.ts';

/** For a panel with such a line of its own. */
export const hintLine =
  (line: HTMLElement) =>
  (text: string, tone: News['tone'] = 'dim') => {
    draw(line, withMark(text));
    line.className = text && `text-${tone}`;
  };

const line = document.getElementById('modsHint')!;

export const showHint = hintLine(line);

let failures = '';

/** Packages that can't be unpacked are told of once, and until that changes or something else is news. */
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
