/** Notices that a sound can't be heard any more: browsers don't end it then, but let it go on later by itself. */

/** A busy computer, or wireless headphones, may take a moment to begin. */
const LONGEST_PAUSE_MS = 3000;
const LOOK_MS = 1000;

/**
 * Calls `onLost` when the output stands still or has lost its loudspeaker though the sound isn't paused. Returns a
 * function that ends this.
 */
export function watchSound(output: AudioContext, isPaused: () => boolean, onLost: () => void): () => void {
  const end = new AbortController();
  const { signal } = end;
  const lose = () => !isPaused() && !signal.aborted && onLost();
  // Phones tell of a call at once.
  output.onstatechange = () => output.state === 'interrupted' && lose();
  watchLoudspeakers(signal, lose);

  let [clock, position] = [Date.now(), output.currentTime];
  const timer = setInterval(() => {
    const moved = (output.currentTime - position) * 1000;
    // The clock alone goes on while the computer sleeps, too.
    if (Date.now() - clock - moved > LONGEST_PAUSE_MS) lose();
    if (moved > 0 || isPaused()) [clock, position] = [Date.now(), output.currentTime];
  }, LOOK_MS);
  signal.addEventListener('abort', () => clearInterval(timer));
  return () => end.abort();
}

/** Without any loudspeaker, browsers play on in silence; without the headphones, to everybody in the room. */
function watchLoudspeakers(signal: AbortSignal, onLost: () => void) {
  // Pages without HTTPS don't learn about devices.
  const { mediaDevices } = navigator;
  if (!mediaDevices) return;
  const count = async () =>
    (await mediaDevices.enumerateDevices().catch(() => [])).filter(({ kind }) => kind === 'audiooutput').length;
  let known = count();
  const compare = async () => {
    const before = known;
    known = count();
    if ((await known) < (await before)) onLost();
  };
  mediaDevices.addEventListener('devicechange', () => void compare(), { signal });
}
