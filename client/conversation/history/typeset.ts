import './formulas.css';
import temml from 'temml';

/** TeX as markup. What is wrong in a formula is drawn where it stands. */
export function typeset(source: string, displayMode: boolean): string {
  return temml.renderToString(source, { displayMode, throwOnError: false, errorColor: 'var(--rd-danger)' });
}
