import { crc32, deflateRawSync } from 'node:zlib';

/** A zip file that holds these files, each under its path. */
export function zip(
  files: Record<string, string | Uint8Array>,
  encodeName = (name: string): Uint8Array => Buffer.from(name),
): Uint8Array<ArrayBuffer> {
  const local: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const [path, content] of Object.entries(files)) {
    const name = encodeName(path);
    const data = Buffer.from(content);
    const packed = deflateRawSync(data);
    // The fields that both headers have, from the version that is needed to the length of the extra field.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    common.writeUInt16LE(8, 4);
    common.writeUInt32LE(crc32(data), 10);
    common.writeUInt32LE(packed.length, 14);
    common.writeUInt32LE(data.length, 18);
    common.writeUInt16LE(name.length, 22);
    const rest = Buffer.alloc(14);
    rest.writeUInt32LE(offset, 10);
    const entry = [Buffer.from('PK\x03\x04'), common, name, packed];
    local.push(...entry);
    directory.push(Buffer.from('PK\x01\x02\x14\x00'), common, rest, name);
    offset += lengthOf(entry);
  }
  const end = Buffer.alloc(18);
  const count = Object.keys(files).length;
  end.writeUInt16LE(count, 4);
  end.writeUInt16LE(count, 6);
  end.writeUInt32LE(lengthOf(directory), 8);
  end.writeUInt32LE(offset, 12);
  return new Uint8Array(Buffer.concat([...local, ...directory, Buffer.from('PK\x05\x06'), end]));
}

const lengthOf = (parts: Uint8Array[]) => parts.reduce((sum, { length }) => sum + length, 0);
