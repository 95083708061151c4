import './formulas.css';
import temml from 'temml';

/** The largest length in a formula, in em and in pt. */
const LARGEST: [number, number] = [10, 100];

/**
 * Typesets a TeX formula; null when it can't be read. An unknown command is shown at its place in the formula. A long
 * formula breaks into lines.
 */
export function typeset(source: string, displayMode: boolean): string | null {
  const markup = temml.renderToString(source, {
    displayMode,
    throwOnError: false,
    errorColor: 'var(--rd-danger)',
    wrap: 'tex',
    maxSize: LARGEST,
  });
  // In place of the formula stands an English message for programmers then.
  return markup.startsWith('<span class="temml-error"') ? null : markup;
}
