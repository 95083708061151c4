/** Sound files: read in any format, joined, written as WAV. */
import { toBase64 } from '../../base/base64.ts';

/** The beginning of a data URL, before the base64 of a WAV file. */
export const WAV_URL_PREFIX = 'data:audio/wav;base64,';

const HEADER_BYTES = 44;

/** Converts samples between -1 and 1 into a WAV file with one channel of 16 bits, in base64. */
export function float32ToWavBase64(samples: Float32Array, sampleRate: number): string {
  const file = new DataView(new ArrayBuffer(HEADER_BYTES + 2 * samples.length));
  writeHeader(file, sampleRate);
  // `forEach` would take twice as long.
  for (let at = 0; at < samples.length; at += 1) {
    const level = Math.max(-1, Math.min(1, samples[at]!));
    file.setInt16(HEADER_BYTES + 2 * at, level * (level < 0 ? 0x8000 : 0x7fff), true);
  }
  return toBase64(new Uint8Array(file.buffer));
}

function writeHeader(file: DataView, sampleRate: number) {
  const mark = (at: number, name: string) =>
    [...name].forEach((letter, index) => file.setUint8(at + index, letter.charCodeAt(0)));
  mark(0, 'RIFF');
  file.setUint32(4, file.byteLength - 8, true);
  mark(8, 'WAVEfmt ');
  file.setUint32(16, 16, true); // Bytes of the description that follows.
  file.setUint16(20, 1, true); // Uncompressed.
  file.setUint16(22, 1, true); // Channels.
  file.setUint32(24, sampleRate, true);
  file.setUint32(28, 2 * sampleRate, true); // Bytes a second.
  file.setUint16(32, 2, true); // Bytes a sample.
  file.setUint16(34, 16, true); // Bits a sample.
  mark(36, 'data');
  file.setUint32(40, file.byteLength - HEADER_BYTES, true);
}

/** Joins sound files of the same kind. MP3 files may simply follow each other; WAV files need a common header. */
export function joinSounds(files: readonly ArrayBuffer[]): ArrayBuffer {
  const parts = files.map(splitWav);
  const header = parts[0]!.header;
  const length = parts.reduce((sum, { samples }) => sum + samples.length, header.length);
  const joined = new Uint8Array(length);
  joined.set(header);
  let at = header.length;
  for (const { samples } of parts) {
    joined.set(samples, at);
    at += samples.length;
  }
  if (header.length > 0) {
    const sizes = new DataView(joined.buffer);
    sizes.setUint32(4, length - 8, true);
    sizes.setUint32(header.length - 4, length - header.length, true);
  }
  return joined.buffer;
}

/** The parts of a WAV file. In any other file, everything counts as samples. */
function splitWav(file: ArrayBuffer): { header: Uint8Array; samples: Uint8Array } {
  const bytes = new Uint8Array(file);
  const view = new DataView(file);
  const mark = (at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));
  const isWav = mark(0) === 'RIFF' && mark(8) === 'WAVE';
  for (let at = 12; isWav && at + 8 <= bytes.length;) {
    const size = view.getUint32(at + 4, true);
    const start = at + 8;
    if (mark(at) === 'data') {
      // A service that sends while it speaks doesn't know the size yet. It writes 0, or more than ever comes.
      return { header: bytes.subarray(0, start), samples: bytes.subarray(start, size ? start + size : undefined) };
    }
    at = start + size + (size % 2);
  }
  return { header: bytes.subarray(0, 0), samples: bytes };
}

/** Decodes a sound file of any format that the browser knows into a single channel. Empties `file`. */
export async function decodeMono(file: ArrayBuffer, sampleRate: number): Promise<Float32Array> {
  const sound = await new OfflineAudioContext(1, 1, sampleRate).decodeAudioData(file);
  const mixed = sound.getChannelData(0);
  const channels = sound.numberOfChannels;
  if (channels === 1) return mixed;
  for (let channel = 1; channel < channels; channel += 1) {
    const added = sound.getChannelData(channel);
    for (let at = 0; at < mixed.length; at += 1) mixed[at]! += added[at]!;
  }
  for (let at = 0; at < mixed.length; at += 1) mixed[at]! /= channels;
  return mixed;
}
