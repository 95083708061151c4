import type { StorePatch } from '../../../common/protocol/store.ts';
import type { Save, SaveOutcome, StoreBackend } from './backend.ts';
import type { Hold } from './hold.ts';
import type { Staging } from './staging.ts';

/** Debounce: of the values written in one window, only the last of each key is sent. */
const WINDOW_MS = 800;

export type Accepted = Extract<SaveOutcome, { kind: 'accepted' }>;

interface OutboxEvents {
  accepted(patch: StorePatch, outcome: Accepted): void;
  refused(outcome: Extract<SaveOutcome, { kind: 'refused' }>): void;
  /** There are changes to send, but first the page has to load what others wrote while it was cut off. */
  loadFirst(): Promise<unknown>;
  /** Fingerprints of what a staged text may replace. */
  basesOf(part: string, text: string | null): string[];
}

/**
 * What this page has written and the server hasn't confirmed. One save is in flight at a time, so
 * an older text can't arrive after a newer one. Nothing is sent before `open`.
 */
export function createOutbox(
  backend: StoreBackend,
  staging: Staging,
  hold: Hold,
  clientId: string,
  events: OutboxEvents,
) {
  const pending = new Map<string, string | null>();
  let inFlight: { save: Save; isStaged: boolean } | null = null;
  /** This page's own staged parts; others in the staging come from other tabs. */
  const stagedHere = new Set<string>();

  let count = 0;
  let opened = false;
  /** Without the live stream, others may have written something that this page hasn't heard. */
  let isCutOff = false;
  let working = false;
  /** The latest round of saves. */
  let finished: Promise<void> = Promise.resolve();
  let flushDue = false;
  let replayDue = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** By its number the server tells an earlier save of a page from a later one. */
  const newId = () => `${clientId}-${++count}`;

  function takePending(): StorePatch | null {
    if (pending.size === 0) return null;
    const patch = Object.fromEntries(pending);
    pending.clear();
    return patch;
  }

  async function flushed() {
    clearTimeout(timer);
    timer = undefined;
    // What is on the road already still arrives.
    if (hold.isHeld()) return finished;
    if (opened && isCutOff) {
      stage(takePending());
      await events.loadFirst();
    } else {
      flushDue = replayDue = true;
      begin();
    }
    await finished;
  }

  const flush = () => void flushed();

  function replay() {
    isCutOff = false;
    replayDue = true;
    begin();
  }

  function begin() {
    if (!working && opened && !hold.isHeld()) finished = work();
  }

  /** What is staged is older than what is pending, so it goes first. */
  async function work() {
    working = true;
    while (!hold.isHeld() && (flushDue || replayDue)) {
      const staged = replayDue ? staging.take() : null;
      replayDue = false;
      if (staged) {
        await send({ id: newId(), ...staged }, true);
      } else if (flushDue) {
        flushDue = false;
        const patch = takePending();
        if (patch) await send({ id: newId(), patch }, false);
      }
    }
    working = false;
  }

  async function send(save: Save, isStaged: boolean) {
    inFlight = { save, isStaged };
    const outcome = await backend.save(save);
    inFlight = null;
    if (outcome.kind === 'unreachable') {
      if (!isStaged) stage(save.patch);
      stage(takePending());
      flushDue = replayDue = false;
      isCutOff = true;
      return;
    }
    // A full disk, an ended login, a page that isn't let in, or a proxy on the way: the server may take the same save later.
    if (outcome.kind === 'refused' && (!outcome.code || outcome.status >= 500 || [401, 403].includes(outcome.status))) {
      if (isStaged) return;
      stage(save.patch);
      return events.refused(outcome);
    }
    for (const part of Object.keys(save.patch)) stagedHere.delete(part);
    staging.forget(save.patch);
    if (outcome.kind === 'accepted') {
      events.accepted(save.patch, outcome);
    } else {
      events.refused(outcome);
      retryOthers(save, outcome.key);
    }
  }

  function stage(patch: StorePatch | null) {
    if (!patch) return;
    staging.stage(patch, events.basesOf);
    for (const part of Object.keys(patch)) stagedHere.add(part);
  }

  /** The server refuses a whole save because of one value that is too large. */
  function retryOthers({ patch }: Save, refusedKey: string | undefined) {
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

    /** Sends pending changes at once. */
    flush,

    /** Sends pending changes at once, and completes when the server has answered, or can't be reached. */
    flushed,

    /** Sends what is staged, by this page and by other tabs of the browser. */
    replay,

    /** Tells whether a part is dirty: written here and not confirmed. */
    dirty(): (part: string) => boolean {
      const staged = stagedHere.size > 0 ? staging.patch() : {};
      const sent = inFlight?.save.patch ?? {};
      return (part) =>
        pending.has(part) || Object.hasOwn(sent, part) || (stagedHere.has(part) && Object.hasOwn(staged, part));
    },

    /** Takes back all pending changes. */
    withdraw: (): StorePatch => takePending() ?? {},

    isOpen: () => opened,

    /** The live stream has ended. */
    cutOff() {
      isCutOff = true;
    },

    /** From now on changes are sent. */
    open() {
      opened = true;
      flushDue = pending.size > 0;
      replay();
    },

    /** The page is being closed and may not learn the outcome of any save, so it stages everything before it sends a beacon. */
    leave() {
      if (hold.isHeld()) return;
      if (inFlight && !inFlight.isStaged) stage(inFlight.save.patch);
      stage(takePending());
      const staged = isCutOff ? null : staging.take();
      if (staged) backend.handOver({ id: newId(), ...staged });
    },
  };
}
