import { lookupTable } from '../base/json.ts';
import { html } from '../ui/template.ts';

const MARKS = lookupTable({ '✅': 'done', '❌': 'error', '⏹': 'stopped' });

/** What tells of an outcome begins with a pictograph, which the style sheet draws. */
export function withMark(text: string) {
  const [mark = ''] = text.split(' ', 1);
  const kind = MARKS[mark];
  return kind ? html`<span class="glyph glyph-${kind}">${mark}</span>${text.slice(mark.length)}` : text;
}
