/** The live stream of what other pages write, and the SharedWorker that holds it for all tabs of a browser. */
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { ServerAlive, StoreMessage } from '../../../common/protocol/store.ts';
import { generateId } from '../../base/ids.ts';
import { parseJson } from '../../base/json.ts';
import type { LiveEvent } from './backend.ts';

/**
 * The pause before a stream is opened again. The browser gives up one that was refused, but a server that is being
 * updated comes back.
 */
const REOPEN_MS = 10_000;

/**
 * The silence after which a stream counts as lost. The server sends a sign of life every three seconds, but to a computer
 * that sleeps, or to a device that has left the network, packets vanish without an error.
 */
const SILENCE_MS = 7000;

/** The silence after which the stream is opened anew at once when a page is shown: the device may have slept. */
const LATE_MS = 4000;

/**
 * Keeps a stream open and passes its events on. The server leaves out what the client named `listener` has written
 * itself.
 */
export class LiveStream {
  readonly #address: string;
  readonly #tell: (event: LiveEvent | ServerAlive) => void;
  #stream: EventSource | undefined;
  /** Opens the stream again, after a silence or a pause. */
  #next: ReturnType<typeof setTimeout> | undefined;
  /** When the server has last given a sign of life. An older one gives none. */
  #heardAt = Infinity;

  constructor(listener: string, tell: (event: LiveEvent | ServerAlive) => void) {
    this.#address = `${ROUTES.storeStream}?parts=1&alive=1&client=${encodeURIComponent(listener)}`;
    this.#tell = tell;
  }

  get isKept(): boolean {
    return this.#stream !== undefined;
  }

  open(isReopened = false) {
    const stream = new EventSource(this.#address);
    this.#stream = stream;
    if (isReopened) this.#expectLife();

    stream.onopen = () => {
      // An older server gives no signs of life.
      clearTimeout(this.#next);
      this.#tell('connected');
    };
    stream.onmessage = ({ data }) => {
      const message = parseJson(data);
      if (message?.type === 'alive') {
        this.#heardAt = Date.now();
        this.#expectLife();
      }
      if (typeof message?.type === 'string') this.#tell(message as StoreMessage | ServerAlive);
    };
    stream.onerror = () => {
      this.#expectLife();
      // The browser connects again by itself, except after a refusal.
      if (stream.readyState === EventSource.CLOSED) {
        clearTimeout(this.#next);
        this.#next = setTimeout(() => this.open(true), REOPEN_MS);
      }
      // Whoever hears it may close the stream.
      this.#tell('disconnected');
    };
  }

  close() {
    clearTimeout(this.#next);
    this.#stream?.close();
    this.#stream = undefined;
    this.#heardAt = Infinity;
  }

  /** To be called when a page is shown: the stream may have died in the device's sleep, without an event. */
  check() {
    if (Date.now() - this.#heardAt > LATE_MS) this.#renew();
  }

  #expectLife() {
    clearTimeout(this.#next);
    this.#next = setTimeout(() => this.#renew(), SILENCE_MS);
  }

  #renew() {
    this.close();
    this.open(true);
    this.#tell('disconnected');
  }
}

/** What a tab tells the worker when the user comes back to it. */
export const SHOWN = 'shown';

/** The time between heartbeats. Tabs that hear none for longer open a new worker. */
const HEARTBEAT_MS = 10_000;

/** The number of unanswered heartbeats after which a tab counts as closed: a port has no event for that. */
const UNANSWERED_LIMIT = 3;

/** Forwards the events of one stream to all tabs. */
function serveTabs() {
  const unanswered = new Map<MessagePort, number>();
  let state: LiveEvent | undefined;

  // The worker has an id of its own, not a tab's: the other tabs must hear what that tab writes.
  const stream = new LiveStream(generateId(), (event) => {
    if (typeof event === 'string') state = event;
    for (const tab of unanswered.keys()) tab.postMessage(event);
  });
  stream.open();

  setInterval(() => {
    for (const [tab, count] of unanswered) {
      if (count === UNANSWERED_LIMIT) unanswered.delete(tab);
      else unanswered.set(tab, count + 1);
      tab.postMessage(undefined);
    }
  }, HEARTBEAT_MS);

  /**
   * Notes that a tab has connected or answered. A tab that had been given up may have missed events, so it is told the
   * state again.
   */
  function meet(tab: MessagePort) {
    if (!unanswered.has(tab)) tab.postMessage(state);
    unanswered.set(tab, 0);
  }

  addEventListener('connect', (event) => {
    const tab = (event as MessageEvent).ports[0] as MessagePort;
    tab.onmessage = ({ data }) => {
      meet(tab);
      if (data === SHOWN) stream.check();
    };
    meet(tab);
  });
}

// A page without SharedWorkers imports this file for a stream of its own.
if ('SharedWorkerGlobalScope' in globalThis) serveTabs();
