import { lookupTable } from '../base/json.ts';
import { draw, html } from './template.ts';

export type Tone = 'dim' | 'ok' | 'warn' | 'danger';

const MARKS = lookupTable({ '✅': 'done', '❌': 'error', '⏹': 'stopped' });

/** What tells of an outcome begins with a pictograph, which the style sheet draws. */
export function withMark(text: string) {
  const [mark = ''] = text.split(' ', 1);
  const kind = MARKS[mark];
  return kind ? html`<span class="glyph glyph-${kind}">${mark}</span>${text.slice(mark.length)}` : text;
}

/** Writes into a panel's line for what came of the last action. */
export const hintLine =
  (line: HTMLElement) =>
  (text: string, tone: Tone = 'dim') => {
    draw(line, withMark(text));
    line.className = text && `text-${tone}`;
  };
