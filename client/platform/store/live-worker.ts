/** The SharedWorker of all tabs: holds their live stream and forwards its events. */
import { generateId } from '../../base/ids.ts';
import { openEventStream, type LiveEvent } from './event-stream.ts';

/** Tabs that hear nothing for longer open a new worker. */
const HEARTBEAT_MS = 10_000;

/** A port has no event for a closed tab; it only stops answering heartbeats. */
const UNANSWERED_LIMIT = 3;

const unanswered = new Map<MessagePort, number>();
let state: LiveEvent | undefined;

// Not under a tab's client id: the other tabs must hear what one of them writes.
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
}, HEARTBEAT_MS);

/** A tab has connected or answered. One that had been given up may have missed events, so it is told the state again. */
function meet(tab: MessagePort) {
  if (!unanswered.has(tab)) tab.postMessage(state);
  unanswered.set(tab, 0);
}

addEventListener('connect', (event) => {
  const tab = (event as MessageEvent).ports[0] as MessagePort;
  tab.onmessage = () => meet(tab);
  meet(tab);
});
