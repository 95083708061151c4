/*
 * Turns a document of Word, Excel or PowerPoint into sections of plain text. It follows the
 * archive's relations to the main part and reads that with rules for all three programs at once;
 * the sheets or slides met on the way decide how it goes on. A workbook is handed to `readSheets`,
 * slides are read one by one, and anything else becomes a single section. The lists are filled by
 * the rules as a side effect, so they mean something only once the main part has been read.
 */
import { LETTERED, readSheets, type Sheet } from './excel.ts';
import type { Parts } from './parts.ts';
import { cellInText, line, rowInText, type Section, without } from './section.ts';
import type { Rules } from './xml.ts';

/**
 * The mark in the text and the note itself get the same label and id, so that a reader can match
 * them. Notes without text are dropped.
 */
const notes = (name: string, label: string): Rules => ({
  [`${name}Reference`]: (_, attribute) => `［${label}${attribute('id')}］`,
  [name]: (text, attribute) => text.trim() && `［${label}${attribute('id')}］${text}`,
});

const TEXTS: Rules = {
  // What was deleted or moved away, what stands there once more for old programs, how letters sound, and where tabs end.
  ...without('del moveFrom pPrChange Fallback rt tabs tabLst'),
  p: line,
  tab: () => '\t',
  ptab: () => '\t',
  br: () => '\n',
  cr: () => '\n',
  noBreakHyphen: () => '-',
  // Boxes in forms are letters of a font that has nothing but signs.
  sym(_, attribute) {
    // The code is hexadecimal text: F0A8 gives □ and F0FE gives ☑. Signs not listed are left out.
    const sign = attribute('char') ?? '';
    return /^f0(a8|6f|71|72|a3)$/i.test(sign) ? '□' : /^f0(fe|52|fc|fd|78)$/i.test(sign) ? '☑' : '';
  },
  // Number 0 means that a paragraph isn't in a list.
  numId: (_, attribute) => (attribute('val') === '0' ? '' : '• '),
  tc: cellInText,
  tr: rowInText,
  ...notes('footnote', '脚注'),
  ...notes('endnote', '尾注'),
  ...notes('comment', '批注'),
};

/** The texts of a document of Word, Excel or PowerPoint; null if it is none. */
export async function readMicrosoft(parts: Parts): Promise<Section[] | null> {
  const main = (await parts.relations('')).find(({ type }) => type === 'officeDocument')?.path;
  if (main === undefined) return null;
  const related = await parts.relations(main);
  const find = (id: string | undefined) => related.find((relation) => relation.id === id);
  // An unknown id gives an empty path instead of an error, so the sheet or slide still gets its
  // section.
  const pathOf = (id: string | undefined) => find(id)?.path ?? '';
  const sheets: Sheet[] = [];
  const slides: string[] = [];
  let from1904 = false;
  const rules: Rules = {
    ...TEXTS,
    workbookPr(_, attribute) {
      from1904 = /^(1|true)$/.test(attribute('date1904') ?? '');
    },
    sheet(_, attribute) {
      // The pattern asks for an id with a prefix. A slide also has a plain `id`, such as 256,
      // which isn't that of a relation.
      sheets.push({ title: attribute('name') ?? '', path: pathOf(attribute('\\w+:id')) });
    },
    sldId(_, attribute) {
      slides.push(pathOf(attribute('\\w+:id')));
    },
    hyperlink(text, attribute) {
      const { target = '' } = find(attribute('\\w+:id')) ?? {};
      // The address is added for web links whose text doesn't show it already.
      return /^https?:/i.test(target) && !text.includes(target) ? `${text}（${target}）` : text;
    },
  };
  const text = await parts.text(main, rules, LETTERED);
  if (sheets.length > 0) return readSheets(parts, sheets, related, from1904);
  if (slides.length > 0) return readSlides(parts, slides);
  const around = (type: string) => parts.textOf(related, type, TEXTS, LETTERED);
  const page = [await around('header'), text, await around('diagramData'), '\n', await around('footer')];
  return [{ text: [...page, await around('footnotes'), await around('endnotes'), await around('comments')].join('') }];
}

async function readSlides(parts: Parts, slides: readonly string[]): Promise<Section[]> {
  const sections: Section[] = [];
  for (const slide of slides) {
    const text = await parts.text(slide, TEXTS, LETTERED);
    // Their only field is the slide's number.
    const rules = { ...TEXTS, ...without('fld') };
    const around = await parts.relations(slide);
    const diagrams = await parts.textOf(around, 'diagramData', TEXTS, LETTERED);
    const said = await parts.textOf(around, 'notesSlide', rules, LETTERED);
    // Pushed before the check below, so that what was read of a slide that got cut is kept.
    sections.push({ title: `第 ${sections.length + 1} 页`, text: text + diagrams + (said.trim() && `备注：${said}`) });
    if (parts.isCut) break;
  }
  return sections;
}
