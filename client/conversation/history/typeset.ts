import './formulas.css';
import temml from 'temml';

/** The largest length in a formula, in em and in pt. */
const LARGEST: [number, number] = [10, 100];

/** Typesets a TeX formula. Errors are shown at their place in the formula. A long formula breaks into lines. */
export function typeset(source: string, displayMode: boolean): string {
  return temml.renderToString(source, {
    displayMode,
    throwOnError: false,
    errorColor: 'var(--rd-danger)',
    wrap: 'tex',
    maxSize: LARGEST,
  });
}
