import type { StorePatch } from '../../../common/protocol.ts';
import type { Save, SaveOutcome, StoreBackend } from './backend.ts';
import type { Staging } from './staging.ts';

/** Owners write whole records often; only the last value of each window travels. */
const WINDOW_MS = 800;

export type Accepted = Extract<SaveOutcome, { kind: 'accepted' }>;

interface OutboxEvents {
  accepted(patch: StorePatch, outcome: Accepted): void;
  refused(outcome: Extract<SaveOutcome, { kind: 'refused' }>): void;
  /** Something waits, but others may have written unheard while the page was cut off. */
  loadFirst(): void;
  /** Fingerprints of what a text that is kept back may replace. */
  basesOf(part: string, text: string | null): string[];
}

/**
 * What this page has written and the server hasn't confirmed.
 *
 * One delivery is under way at a time, so an older text can't arrive after a newer one;
 * what is written meanwhile leaves together in the next. Nothing leaves before `open`.
 */
export function createOutbox(backend: StoreBackend, staging: Staging, clientId: string, events: OutboxEvents) {
  const pending = new Map<string, string | null>();
  let underWay: { save: Save; staged: boolean } | null = null;
  /** Our parts whose delivery failed; they wait in the staging. */
  const stranded = new Set<string>();

  let count = 0;
  let opened = false;
  /** Until the next load this page may not know what others have written. */
  let isCutOff = false;
  let working = false;
  let flushDue = false;
  let replayDue = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** The number lets the server keep the deliveries of one page in order. */
  const newId = () => `${clientId}-${++count}`;

  function takePending(): StorePatch | null {
    if (pending.size === 0) return null;
    const patch = Object.fromEntries(pending);
    pending.clear();
    return patch;
  }

  function flush() {
    clearTimeout(timer);
    timer = undefined;
    if (opened && isCutOff) {
      strand(takePending());
      return events.loadFirst();
    }
    flushDue = replayDue = true;
    void work();
  }

  function replay() {
    isCutOff = false;
    replayDue = true;
    void work();
  }

  /** The staged are older, so they go first: a text can never arrive after its successor. */
  async function work() {
    if (working || !opened) return;
    working = true;
    while (flushDue || replayDue) {
      const staged = replayDue ? staging.take() : null;
      replayDue = false;
      if (staged) {
        await deliver({ id: newId(), ...staged }, true);
      } else if (flushDue) {
        flushDue = false;
        const patch = takePending();
        if (patch) await deliver({ id: newId(), patch }, false);
      }
    }
    working = false;
  }

  async function deliver(save: Save, staged: boolean) {
    underWay = { save, staged };
    const outcome = await backend.save(save);
    underWay = null;
    if (outcome.kind === 'unreachable') {
      if (!staged) strand(save.patch);
      strand(takePending());
      flushDue = replayDue = false;
      isCutOff = true;
      return;
    }
    // A server in trouble, or one that wants to see a login first, may take later what it doesn't take now.
    if (outcome.kind === 'refused' && (outcome.status >= 500 || outcome.status === 401)) {
      if (staged) return;
      strand(save.patch);
      return events.refused(outcome);
    }
    for (const part of Object.keys(save.patch)) stranded.delete(part);
    staging.forget(save.patch);
    if (outcome.kind === 'accepted') {
      events.accepted(save.patch, outcome);
    } else {
      events.refused(outcome);
      keepTheRest(save, outcome.key);
    }
  }

  function strand(patch: StorePatch | null) {
    if (!patch) return;
    staging.stage(patch, events.basesOf);
    for (const part of Object.keys(patch)) stranded.add(part);
  }

  /** One value that is too large must not take the others of its window with it. */
  function keepTheRest({ patch }: Save, refusedKey: string | undefined) {
    if (refusedKey === undefined || !Object.hasOwn(patch, refusedKey)) return;
    for (const [part, text] of Object.entries(patch)) {
      if (part !== refusedKey && !pending.has(part)) pending.set(part, text);
    }
    flushDue = pending.size > 0;
  }

  return {
    write(part: string, text: string | null) {
      pending.set(part, text);
      timer ??= setTimeout(flush, WINDOW_MS);
    },

    /** Sends at once what is waiting. */
    flush,

    /** Sends what is staged, by this page and by others of this browser. */
    replay,

    /** Tells of parts whether this page's text is still unconfirmed. */
    held(): (part: string) => boolean {
      const staged = stranded.size > 0 ? staging.patch() : {};
      const sent = underWay?.save.patch ?? {};
      return (part) =>
        pending.has(part) || Object.hasOwn(sent, part) || (stranded.has(part) && Object.hasOwn(staged, part));
    },

    /** Takes back everything that is waiting. */
    withdraw: (): StorePatch => takePending() ?? {},

    isOpen: () => opened,

    /** The page no longer hears what others write. */
    cutOff() {
      isCutOff = true;
    },

    /** From now on deliveries leave. */
    open() {
      opened = true;
      flushDue = pending.size > 0;
      replay();
    },

    /**
     * The page goes away and may never see another answer: everything unconfirmed is staged
     * first, then it is handed over if it fits.
     */
    leave() {
      if (underWay && !underWay.staged) strand(underWay.save.patch);
      strand(takePending());
      const staged = isCutOff ? null : staging.take();
      if (staged) backend.handOver({ id: newId(), ...staged });
    },
  };
}
