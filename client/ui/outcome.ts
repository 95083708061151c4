import { lookupTable } from '../base/json.ts';
import { draw, html } from './template.ts';

export type Tone = 'dim' | 'ok' | 'warn' | 'danger';

const MARKS = lookupTable({ '✅': 'done', '❌': 'error', '⏹': 'stopped' });

/** The text as markup. A pictograph at its start, such as ✅, is drawn by the style sheet. */
export function withMark(text: string) {
  const [mark = ''] = text.split(' ', 1);
  const kind = MARKS[mark];
  return kind ? html`<span class="glyph glyph-${kind}">${mark}</span>${text.slice(mark.length)}` : text;
}

/** Returns a function that writes the outcome of an action into a panel's line. */
export const hintLine =
  (line: HTMLElement) =>
  (text: string, tone: Tone = 'dim') => {
    draw(line, withMark(text));
    line.className = text && `text-${tone}`;
  };
