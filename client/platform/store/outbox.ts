import { pageOf, type StorePatch } from '../../../common/protocol.ts';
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
}

/**
 * What this page has written and the server hasn't confirmed.
 *
 * One delivery is under way at a time, so an older list can't arrive after a newer one;
 * what is written meanwhile leaves together in the next. Nothing leaves before `open`.
 */
export function createOutbox(backend: StoreBackend, staging: Staging, clientId: string, events: OutboxEvents) {
  const pending = new Map<string, string | null>();
  /** A delivery that was handed over while the page went away; it goes again under its own id. */
  let sealed: Save | null = null;
  let underWay: { save: Save; staged: boolean } | null = null;
  /** Our keys whose delivery failed; they wait in the staging. */
  const stranded = new Set<string>();

  let count = 0;
  let opened = false;
  /** Until the next load this page may not know what others have written. */
  let isCutOff = false;
  let working = false;
  let flushDue = false;
  let replayDue = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isOwn = ({ id }: Save) => pageOf(id) === clientId;
  const newSave = (patch: StorePatch): Save => ({ id: `${clientId}-${++count}`, patch });

  function seal(): Save | null {
    if (!sealed && pending.size > 0) {
      sealed = newSave(Object.fromEntries(pending));
      pending.clear();
    }
    return sealed;
  }

  function flush() {
    clearTimeout(timer);
    timer = undefined;
    if (opened && isCutOff) {
      strandWaiting();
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

  /** The staged are older, so they go first: a value can never arrive after its successor. */
  async function work() {
    if (working || !opened) return;
    working = true;
    while (flushDue || replayDue) {
      const staged = replayDue ? staging.saves()[0] : undefined;
      replayDue = staged !== undefined;
      if (staged) {
        await deliver(staged, true);
      } else if (flushDue) {
        flushDue = false;
        const own = seal();
        sealed = null;
        if (own) await deliver(own, false);
      }
    }
    working = false;
  }

  async function deliver(save: Save, staged: boolean) {
    underWay = { save, staged };
    const outcome = await backend.save(save);
    underWay = null;
    if (outcome.kind === 'unreachable') {
      if (!staged) strand(save);
      strandWaiting();
      flushDue = replayDue = false;
      isCutOff = true;
      return;
    }
    // A server in trouble, or one that wants to see a login first, may take later what it doesn't take now.
    if (outcome.kind === 'refused' && (outcome.status >= 500 || outcome.status === 401)) {
      replayDue = false;
      if (staged) return;
      strand(save);
      return events.refused(outcome);
    }
    const keys = Object.keys(save.patch);
    for (const key of keys) stranded.delete(key);
    if (staged) staging.forget([save.id]);
    else staging.supersede(keys);
    if (outcome.kind === 'accepted') {
      events.accepted(save.patch, outcome);
    } else {
      events.refused(outcome);
      keepTheRest(save, outcome.key);
    }
  }

  function strandWaiting() {
    const waiting = seal();
    sealed = null;
    if (waiting) strand(waiting);
  }

  function strand(save: Save) {
    staging.stage(save);
    for (const key of Object.keys(save.patch)) stranded.add(key);
  }

  /** One value that is too large must not take the others of its window with it. */
  function keepTheRest({ patch }: Save, refusedKey: string | undefined) {
    if (refusedKey === undefined || !Object.hasOwn(patch, refusedKey)) return;
    for (const [key, value] of Object.entries(patch)) {
      if (key !== refusedKey && !pending.has(key)) pending.set(key, value);
    }
    flushDue = pending.size > 0;
  }

  return {
    write(key: string, value: string | null) {
      pending.set(key, value);
      timer ??= setTimeout(flush, WINDOW_MS);
    },

    /** Sends at once what is waiting. */
    flush,

    /** Sends the staged deliveries, its own and those of earlier pages. */
    replay,

    /** Whether this page's value of the key is still unconfirmed. */
    holds: (key: string) =>
      pending.has(key) ||
      (sealed !== null && Object.hasOwn(sealed.patch, key)) ||
      (underWay !== null && Object.hasOwn(underWay.save.patch, key)) ||
      (stranded.has(key) && Object.hasOwn(staging.patch(), key)),

    /** Stages a patch as one delivery of its own. */
    stage(patch: StorePatch) {
      if (Object.keys(patch).length > 0) staging.stage(newSave(patch));
    },

    /** Takes back everything that is waiting. */
    withdraw(): StorePatch {
      const patch = Object.fromEntries(pending);
      pending.clear();
      return patch;
    },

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
     * first, then what fits is handed over.
     */
    leave() {
      if (underWay && !underWay.staged) staging.stage(underWay.save);
      const waiting = seal();
      if (!waiting) return;
      staging.stage(waiting);
      // The server keeps the saves of one page in order, but one replayed for an earlier page
      // could arrive after this: then this waits for the next visit.
      const inOrder = !underWay || isOwn(underWay.save);
      if (inOrder && !isCutOff) backend.handOver(waiting);
    },
  };
}
