/** Reads documents: PDF files, and those of Office programs. */
import type { FileHandle } from 'node:fs/promises';
import { Refused } from '../../../http.ts';
import { progress } from '../progress.ts';
import { MOST_BYTES, MOST_CHARACTERS } from './limits.ts';
import { readMicrosoft } from './microsoft.ts';
import { readOpenDocument } from './open-document.ts';
import { Parts } from './parts.ts';
import { readPdf } from './pdf.ts';
import { damaged, locked, tooLarge, withoutText } from './refusals.ts';
import type { Section } from './section.ts';

const ZIP = 'PK\x03\x04';
/** The archive in which Microsoft's programs put a document that they lock, and all of their old ones. */
const COMPOUND = '\xd0\xcf\x11\xe0';
const LOCKED = Buffer.from('EncryptedPackage', 'utf16le');

/** The text of a document, whatever its name is; null if the file is none. */
export async function readDocument(file: FileHandle): Promise<string | null> {
  const { buffer } = await file.read(Buffer.alloc(1024), 0, 1024, 0);
  const start = buffer.toString('latin1');
  const isPdf = start.includes('%PDF-');
  if (!isPdf && !start.startsWith(ZIP) && !start.startsWith(COMPOUND)) return null;

  // A hostile document may leave 2 GB behind, and another process takes less time than a letter of her next reply.
  progress.isSpent = true;
  try {
    if (start.startsWith(ZIP)) return await readOffice(file);
    const bytes = await readWhole(file);
    if (isPdf) return textOf(await readPdf(bytes));
    if (bytes.includes(LOCKED)) throw locked();
    return null;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // Zlib's codes are about the content, all others about the disk or ourselves.
    if (error instanceof Refused || (code && !code.startsWith('Z_'))) throw error;
    throw damaged();
  }
}

async function readOffice(file: FileHandle): Promise<string | null> {
  const parts = await Parts.open(file);
  const sections = parts && ((await readOpenDocument(parts)) ?? (await readMicrosoft(parts)));
  return sections && textOf({ sections, isCut: parts.isCut });
}

async function readWhole(file: FileHandle): Promise<Buffer> {
  if ((await file.stat()).size > MOST_BYTES) throw tooLarge();
  const pieces: Buffer[] = [];
  for await (const piece of file.createReadStream({ start: 0, end: MOST_BYTES, autoClose: false })) {
    pieces.push(piece as Buffer);
    progress.steps++;
  }
  return Buffer.concat(pieces);
}

function textOf({ sections, isCut }: { sections: Section[]; isCut: boolean }): string {
  if (sections.every(({ text }) => !text.trim())) throw withoutText();
  const texts = sections.map(({ title, text }) => (title ? `【${title}】\n` : '') + (text.trimEnd() || '（没有文字）'));
  const text = texts.join('\n\n');
  if (!isCut && text.length <= MOST_CHARACTERS) return text;
  return `${text.slice(0, MOST_CHARACTERS)}\n\n（太长，后面的没有读。）`;
}
