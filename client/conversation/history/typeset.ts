import './formulas.css';
import temml from 'temml';

/** In em and in pt, which no mark of a formula exceeds. */
const LARGEST: [number, number] = [10, 100];

/** TeX as markup. What is wrong in a formula is drawn where it stands. A long one breaks into lines. */
export function typeset(source: string, displayMode: boolean): string {
  return temml.renderToString(source, {
    displayMode,
    throwOnError: false,
    errorColor: 'var(--rd-danger)',
    wrap: 'tex',
    maxSize: LARGEST,
  });
}
