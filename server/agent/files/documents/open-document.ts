/*
 * Turns open documents, such as those of LibreOffice, into sections of plain text. The manifest is
 * read first, as it tells the kind of document and whether it is encrypted; then `content.xml` is
 * read once. Pages and tables of spreadsheets push their sections while that goes on, and a
 * document with neither becomes a single section.
 */
import { Grid } from './cells.ts';
import type { Parts } from './parts.ts';
import { locked } from './refusals.ts';
import { cellInText, line, rowInText, type Section, without } from './section.ts';
import type { Rules } from './xml.ts';

const TEXTS: Rules = {
  // What was deleted, remarks, how letters sound, what pictures show, and what isn't on the page at all.
  ...without('tracked-changes annotation ruby-text desc automatic-styles scripts forms note-citation'),
  ...without('index-title-template index-entry-span header-decl footer-decl date-time-decl'),
  p: line,
  h: line,
  // Without a count it is one space.
  s: (_, attribute) => ' '.repeat(Number(attribute('c') ?? 1)),
  tab: () => '\t',
  'line-break': () => '\n',
  'list-item': (text) => `• ${text}`,
  note: (text) => `（注：${text.trim()}）`,
  notes: (text) => text.trim() && `备注：${text}`,
  'table-cell': cellInText,
  'covered-table-cell': cellInText,
  'table-row': rowInText,
};

/** The texts of a document of LibreOffice's and others; null if it is none. */
export async function readOpenDocument(parts: Parts): Promise<Section[] | null> {
  let type = '';
  let isLocked = false;
  const manifest: Rules = {
    'file-entry'(_, attribute) {
      // The manifest lists the files inside as well; the entry `/` stands for the whole document.
      if (attribute('full-path') === '/') type = attribute('media-type') ?? '';
    },
    'encryption-data'() {
      isLocked = true;
    },
  };
  // The pattern matches no element's name, so no text is collected and just the rules do their
  // work.
  await parts.text('META-INF/manifest.xml', manifest, /^$/);
  if (!type.startsWith('application/vnd.oasis.opendocument')) return null;
  if (isLocked) throw locked();

  const sections: Section[] = [];
  const rules: Rules = {
    ...TEXTS,
    page(text) {
      sections.push({ title: `第 ${sections.length + 1} 页`, text });
    },
    ...(type.includes('spreadsheet') && sheetRules(sections)),
  };
  const text = await parts.text('content.xml', rules, /./);
  // What was read as a whole is used just where no rule made a section of it.
  return sections.length > 0 ? sections : [{ text }];
}

function sheetRules(sections: Section[]): Rules {
  let grid = new Grid();
  const times = (count: string | undefined) => Number(count ?? 1);
  const cell: Rules[string] = (text, attribute) => {
    // Other kinds, such as percentages, keep the text that is shown.
    const isNumber = /^(float|currency)$/.test(attribute('value-type') ?? '');
    // What is shown of these depends on the country, or is rounded.
    const value = attribute('date-value')?.replace('T', ' ') ?? (isNumber ? attribute('value') : undefined);
    // Repeats are passed on as a number, since a few bytes may claim a million cells.
    return grid.cell(value ?? text.trim(), undefined, times(attribute('number-columns-repeated')));
  };
  return {
    'table-cell': cell,
    'covered-table-cell': cell,
    'table-row': (text, attribute) => grid.row(text, undefined, times(attribute('number-rows-repeated'))),
    table(text, attribute) {
      sections.push({ title: attribute('name') ?? '', text });
      // The next table gets a grid of its own, so nothing of this one carries over.
      grid = new Grid();
    },
  };
}
