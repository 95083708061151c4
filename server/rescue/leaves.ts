import type { SQLInputValue } from 'node:sqlite';
import type { Pages } from './pages.ts';

/** What the first byte of a page says, unless the page is free or continues a long row. */
const KIND = { innerIndex: 2, innerTable: 5, index: 10, leaf: 13 } as const;

/** The first page begins with the file's header. */
const FILE_HEADER = 100;

export type Row = [number: number, ...values: SQLInputValue[]];

export type Leaves = ReturnType<typeof findLeaves>;

/**
 * Finds the pages with rows by what they say themselves, since a single damaged byte in the schema, or in a page that
 * leads to others, can hide a whole table.
 */
export function findLeaves(pages: Pages) {
  const leaves = new Set<number>();
  /** The pages that lead to leaves, or to others of their kind. */
  const inner = new Map<number, number[]>();
  /** The pages of no known kind. Most continue a long row. */
  const rest = new Set<number>();
  const used = new Set<number>();
  const free = new Set<number>();
  for (let number = 1; number <= pages.count; number++) {
    const page = pages.read(number);
    const start = startOf(number);
    const kind = page[start];
    if (kind === KIND.leaf) leaves.add(number);
    else if (kind === KIND.innerTable) {
      inner.set(
        number,
        [start + 8, ...cellsOf(page, start, 12)].map((at) => page.readUInt32BE(at)),
      );
    } else if (number > 1 && kind !== KIND.index && kind !== KIND.innerIndex) {
      const listed = freePagesIn(page, pages.count);
      if (listed) for (const each of [number, ...listed]) free.add(each);
      else rest.add(number);
    }
  }
  // Free pages still have what they said before.
  for (const page of free) for (const kind of [leaves, inner, rest]) kind.delete(page);
  /** Reads a page on which a long row goes on. */
  function readMore(number: number): Buffer {
    if (!rest.has(number)) throw new RangeError('the row goes on in a page of another use');
    used.add(number);
    return pages.read(number);
  }
  const isTable = (page: number) => leaves.has(page) || inner.has(page);

  return {
    all: leaves as ReadonlySet<number>,
    /** The leaves of the table that begins with a page. */
    below(root: number): number[] {
      const found = new Set([root]);
      for (const page of found) for (const child of inner.get(page) ?? []) found.add(child);
      return [...found].filter((page) => leaves.has(page));
    },
    /** The rows of a leaf, null for each damaged one. */
    *rows(leaf: number): Generator<Row | null> {
      const page = pages.read(leaf);
      for (const at of cellsOf(page, startOf(leaf), 8)) yield readRow(pages, page, at, readMore);
    },
    /**
     * Whether no leaf is missing, to be asked when all rows have been read. A page of no use might have been one, unless
     * it is known with which pages all tables begin.
     */
    isWhole: (roots: readonly number[] | null) =>
      [...inner].every(([page, children]) => page === 1 || children.every(isTable)) &&
      (roots ? roots.every(isTable) : rest.size === used.size),
  };
}

/**
 * Whether the whole schema lies in the first page, as ours does. SQLite reads any schema when it opens a file, and one
 * that was made for it takes hours.
 */
export function hasShortSchema(pages: Pages): boolean {
  const page = pages.read(1);
  const isShort = (at: number) => reader(page, at).varint() <= pages.size;
  return pages.hasKnownSize && page[FILE_HEADER] === KIND.leaf && cellsOf(page, FILE_HEADER, 8).every(isShort);
}

const startOf = (page: number) => (page === 1 ? FILE_HEADER : 0);

/** The free pages that a page lists, as some free ones do; null for any other page. */
function freePagesIn(page: Buffer, count: number): number[] | null {
  const [next, length] = [page.readUInt32BE(0), page.readUInt32BE(4)];
  if (next > count || length > page.length / 4 - 2 || page.every((byte) => byte === 0)) return null;
  const listed = Array.from({ length }, (_, index) => page.readUInt32BE(8 + 4 * index));
  return listed.every((each) => each > 1 && each <= count) ? listed : null;
}

/** Where the entries of a page begin, which are listed behind its header. */
function cellsOf(page: Buffer, start: number, header: number): number[] {
  const list = start + header;
  const length = Math.min(page.readUInt16BE(start + 3), Math.floor((page.length - list) / 2));
  return Array.from({ length }, (_, index) => Math.min(page.readUInt16BE(list + 2 * index), page.length - 4));
}

type ReadMore = (page: number) => Buffer;

/** Reads one row; null when it is damaged. */
function readRow(pages: Pages, page: Buffer, at: number, readMore: ReadMore): Row | null {
  try {
    const head = reader(page, at);
    const [length, number] = [head.varint(), head.varint()];
    return [number, ...valuesOf(contentOf(pages, page.subarray(head.at()), length, readMore))];
  } catch (error) {
    // A damaged length leads out of the page.
    if (error instanceof RangeError) return null;
    throw error;
  }
}

/** The bytes of a row, of which a long one has only the beginning in its page. */
function contentOf({ size, count }: Pages, bytes: Buffer, length: number, readMore: ReadMore): Buffer {
  if (length > count * size) throw new RangeError('the row is longer than the file');
  const most = size - 35;
  const least = Math.floor(((size - 12) * 32) / 255) - 23;
  const fitting = least + ((length - least) % (size - 4));
  const here = length <= most ? length : fitting <= most ? fitting : least;
  const parts = [bytes.subarray(0, here)];
  let next = length > here ? bytes.readUInt32BE(here) : 0;
  for (let missing = length - here; missing > 0; missing -= size - 4) {
    const more = readMore(next);
    parts.push(more.subarray(4, 4 + missing));
    next = more.readUInt32BE(0);
  }
  if (next !== 0) throw new RangeError('the row has another length than its pages');
  return Buffer.concat(parts);
}

/** Takes a record apart: first come the types of all values, then the values. */
function valuesOf(record: Buffer): SQLInputValue[] {
  const head = reader(record, 0);
  const end = head.varint();
  const types: number[] = [];
  while (head.at() < end) types.push(head.varint());
  let at = end;
  const values = types.map((type) => {
    const start = at;
    at += type >= 12 ? Math.floor((type - 12) / 2) : [0, 1, 2, 3, 4, 6, 8, 8, 0, 0][type]!;
    if (type >= 12) return type % 2 ? record.toString('utf8', start, at) : record.subarray(start, at);
    if (type === 0) return null;
    if (type === 7) return record.readDoubleBE(start);
    if (type >= 8) return type - 8;
    return type === 6 ? record.readBigInt64BE(start) : record.readIntBE(start, at - start);
  });
  if (at !== record.length) throw new RangeError('the values have another length than their record');
  return values;
}

function reader(bytes: Buffer, start: number) {
  let at = start;
  return {
    at: () => at,
    /** The next number, seven bits a byte. None of ours needs all nine bytes. */
    varint(): number {
      let value = 0;
      for (let length = 1; length < 9; length++) {
        const byte = bytes.readUInt8(at++);
        value = value * 128 + (byte & 127);
        if (byte < 128) return value;
      }
      throw new RangeError('the number is too large');
    },
  };
}
