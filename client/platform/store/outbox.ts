import { changesToText, isWhole, NEVER_THERE, Parts, partsIn } from '../../../common/parts.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import type { Save, SaveOutcome, StoreBackend } from './backend.ts';
import { changesBeside } from './blind.ts';
import { Staging, type LocalStore } from './local.ts';

/** The time for which writes are collected: only the last text of each key is sent. */
const WINDOW_MS = 800;

/** The pauses before the server is tried again: each failure doubles the next one. */
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 5 * 60_000;

export type Accepted = Extract<SaveOutcome, { kind: 'accepted' }>;
type Failure = Exclude<SaveOutcome, Accepted>;
type Refusal = Extract<SaveOutcome, { kind: 'refused' }>;

/** The save that is under way, and whether it is staged as well. */
interface InFlight {
  save: Save;
  isStaged: boolean;
}

interface OutboxEvents {
  accepted(patch: StorePatch, outcome: Accepted): void;
  refused(outcome: Refusal): void;
  /**
   * Called in place of sending when the page first has to load what others wrote while it had no connection. Completes
   * with whether the server has answered.
   */
  loadFirst(): Promise<boolean>;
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
  #inFlight: InFlight | null = null;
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

  #retry: ReturnType<typeof setTimeout> | undefined;
  /** How often the server was tried in vain since all that this page had staged has arrived. */
  #failures = 0;
  /** The reason why changes wait, once the user has heard of it. */
  #toldReason = '';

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
      await this.#loadFirst();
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

  async #loadFirst() {
    if (!(await this.#events.loadFirst())) this.#tryLater();
  }

  /** Tries again by itself: the live stream may go on while saves fail, and the user may write nothing more. */
  #tryLater() {
    if (this.#retry) return;
    const pause = Math.min(FIRST_PAUSE_MS * 2 ** this.#failures++, LONGEST_PAUSE_MS);
    this.#retry = setTimeout(() => {
      this.#retry = undefined;
      if (this.#isDisconnected) void this.#loadFirst();
      else this.replay();
    }, pause);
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
    const sent: InFlight = { save, isStaged };
    const replaced = isStaged ? {} : this.#replacedBy(save.patch);
    this.#inFlight = sent;
    const outcome = await this.#backend.save(save);
    if (outcome.kind === 'accepted') {
      this.#inFlight = null;
      this.#staging.forget(replaced);
      this.#forget(save.patch);
      this.#repeatOvertaken(save.patch);
      if (this.#stagedHere.size === 0) [this.#failures, this.#toldReason] = [0, ''];
      this.#events.accepted(save.patch, outcome);
    } else if (outcome.kind === 'unreachable' || isForNow(outcome)) {
      this.#keepForLater(outcome);
    } else {
      this.#inFlight = null;
      this.#events.refused(outcome);
      this.#dropRefused(sent, outcome.key);
    }
  }

  /** What is staged in the place of these changes, which are newer. It stays until they have arrived. */
  #replacedBy(patch: StorePatch): StorePatch {
    for (const part of Object.keys(patch)) this.#stagedHere.delete(part);
    const staged = Object.entries(this.#staging.patch());
    return Object.fromEntries(staged.filter(([part]) => Object.hasOwn(patch, part)));
  }

  #keepForLater(failure: Failure) {
    this.#stageInFlight();
    this.#inFlight = null;
    if (failure.kind === 'refused') {
      this.#tellOnce(failure);
    } else {
      this.#stage(this.#takePending());
      this.#isFlushDue = this.#isReplayDue = false;
      this.#isDisconnected = true;
    }
    this.#tryLater();
  }

  /** Tells the user why changes wait, but not with each attempt. */
  #tellOnce(refusal: Refusal) {
    const reason = `${refusal.status} ${refusal.code}`;
    if (reason !== this.#toldReason) this.#events.refused(refusal);
    this.#toldReason = reason;
  }

  /** Unstages what the server has answered for good. */
  #forget(patch: StorePatch) {
    this.#staging.forget(patch);
    for (const [part, text] of Object.entries(patch))
      if (this.#stagedHere.get(part) === text) this.#stagedHere.delete(part);
  }

  /** Stages once more what another tab has delivered for this page, perhaps before these older texts have arrived. */
  #repeatOvertaken(older: StorePatch) {
    if (this.#stagedHere.size === 0) return;
    const staged = this.#staging.patch();
    const overtaken = [...this.#stagedHere].filter(
      ([part]) => Object.hasOwn(older, part) && !Object.hasOwn(staged, part),
    );
    if (overtaken.length === 0) return;
    this.#stage(Object.fromEntries(overtaken));
    this.#isReplayDue = true;
  }

  /** Goes on with the other values: the server refuses a whole save because of one value that is too large. */
  #dropRefused({ save: { patch }, isStaged }: InFlight, key: string | undefined) {
    if (key === undefined || !Object.hasOwn(patch, key)) return this.#forget(patch);
    const { [key]: refused, ...others } = patch;
    this.#forget({ [key]: refused! });
    if (isStaged) {
      this.#isReplayDue = true;
    } else {
      this.#putBack(others);
      this.#isFlushDue = this.#pending.size > 0;
    }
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

  /** Stages changes, each in the place of an older one. */
  #stage(patch: StorePatch | null) {
    if (!patch) return;
    if (this.#hold) {
      // The server may have them all the same.
      for (const [part, text] of Object.entries(patch)) this.#events.basesOf(part, text);
      // If the import fails, the page goes on with these changes.
      return this.#putBack(patch);
    }
    this.#stageInFlight();
    this.#staging.stage(patch, this.#events.basesOf);
    for (const [part, text] of Object.entries(patch)) this.#stagedHere.set(part, text);
  }

