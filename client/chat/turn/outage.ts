/** Keeps the user's message while the page's server is out of reach. No model is to blame then, and none is given up. */
import { toClientApiError } from '../../base/errors/client-api-error.ts';
import { outageNotice } from '../../base/errors/presentation.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { hasServer } from '../../platform/edition.ts';
import { admission, admissionChanged, lookForServer, outageCount, whenReached } from '../../platform/server/contact.ts';
import type { Turn } from './turn.ts';

/** How requests fail whose answer was lost on its way. */
const LOSSES: readonly string[] = [
  'LOCAL_SERVER_UNREACHABLE',
  'NETWORK_ERROR',
  'REQUEST_TIMEOUT',
  'UPSTREAM_UNAVAILABLE',
];

/** How often a message is sent again: where the network comes and goes, each reply might be paid for and lost. */
const MOST_REPEATS = 3;

/** Asks a model once the server is within reach, and again after an outage that has cost the reply. */
export async function askWithinReach(turn: Turn, ask: () => Promise<string>): Promise<string> {
  // The phone app reaches the models without its server.
  if (!hasServer()) return ask();
  let told = '';
  const tell = () => {
    const text = admission() === 'unreachable' ? outageNotice() : '';
    if (text !== told) turn.emit({ type: 'notice', text });
    told = text;
  };
  for (let repeats = 0; ; repeats += 1) {
    tell();
    await unlessStopped(turn.signal, whenReached);
    tell();
    const outages = outageCount();
    // The reply may still come, so the words that the user is reading stay.
    const leave = admissionChanged.add(() => turn.isTyped || tell());
    try {
      return await ask();
    } catch (error) {
      const { code } = toClientApiError(error);
      if (turn.isStop(error) || !LOSSES.includes(code)) throw error;
      if (code === 'LOCAL_SERVER_UNREACHABLE') await unlessStopped(turn.signal, lookForServer);
      if (outageCount() === outages || repeats === MOST_REPEATS) throw error;
      // The words so far belong to the lost reply.
      if (turn.isTyped) turn.emit({ type: 'notice', text: '' });
    } finally {
      leave();
    }
  }
}
