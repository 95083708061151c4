import { pluginHost } from '../../platform/runtime.ts';

const EVENT = 'voice-energy';

/**
 * Tells plug-ins how loud the voice is, once a frame, so that a figure's mouth can move by it. The
 * returned function ends that, with the mouth closed.
 */
export function tellVoiceEnergy(source: AudioNode): () => void {
  const bus = pluginHost.current;
  if (!bus?.hasListeners?.(EVENT)) return () => {};
  const analyser = new AnalyserNode(source.context, { fftSize: 256 });
  source.connect(analyser);
  const loudness = new Uint8Array(analyser.frequencyBinCount);
  let frame = 0;
  const tell = () => {
    analyser.getByteFrequencyData(loudness);
    const sum = loudness.reduce((total, level) => total + level, 0);
    bus.emit?.(EVENT, sum / loudness.length / 128);
    frame = requestAnimationFrame(tell);
  };
  tell();
  return () => {
    cancelAnimationFrame(frame);
    bus.emit?.(EVENT, 0);
  };
}