  /** Stages the save under way, once: it is older than whatever is staged after it. */
  #stageInFlight() {
    if (!this.#inFlight || this.#inFlight.isStaged) return;
    this.#inFlight.isStaged = true;
    this.#stage(this.#inFlight.save.patch);
  }

  #takeStaged() {
    const staged = this.#staging.take();
    // Another tab has delivered or replaced the others.
    for (const [part, text] of this.#stagedHere) if (staged?.patch[part] !== text) this.#stagedHere.delete(part);
    return staged;
  }

  /**
   * Stages once more what another tab has undone: they share one place without a lock, so of two that stage at the same
   * moment only one succeeds. What the server has heard of since isn't undone, but delivered.
   */
  restage(heard: PartTree) {
    if (this.#stagedHere.size === 0) return;
    this.#stageInFlight();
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
    // What was staged elsewhere isn't this page's, although it sends that, too.
    const sent = this.#inFlight?.isStaged === false ? this.#inFlight.save.patch : {};
    return (part) =>
      this.#pending.has(part) ||
      Object.hasOwn(sent, part) ||
      Object.hasOwn(blind, part) ||
      (this.#stagedHere.has(part) && this.#stagedHere.get(part) === staged[part]);
  }

  /** What other tabs and earlier pages have staged. Shown even before the server has it. */
  stagedElsewhere(): StorePatch {
    const isDirty = this.dirty();
    const staged = Object.entries(this.#staging.patch());
    return Object.fromEntries(staged.filter((entry) => !isDirty(entry[0]) && !isOldStage(entry)));
  }

  /** What earlier pages have written before any load had succeeded. */
  blind(): StorePatch {
    return this.#staging.blind().patch;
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
      // Others may have written something newer meanwhile.
      if (this.isOpen) this.#stageAll();
      void this.flush();
    };
  }

  /** Completes when no import holds the page back. */
  released(): Promise<void> {
    return this.#hold?.promise ?? Promise.resolve();
  }

  /** To be called when the page may end without another event. Stages all that the server hasn't confirmed. */
  keepAll() {
    if (!this.isOpen || this.#hold) return;
    this.#stageAll();
    if (!this.#isDisconnected) this.replay();
  }

  #stageAll() {
    this.#stageInFlight();
    this.#stage(this.#takePending());
  }

  /**
   * To be called when the page is being closed. It may not learn the outcome of any save, so it stages everything
   * before it sends a beacon.
   */
  leave() {
    if (!this.isOpen) return this.#keepBlind();
    if (this.#hold) return;
    this.#stageAll();
    if (this.#isDisconnected) this.restage({});
    const staged = this.#isDisconnected ? null : this.#staging.take();
    if (staged) this.#backend.handOver({ id: this.#newId(), ...staged });
  }
}

/**
 * Whether the server may take the same save later: its disk was full, a login has ended, the page wasn't let in, or a
 * proxy stood in the way.
 */
const isForNow = (refusal: Refusal) => !refusal.code || refusal.status >= 500 || [401, 403].includes(refusal.status);

/** Whether an older version has staged this: a whole value that belongs in parts. */
const isOldStage = ([part, text]: [string, string | null]) =>
  isWhole(part, text) && changesToText(new Parts(), part, text)[part] !== text;
