import { setImmediate } from 'node:timers/promises';
import type { PDFiumDocument, PDFiumPage } from '@hyzyla/pdfium';
import { progress } from '../progress.ts';
import { LAST_RESORT } from './font.ts';
import { LONGEST_MS, MOST_CHARACTERS } from './limits.ts';
import { damaged, locked } from './refusals.ts';
import type { Section } from './section.ts';

const FONTS = '/usr/share/fonts';

interface FileSystem {
  mkdirTree(path: string): void;
  writeFile(path: string, bytes: Uint8Array): void;
}

/** The texts of a PDF's pages. `isCut` if there are more. */
export async function readPdf(bytes: Buffer): Promise<{ sections: Section[]; isCut: boolean }> {
  const { PDFiumLibrary } = await import('@hyzyla/pdfium');
  const library = await PDFiumLibrary.init();
  // The library has a file system of its own.
  const { FS } = library['module'] as unknown as { FS: FileSystem };
  FS.mkdirTree(FONTS);
  FS.writeFile(`${FONTS}/last-resort.ttf`, LAST_RESORT);
  const pdf = await library.loadDocument(bytes).catch((error: Error) => {
    throw /password|security/i.test(error.message) ? locked() : damaged();
  });
  const end = Date.now() + LONGEST_MS;
  const sections: Section[] = [];
  let length = 0;
  for (let at = 0; at < pdf.getPageCount(); at++) {
    if (length > MOST_CHARACTERS || Date.now() > end) return { sections, isCut: true };
    // So the library marks a hyphen at a line's end. It may belong to an address.
    const text = textOf(pdf, at).replaceAll('\ufffe', '-').replaceAll('\r', '');
    sections.push({ title: `第 ${sections.length + 1} 页`, text });
    length += text.length;
    progress.steps++;
    // Otherwise nobody would hear of the progress.
    await setImmediate();
  }
  return { sections, isCut: false };
}

function textOf(pdf: PDFiumDocument, at: number): string {
  try {
    fillIn(pdf.getPage(at));
    const page = pdf.getPage(at);
    const text = page.getText();
    page.close();
    return text;
  } catch {
    return '（这一页打不开）';
  }
}

/** Makes what is filled into a form a part of its page, and so of its text. The library has no function of its own for it. */
function fillIn(page: PDFiumPage) {
  page['module']._FPDFPage_Flatten?.(page['pageIdx'], 0);
  page.close();
}
