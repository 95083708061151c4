/** Reads zip files, on the server as in a page. */

interface ZipEntry {
  /** The path as it is stored. That of a folder ends with a slash. */
  name: string;
  /** The size in bytes, once unpacked. */
  size: number;
  /** Unpacks the file. Rejects with a `PackageError` unless exactly what the archive promises comes out. */
  unpack(): Promise<Uint8Array<ArrayBuffer>>;
}

/** Why a package can't be installed, in words for the user. */
export class PackageError extends Error {}

const ENTRY = 0x04034b50;
const DIRECTORY_ENTRY = 0x02014b50;
const END = 0x06054b50;

const ENTRY_LENGTH = 30;
const DIRECTORY_ENTRY_LENGTH = 46;
export const END_LENGTH = 22;

/** The entries of the archive's directory, none when it isn't a zip file or has lost a part. */
export function readZip(zip: Uint8Array<ArrayBuffer>): ZipEntry[] {
  const view = new DataView(zip.buffer, zip.byteOffset, zip.byteLength);
  const end = findEnd(view);
  if (end === null) return [];
  const entries: ZipEntry[] = [];
  let at = view.getUint32(end + 16, true);
  for (let left = view.getUint16(end + 10, true); left > 0; left -= 1) {
    if (at + DIRECTORY_ENTRY_LENGTH > end || view.getUint32(at, true) !== DIRECTORY_ENTRY) return [];
    const start = at;
    const nameStart = at + DIRECTORY_ENTRY_LENGTH;
    const nameEnd = nameStart + view.getUint16(at + 28, true);
    const name = decodeName(zip.subarray(nameStart, nameEnd));
    entries.push({ name, size: view.getUint32(at + 24, true), unpack: () => unpack(view, start, name) });
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return entries;
}

/** Finds the archive's last record. Only a comment of up to 64 KB may follow it. */
function findEnd(view: DataView): number | null {
  const last = view.byteLength - END_LENGTH;
  for (let at = last; at >= Math.max(0, last - 0xffff); at -= 1) {
    if (view.getUint32(at, true) === END) return at;
  }
  return null;
}

/**
 * Decodes a file's name. Windows writes Chinese ones in GBK, and few programs set the mark that tells UTF-8 from it.
 */
function decodeName(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gbk').decode(bytes);
  }
}

/**
 * Unpacks a file. `at` is the place of its entry in the directory: the head before the data itself may lack the sizes.
 */
async function unpack(view: DataView<ArrayBuffer>, at: number, name: string) {
  const method = view.getUint16(at + 10, true);
  const isEncrypted = (view.getUint16(at + 8, true) & 1) === 1;
  if (isEncrypted) throw new PackageError(`安装包加了密码，解不开：${name}`);
  if (method !== 0 && method !== 8) throw new PackageError(`安装包用了不支持的压缩方式：${name}`);
  const damaged = () => new PackageError(`安装包已损坏：${name}`);
  const entry = view.getUint32(at + 42, true);
  if (entry + ENTRY_LENGTH > view.byteLength || view.getUint32(entry, true) !== ENTRY) throw damaged();
  const start = entry + ENTRY_LENGTH + view.getUint16(entry + 26, true) + view.getUint16(entry + 28, true);
  const packedSize = view.getUint32(at + 20, true);
  if (start + packedSize > view.byteLength) throw damaged();
  const packed = new Uint8Array(view.buffer, view.byteOffset + start, packedSize);
  const size = view.getUint32(at + 24, true);
  const data = method === 0 ? packed : await inflate(packed, size).catch(() => null);
  if (data?.length !== size || crc32(data) !== view.getUint32(at + 16, true)) throw damaged();
  return data;
}

/**
 * Decompresses data. Null when more than `size` comes out. It stops there, since a small archive can unpack to any
 * size.
 */
async function inflate(packed: Uint8Array<ArrayBuffer>, size: number) {
  const data = new Uint8Array(size);
  const reader = new Blob([packed]).stream().pipeThrough(new DecompressionStream('deflate-raw')).getReader();
  let filled = 0;
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return data.subarray(0, filled);
    if (filled + value.length > size) {
      await reader.cancel();
      return null;
    }
    data.set(value, filled);
    filled += value.length;
  }
}

const CRC_TABLE = Int32Array.from({ length: 256 }, (_, byte) => {
  let rest = byte;
  for (let bit = 0; bit < 8; bit += 1) rest = rest & 1 ? (rest >>> 1) ^ 0xedb88320 : rest >>> 1;
  return rest;
});

function crc32(data: Uint8Array): number {
  let crc = -1;
  // This loop is four times as fast as `for … of`.
  for (let at = 0; at < data.length; at += 1) crc = CRC_TABLE[(crc ^ data[at]!) & 0xff]! ^ (crc >>> 8);
  return ~crc >>> 0;
}
