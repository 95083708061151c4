import { closeSync, existsSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs';

/** The size of a page unless the file says otherwise. SQLite has made all of our files with it. */
const PAGE_SIZE = 4096;

/** The places of numbers in a database's first page. */
const HEADER = { pageSize: 16, userVersion: 60, applicationId: 68 } as const;

const LOG_HEADER = 32;
const FRAME_HEADER = 24;

export type Pages = ReturnType<typeof openPages>;

/**
 * The pages of a database, numbered from 1, together with those that only its `-wal` has. SQLite itself reads none of
 * them when the first one is damaged.
 */
export function openPages(file: string) {
  const descriptor = openSync(file, 'r');
  const first = Buffer.alloc(PAGE_SIZE);
  readSync(descriptor, first, 0, PAGE_SIZE, 0);
  const log = existsSync(`${file}-wal`) ? readFileSync(`${file}-wal`) : Buffer.alloc(0);
  const { places, size = pageSizeIn(first), count } = committedPages(log);

  return {
    size,
    /** Whether the file itself says that its pages are of this size. */
    hasKnownSize: first.readUInt16BE(HEADER.pageSize) === size,
    // Of a page that was cut off, the beginning counts.
    count: count ?? Math.ceil(fstatSync(descriptor).size / size),
    read(number: number): Buffer {
      const place = places.get(number);
      if (place !== undefined) return log.subarray(place, place + size);
      const page = Buffer.alloc(size);
      readSync(descriptor, page, 0, size, (number - 1) * size);
      return page;
    },
    /** A number in the first page, be it damaged or not. */
    header(name: 'userVersion' | 'applicationId'): number {
      return this.read(1).readInt32BE(HEADER[name]);
    },
    close: () => closeSync(descriptor),
  };
}

function pageSizeIn(first: Buffer): number {
  const size = first.readUInt16BE(HEADER.pageSize);
  return size >= 512 && (size & (size - 1)) === 0 ? size : PAGE_SIZE;
}

interface Committed {
  /** Where in the log each page's newest content lies. */
  places: ReadonlyMap<number, number>;
  size?: number;
  /** The number of pages that the database has. */
  count?: number;
}

/** The pages in a write-ahead log up to its last commit. What follows a wrong checksum was never written to its end. */
function committedPages(log: Buffer): Committed {
  const committed: Committed & { places: Map<number, number> } = { places: new Map() };
  if (log.length < LOG_HEADER) return committed;
  const size = log.readUInt32BE(8);
  const sum = checksum(log.readUInt32BE(0) % 2 === 1);
  if (size < 512 || !sum(log, 0, 24, 24)) return committed;
  let open: [page: number, place: number][] = [];
  for (let at = LOG_HEADER; at + FRAME_HEADER + size <= log.length; at += FRAME_HEADER + size) {
    const hasSalt = log.compare(log, 16, 24, at + 8, at + 16) === 0;
    const place = at + FRAME_HEADER;
    if (!hasSalt || !sum(log, at, at + 8) || !sum(log, place, place + size, at + 16)) break;
    open.push([log.readUInt32BE(at), place]);
    const count = log.readUInt32BE(at + 4);
    if (count === 0) continue;
    for (const [page, newest] of open) committed.places.set(page, newest);
    Object.assign(committed, { size, count });
    open = [];
  }
  return committed;
}

/** The log's running checksum. Each call adds bytes, and tells whether the sum is the one that is written at `expected`. */
function checksum(isBigEndian: boolean) {
  let [one, two] = [0, 0];
  return (log: Buffer, from: number, to: number, expected?: number): boolean => {
    const word = (at: number) => (isBigEndian ? log.readUInt32BE(at) : log.readUInt32LE(at));
    for (let at = from; at < to; at += 8) {
      one = (one + word(at) + two) >>> 0;
      two = (two + word(at + 4) + one) >>> 0;
    }
    return expected === undefined || (log.readUInt32BE(expected) === one && log.readUInt32BE(expected + 4) === two);
  };
}
