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
