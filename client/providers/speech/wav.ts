/** Sound files: read in any format, written as WAV. */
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
