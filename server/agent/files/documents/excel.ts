import { inOneLine } from '../../../../common/text.ts';
import { Grid, KNOWN_FORMATS, numberAs, placeOf } from './cells.ts';
import type { Parts, Relation } from './parts.ts';
import { type Section, without } from './section.ts';
import type { Rules } from './xml.ts';

/** The elements of Microsoft's that hold texts, values and formulas. Others hold sizes and the like. */
export const LETTERED = /^[ftv]$/;

const HOW_IT_SOUNDS = without('rPh');
const REMARKS: Rules = {
  ...HOW_IT_SOUNDS,
  comment: (text, attribute) => `［批注 ${attribute('ref')}］${inOneLine(text)}\n`,
};

export interface Sheet {
  title: string;
  path: string;
}

/** The sheets of a workbook, whose other parts are `related` to it. */
export async function readSheets(
  parts: Parts,
  sheets: readonly Sheet[],
  related: readonly Relation[],
  from1904: boolean,
): Promise<Section[]> {
  const shared: string[] = [];
  const sharedTexts: Rules = {
    ...HOW_IT_SOUNDS,
    si(text) {
      // So Excel writes what other programs put before a line's end.
      shared.push(text.replaceAll('_x000D_', ''));
    },
  };
  await parts.textOf(related, 'sharedStrings', sharedTexts, LETTERED);
  const formatOf = await readFormats(parts, related);
  const shown = (text: string, type: string, style: string) => {
    if (type === 's') return shared[Number(text)] ?? '';
    if (type === 'b') return text === '1' ? 'TRUE' : 'FALSE';
    return type === 'n' ? numberAs(text, formatOf(style), from1904) : text;
  };

  const sections: Section[] = [];
  for (const { title, path } of sheets) {
    const grid = new Grid();
    let formula = '';
    const rules: Rules = {
      ...HOW_IT_SOUNDS,
      f(text) {
        formula = text;
      },
      c(text, attribute) {
        // Some programs leave calculating to Excel.
        const otherwise = formula && attribute('t') !== 'str' ? `=${formula}` : '';
        formula = '';
        const value = text ? shown(text, attribute('t') ?? 'n', attribute('s') ?? '0') : otherwise;
        return grid.cell(value, placeOf(attribute('r') ?? '').column);
      },
      row: (text, attribute) => grid.row(text, placeOf(attribute('r') ?? '').row),
    };
    const text = await parts.text(path, rules, LETTERED);
    const remarks = await parts.textOf(await parts.relations(path), 'comments', REMARKS, LETTERED);
    sections.push({ title, text: text + remarks });
    if (parts.isCut) break;
  }
  return sections;
}

/** Finds the number format of a cell's style. */
async function readFormats(parts: Parts, related: readonly Relation[]): Promise<(style: string) => string> {
  const formats = new Map(KNOWN_FORMATS);
  let styles: string[] = [];
  const rules: Rules = {
    numFmt(_, attribute) {
      const id = attribute('numFmtId')!;
      // Those that depend on a cell's value come last, and may have the same numbers.
      if (!formats.has(id)) formats.set(id, attribute('formatCode')!);
    },
    xf(_, attribute) {
      styles.push(attribute('numFmtId')!);
    },
    // These are styles of styles. Those of cells follow.
    cellStyleXfs() {
      styles = [];
    },
  };
  await parts.textOf(related, 'styles', rules, LETTERED);
  return (style) => formats.get(styles[Number(style)]!) ?? '';
}
