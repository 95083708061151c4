import { changesToText, isWhole, NEVER_THERE, Parts, partsIn } from '../../../common/parts.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import type { Save, SaveOutcome, StoreBackend } from './backend.ts';
import { changesBeside } from './blind.ts';
import { Staging, type LocalStore } from './local.ts';

/** The time for which writes are collected: only the last text of each key is sent. */
const WINDOW_MS = 800;

export type Accepted = Extract<SaveOutcome, { kind: 'accepted' }>;

interface OutboxEvents {
  accepted(patch: StorePatch, outcome: Accepted): void;
  refused(outcome: Extract<SaveOutcome, { kind: 'refused' }>): void;
  /** Called in place of sending when the page first has to load what others wrote while it had no connection. */
  loadFirst(): Promise<unknown>;
  /** Fingerprints of the texts that a staged one may replace. */
  basesOf(part: string, text: string | null): string[];
}

/**
 * The changes that the server hasn't confirmed. One save is in flight at a time, so an older text can't arrive after a
 * newer one. Nothing is sent before `open`.
 */
export class Outbox {
  /** The browser's storage, except that nothing is written there while a backup is being imported. */
  readonly storage: LocalStore;
  /** Whether changes are sent. */
  isOpen = false;
  readonly #clientId: string;
  readonly #backend: StoreBackend;
  readonly #events: OutboxEvents;

  readonly #pending = new Map<string, string | null>();
  /** Of pending blind changes. */
  #origins: StorePatch = {};
  #inFlight: { save: Save; isStaged: boolean } | null = null;
  readonly #staging: Staging;
  /** What this page itself has staged; the rest of the staging comes from other tabs. */
  readonly #stagedHere = new Map<string, string | null>();

  /** Whether the live stream has ended: others may have written something that this page hasn't heard. */
  #isDisconnected = false;
  /** Pending while a backup is being imported. */
  #hold: PromiseWithResolvers<void> | null = null;

  #timer: ReturnType<typeof setTimeout> | undefined;
  #isFlushDue = false;
  #isReplayDue = false;
  #isWorking = false;
  /** Completes with the latest round of saves. */
  #finished: Promise<void> = Promise.resolve();
  #saves = 0;

  constructor(clientId: string, backend: StoreBackend, storage: LocalStore, events: OutboxEvents) {
    this.#clientId = clientId;
    this.#backend = backend;
    this.#events = events;
    // The next page would take what is staged for newer than the backup.
    this.storage = { ...storage, setItem: (key, text) => void (this.#hold || storage.setItem(key, text)) };
    this.#staging = new Staging(this.storage);
  }

  /** `origins`: see `Blind`. */
  write(patch: StorePatch, origins: StorePatch = {}) {
    this.#origins = { ...origins, ...this.#origins };
    for (const [part, text] of Object.entries(patch)) this.#pending.set(part, text);
    this.#timer ??= setTimeout(() => this.flush(), WINDOW_MS);
  }

  /** Sends pending changes at once. Completes when the server has answered, or can't be reached. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    // Saves that are on their way still arrive.
    if (this.#hold) return this.#finished;
    if (!this.isOpen) {
      this.#keepBlind();
    } else if (this.#isDisconnected) {
      this.#stage(this.#takePending());
      await this.#events.loadFirst();
    } else {
      this.#isFlushDue = this.#isReplayDue = true;
      this.#begin();
    }
    await this.#finished;
  }

  /** Sends what is staged, by this page and by other tabs of the browser. */
  replay() {
    this.#isDisconnected = false;
    this.#isReplayDue = true;
    this.#begin();
  }

  #begin() {
    if (!this.#isWorking && this.isOpen && !this.#hold) this.#finished = this.#work();
  }

  /** Sends what is staged, then what is pending, which is newer. */
  async #work() {
    this.#isWorking = true;
    while (!this.#hold && (this.#isFlushDue || this.#isReplayDue)) {
      const staged = this.#isReplayDue ? this.#takeStaged() : null;
      this.#isReplayDue = false;
      if (staged) {
        await this.#send({ id: this.#newId(), ...staged }, true);
      } else if (this.#isFlushDue) {
        this.#isFlushDue = false;
        const patch = this.#takePending();
        if (patch) await this.#send({ id: this.#newId(), patch }, false);
      }
    }
    this.#isWorking = false;
  }

  async #send(save: Save, isStaged: boolean) {
    this.#inFlight = { save, isStaged };
    const outcome = await this.#backend.save(save);
    this.#inFlight = null;
    if (outcome.kind === 'unreachable') {
      if (!isStaged) this.#stage(save.patch);
      this.#stage(this.#takePending());
      this.#isFlushDue = this.#isReplayDue = false;
      this.#isDisconnected = true;
      return;
    }
    // The server may take the same save later: its disk was full, a login has ended, the page wasn't let in, or a proxy
    // stood in the way.
    if (outcome.kind === 'refused' && (!outcome.code || outcome.status >= 500 || [401, 403].includes(outcome.status))) {
      if (isStaged) return;
      this.#stage(save.patch);
      return this.#events.refused(outcome);
    }
    for (const part of Object.keys(save.patch)) this.#stagedHere.delete(part);
    this.#staging.forget(save.patch);
    if (outcome.kind === 'accepted') {
      this.#events.accepted(save.patch, outcome);
    } else {
      this.#events.refused(outcome);
      this.#retryOthers(save.patch, outcome.key);
    }
  }

