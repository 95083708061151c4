/** Runs beside the tabs of one browser: holds their common stream and passes on what it tells. */
import { generateId } from '../../base/ids.ts';
import { openEventStream, type LiveEvent } from './event-stream.ts';

/** The tabs take a longer silence for the end of this worker. */
const SIGN_OF_LIFE_MS = 10_000;

/** Closed tabs leave without a word, so they are known by the signs of life that they don't answer. */
const UNANSWERED_LIMIT = 3;

const unanswered = new Map<MessagePort, number>();
let state: LiveEvent | undefined;

// Under no tab's name: what one of them changes, the others must hear.
openEventStream(generateId(), (event) => {
  if (typeof event === 'string') state = event;
  for (const tab of unanswered.keys()) tab.postMessage(event);
});

setInterval(() => {
  for (const [tab, count] of unanswered) {
    if (count === UNANSWERED_LIMIT) unanswered.delete(tab);
    else unanswered.set(tab, count + 1);
    tab.postMessage(undefined);
  }
}, SIGN_OF_LIFE_MS);

/** A tab is there, for the first time or still. After a long sleep it may have missed something, as a new one may. */
function meet(tab: MessagePort) {
  if (!unanswered.has(tab)) tab.postMessage(state);
  unanswered.set(tab, 0);
}

addEventListener('connect', (event) => {
  const tab = (event as MessageEvent).ports[0] as MessagePort;
  tab.onmessage = () => meet(tab);
  meet(tab);
});
