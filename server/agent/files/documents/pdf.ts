import { setImmediate } from 'node:timers/promises';
import { progress } from '../progress.ts';
import { damaged, locked } from './refusals.ts';
import { LONGEST_MS, type Section } from './section.ts';

/** The texts of a PDF's pages. `isCut` if there are more. */
export async function readPdf(bytes: Buffer, mostCharacters: number): Promise<{ sections: Section[]; isCut: boolean }> {
  const { PDFiumLibrary } = await import('@hyzyla/pdfium');
  const library = await PDFiumLibrary.init();
  const pdf = await library.loadDocument(bytes).catch((error: Error) => {
    throw /password|security/i.test(error.message) ? locked() : damaged();
  });
  const end = Date.now() + LONGEST_MS;
  const sections: Section[] = [];
  let length = 0;
  for (const page of pdf.pages()) {
    if (length > mostCharacters || Date.now() > end) return { sections, isCut: true };
    // It stands for a hyphen at a line's end.
    const text = page.getText().replaceAll(/\ufffe|\r/g, '');
    page.close();
    sections.push({ title: `第 ${sections.length + 1} 页`, text });
    length += text.length;
    progress.steps++;
    // Otherwise nobody would hear of the progress.
    await setImmediate();
  }
  return { sections, isCut: false };
}