  /** Sends the other values again: the server refuses a whole save because of one value that is too large. */
  #retryOthers(patch: StorePatch, refusedKey: string | undefined) {
    if (refusedKey === undefined || !Object.hasOwn(patch, refusedKey)) return;
    const { [refusedKey]: _, ...others } = patch;
    this.#putBack(others);
    this.#isFlushDue = this.#pending.size > 0;
  }

  /** Makes changes pending again, before those that the page has written since. */
  #putBack(patch: StorePatch) {
    const newer = this.#takePending();
    for (const [part, text] of Object.entries({ ...patch, ...newer })) this.#pending.set(part, text);
  }

  /** Gives a save its id. The number in it tells the server which save of a page is the earlier one. */
  #newId(): string {
    return `${this.#clientId}-${++this.#saves}`;
  }

  #takePending(): StorePatch | null {
    if (this.#pending.size === 0) return null;
    const patch = Object.fromEntries(this.#pending);
    this.#pending.clear();
    return patch;
  }

  #stage(patch: StorePatch | null) {
    if (!patch) return;
    // If the import fails, the page goes on with these changes.
    if (this.#hold) return this.#putBack(patch);
    this.#staging.stage(patch, this.#events.basesOf);
    for (const [part, text] of Object.entries(patch)) this.#stagedHere.set(part, text);
  }

  #takeStaged() {
    const staged = this.#staging.take();
    // Another tab has delivered the others.
    for (const part of this.#stagedHere.keys())
      if (!staged || !Object.hasOwn(staged.patch, part)) this.#stagedHere.delete(part);
    return staged;
  }

  /**
   * Stages once more what another tab has undone: they share one place without a lock, so of two that stage at the same
   * moment only one succeeds. What the server has heard of since isn't undone, but delivered.
   */
  restage(heard: PartTree) {
    if (this.#stagedHere.size === 0) return;
    const arrived = partsIn(heard);
    const staged = this.#staging.patch();
    const undone = [...this.#stagedHere].filter(([part]) => !arrived.has(part) && !Object.hasOwn(staged, part));
    this.#stage(Object.fromEntries(undone));
  }

  /** Whether anything waits for the server, also what other pages have staged. */
  hasChanges(): boolean {
    const staged = { ...this.#staging.patch(), ...this.#staging.blind().patch };
    return this.#pending.size > 0 || this.#inFlight !== null || Object.keys(staged).length > 0;
  }

  /** Gives a function that tells whether a part is dirty: written here and not confirmed. */
  dirty(): (part: string) => boolean {
    const staged = this.#stagedHere.size > 0 ? this.#staging.patch() : {};
    const blind = this.isOpen ? {} : this.#staging.blind().patch;
    const sent = this.#inFlight?.save.patch ?? {};
    return (part) =>
      this.#pending.has(part) ||
      Object.hasOwn(sent, part) ||
      Object.hasOwn(blind, part) ||
      (this.#stagedHere.has(part) && Object.hasOwn(staged, part));
  }

  /** What other tabs and earlier pages have staged. Shown even before the server has it. */
  stagedElsewhere(): StorePatch {
    const isDirty = this.dirty();
    const staged = Object.entries(this.#staging.patch());
    return Object.fromEntries(staged.filter((entry) => !isDirty(entry[0]) && !isOldStage(entry)));
  }

  /** What earlier pages have written and the server may lack, for a page that starts without any data. */
  undelivered(): StorePatch {
    return { ...this.stagedElsewhere(), ...this.#staging.blind().patch };
  }

  /** Stages what the server has lost to damage, unless it was deleted meanwhile. */
  giveBack(lost: StorePatch) {
    this.#staging.stage(lost, () => [NEVER_THERE]);
  }

  /** Lets changes be sent from now on. */
  open() {
    this.isOpen = true;
    this.#isFlushDue = this.#pending.size > 0;
    this.replay();
  }

  /**
   * To be called when the first load has succeeded. Stages those of the blind changes that count beside the user's
   * data.
   */
  mergeBlind(data: PartTree) {
    if (!this.isOpen) this.#keepBlind();
    const blind = this.#staging.blind();
    const count = Object.keys(blind.patch).length;
    if (count === 0) return;
    // What an earlier page has staged is on its way to the server.
    const added = changesBeside({ ...Object.fromEntries(partsIn(data)), ...this.#staging.patch() }, blind);
    // Staged first, since the page may end in between, and once more when the blind changes have made room.
    this.#staging.stage(added, this.#events.basesOf);
    this.#staging.setBlind({ patch: {}, origins: {} });
    this.#staging.stage(added, this.#events.basesOf);
    const dropped = count - Object.keys(added).length;
    if (dropped > 0) console.warn(`[Store] 服务恢复后丢弃了 ${dropped} 项空缓存期间的本页改动`);
  }

  /** Keeps what was written before any load had succeeded: the page may end without an event. */
  #keepBlind() {
    const pending = this.#takePending();
    if (!pending) return;
    const { patch, origins } = this.#staging.blind();
    this.#staging.setBlind({ patch: { ...patch, ...pending }, origins: { ...this.#origins, ...origins } });
    this.#origins = {};
  }

  /** To be called when the live stream has ended. */
  noteDisconnected() {
    this.#isDisconnected = true;
  }

  /**
   * Keeps this page from saving while a backup is being imported, and after that until it is loaded anew: what it has in
   * memory is older than the backup. If the import fails, the returned function lets the page go on.
   */
  hold(): () => void {
    this.#hold ??= Promise.withResolvers();
    return () => {
      this.#hold?.resolve();
      this.#hold = null;
      void this.flush();
    };
  }

  /** Completes when no import holds the page back. */
  released(): Promise<void> {
    return this.#hold?.promise ?? Promise.resolve();
  }

  /** To be called when the page may end without another event. Stages a copy of all that the server hasn't confirmed. */
  keepCopy() {
    if (!this.isOpen || this.#hold) return;
    if (this.#inFlight && !this.#inFlight.isStaged) this.#stage(this.#inFlight.save.patch);
    this.#stage(Object.fromEntries(this.#pending));
  }

  /**
   * To be called when the page is being closed. It may not learn the outcome of any save, so it stages everything
   * before it sends a beacon.
   */
  leave() {
    if (!this.isOpen) return this.#keepBlind();
    if (this.#hold) return;
    this.keepCopy();
    this.#pending.clear();
    if (this.#isDisconnected) this.restage({});
    const staged = this.#isDisconnected ? null : this.#staging.take();
    if (staged) this.#backend.handOver({ id: this.#newId(), ...staged });
  }
}

/** Whether an older version has staged this: a whole value that belongs in parts. */
const isOldStage = ([part, text]: [string, string | null]) =>
  isWhole(part, text) && changesToText(new Parts(), part, text)[part] !== text;
