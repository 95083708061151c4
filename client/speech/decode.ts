/** Decodes a sound file of any format that the browser knows into a single channel. Empties `file`. */
export async function decodeMono(file: ArrayBuffer, sampleRate: number): Promise<Float32Array> {
  return mixDown(await decodeSound(file, sampleRate));
}

/** The same in two steps, for files that may be too long to mix. */
export const decodeSound = (file: ArrayBuffer, sampleRate: number): Promise<AudioBuffer> =>
  new OfflineAudioContext(1, 1, sampleRate).decodeAudioData(file);

export function mixDown(sound: AudioBuffer): Float32Array {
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
