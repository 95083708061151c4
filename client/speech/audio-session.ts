/**
 * Tells iPhones and iPads what the page does with sound. Untold, they take it for a decoration, which the silent switch
 * mutes.
 */

/** During 'playback', the microphone hears nothing. */
type Use = 'playback' | 'play-and-record';

declare global {
  interface Navigator {
    /** Only Safari has it. */
    readonly audioSession?: { type: Use | 'auto' };
  }
}

const uses = new Set<{ type: Use }>();

/** Call this before the sound begins. Returns a function that ends the use, so that other apps get their sound back. */
export function beginAudioUse(type: Use): () => void {
  const use = { type };
  uses.add(use);
  tellSystem();
  return () => {
    uses.delete(use);
    tellSystem();
  };
}

function tellSystem() {
  const { audioSession } = navigator;
  if (!audioSession) return;
  const types = [...uses].map(({ type }) => type);
  audioSession.type = types.find((type) => type === 'play-and-record') ?? types[0] ?? 'auto';
}
