export interface ZippedFile {
  /** Its path in the zip file, with slashes. */
  path: string;
  /** The compressed content. */
  packed: Iterable<Buffer> | AsyncIterable<Buffer>;
  /** The size and the checksum of the content, asked for once `packed` has been read. */
  sums(): { size: number; crc: number };
}

/** A 32-bit or 16-bit field with all bits set refers to a longer one elsewhere. */
const LONG = 0xffff_ffff;
const MANY = 0xffff;

const DEFLATED = 8;
/** The sizes stand behind the content, and names are UTF-8. */
const FLAGS = 0x0808;
/** Version 4.5 reads 64-bit fields. */
const versionFor = (isLong: boolean) => (isLong ? 45 : 20);
/** Unix, whose programs would unpack the files without permissions if none were given. */
const MADE_BY = (3 << 8) | 63;
const PERMISSIONS = 0o100664 * 2 ** 16;

/** Writes a zip file of any size and with any number of files, while they are read. */
export async function* zipOf(files: AsyncIterable<ZippedFile>): AsyncGenerator<Buffer> {
  const time = dosTime(new Date());
  const written: Entry[] = [];
  let at = 0;
  for await (const { path, packed, sums } of files) {
    const name = Buffer.from(path);
    const start = at;
    const head = fields('PK\x03\x04', [2, 20, FLAGS, DEFLATED], [4, time, 0, 0, 0], [2, name.length, 0]);
    yield Buffer.concat([head, name]);
    let packedSize = 0;
    for await (const piece of packed) {
      packedSize += piece.length;
      yield piece;
    }
    const { size, crc } = sums();
    const isLong = Math.max(size, packedSize) >= LONG;
    const sizes = fields('PK\x07\x08', [4, crc], [isLong ? 8 : 4, packedSize, size]);
    yield sizes;
    at += head.length + name.length + packedSize + sizes.length;
    written.push({ path, size, packedSize, crc, start });
  }
  const directory = Buffer.concat(written.map((entry) => entryOf(entry, time)));
  yield directory;
  yield endOf(written.length, directory.length, at);
}

/** What the directory at the end says of a file. */
interface Entry {
  path: string;
  size: number;
  packedSize: number;
  crc: number;
  start: number;
}

function entryOf({ path, size, packedSize, crc, start }: Entry, time: number): Buffer {
  const name = Buffer.from(path);
  const isLong = Math.max(size, packedSize, start) >= LONG;
  const more = isLong ? fields('', [2, 1, 24], [8, size, packedSize, start]) : Buffer.alloc(0);
  const head = fields(
    'PK\x01\x02',
    [2, MADE_BY, versionFor(isLong), FLAGS, DEFLATED],
    [4, time, crc, ...(isLong ? [LONG, LONG] : [packedSize, size])],
    [2, name.length, more.length, 0, 0, 0],
    [4, PERMISSIONS, isLong ? LONG : start],
  );
  return Buffer.concat([head, name, more]);
}

function endOf(count: number, size: number, start: number): Buffer {
  const isLong = count >= MANY || Math.max(size, start) >= LONG;
  const short = fields(
    'PK\x05\x06',
    [2, 0, 0, ...(isLong ? [MANY, MANY] : [count, count])],
    [4, ...(isLong ? [LONG, LONG] : [size, start])],
    [2, 0],
  );
  if (!isLong) return short;
  return Buffer.concat([
    fields('PK\x06\x06', [8, 44], [2, MADE_BY, versionFor(true)], [4, 0, 0], [8, count, count, size, start]),
    fields('PK\x06\x07', [4, 0], [8, start + size], [4, 1]),
    short,
  ]);
}

/** Lays out fields behind a signature, each group with its number of bytes first. */
function fields(signature: string, ...groups: [bytes: 2 | 4 | 8, ...values: number[]][]): Buffer {
  const length = groups.reduce((sum, [bytes, ...values]) => sum + bytes * values.length, signature.length);
  const buffer = Buffer.allocUnsafe(length);
  let at = buffer.write(signature, 'latin1');
  for (const [bytes, ...values] of groups)
    for (const value of values)
      at = bytes === 8 ? buffer.writeBigUInt64LE(BigInt(value), at) : buffer.writeUIntLE(value, at, bytes);
  return buffer;
}

/** The date and the time of day, in steps of two seconds. */
function dosTime(now: Date): number {
  const date = ((now.getFullYear() - 1980) << 9) | ((now.getMonth() + 1) << 5) | now.getDate();
  const time = (now.getHours() << 11) | (now.getMinutes() << 5) | (now.getSeconds() >> 1);
  return date * 2 ** 16 + time;
}
