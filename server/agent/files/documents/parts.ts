import type { FileHandle } from 'node:fs/promises';
import { posix } from 'node:path';
import { type Entry, fromRandomAccessReaderPromise, type ZipFile } from 'yauzl';
import { ZipReader } from '../../../zip-reader.ts';
import { progress } from '../progress.ts';
import { LONGEST_MS, MOST_BYTES, MOST_CHARACTERS } from './limits.ts';
import { type Rules, xmlToText } from './xml.ts';

/** Documents have a file for each sheet, slide and picture. */
const MOST_PARTS = 50_000;

/** How one part of a document of Microsoft's names another. */
export interface Relation {
  id: string;
  /** Such as `worksheet`. */
  type: string;
  path: string;
  /** The same as it is written: an address, if it leads elsewhere. */
  target: string;
}

/** The files in an office document, which is a zip archive. */
export class Parts {
  readonly #zip: ZipFile;
  /** By their names, in which case doesn't count. */
  readonly #entries = new Map<string, Entry>();
  readonly #end = Date.now() + LONGEST_MS;
  #bytesLeft = MOST_BYTES;
  #charactersLeft = MOST_CHARACTERS;
  /** Whether the document has more than could be read. */
  isCut = false;

  private constructor(zip: ZipFile) {
    this.#zip = zip;
  }

  static async open(file: FileHandle): Promise<Parts | null> {
    const { size } = await file.stat();
    const zip = await fromRandomAccessReaderPromise(new ZipReader(file), size, { autoClose: false });
    if (zip.entryCount > MOST_PARTS) return null;
    const parts = new Parts(zip);
    for await (const entry of zip.eachEntry()) parts.#entries.set(entry.fileName.toLowerCase(), entry);
    return parts;
  }

  /** The text of a part; see `xmlToText`. One that isn't there has none. */
  async text(path: string, rules: Rules, lettered: RegExp): Promise<string> {
    const text = await xmlToText(this.#read(path), rules, lettered, this.#charactersLeft);
    this.#charactersLeft -= text.length;
    this.isCut ||= this.#charactersLeft < 0 || Date.now() > this.#end;
    return text;
  }

  /** The text of all parts that are related as `type`. */
  async textOf(relations: readonly Relation[], type: string, rules: Rules, lettered: RegExp): Promise<string> {
    let text = '';
    for (const relation of relations)
      if (relation.type === type) text += await this.text(relation.path, rules, lettered);
    return text;
  }

  /** The other parts that one needs. An empty path stands for the document itself. */
  async relations(path: string): Promise<Relation[]> {
    const { dir, base } = posix.parse(path);
    const found: Relation[] = [];
    const rules: Rules = {
      Relationship(_, attribute) {
        const type = posix.basename(attribute('Type') ?? '');
        const target = attribute('Target') ?? '';
        found.push({ id: attribute('Id') ?? '', type, path: posix.resolve('/', dir, target).slice(1), target });
      },
    };
    await this.text(posix.join(dir, `_rels/${base}.rels`), rules, /^$/);
    return found;
  }

  async *#read(path: string): AsyncGenerator<string> {
    const entry = this.#entries.get(path.toLowerCase());
    if (!entry) return;
    for await (const piece of (await this.#zip.openReadStreamPromise(entry)).setEncoding('utf8')) {
      progress.steps++;
      this.#bytesLeft -= piece.length;
      if (this.#bytesLeft < 0 || Date.now() > this.#end) {
        this.isCut = true;
        return;
      }
      yield piece;
    }
  }
}
