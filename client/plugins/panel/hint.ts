/** The panel's line for what came of the last action. */
import { hintLine } from '../../ui/outcome.ts';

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
