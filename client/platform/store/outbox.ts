import { changesToText, isWhole, NEVER_THERE, Parts, partsIn } from '../../../common/parts.ts';
import { isAmong, partPrint, withoutPictures } from '../../../common/pictures-apart.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import type { Save, SaveOutcome, StoreBackend } from './backend.ts';
import { changesBeside } from './blind.ts';
import { inOrder, joinBases, Staging, type Change, type LocalStore } from './local.ts';

/** The time for which writes are collected: only the last text of each key is sent. */
const WINDOW_MS = 800;

/** The pauses before the server is tried again: each failure doubles the next one. */
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 5 * 60_000;

export type Accepted = Extract<SaveOutcome, { kind: 'accepted' }>;
type Refusal = Extract<SaveOutcome, { kind: 'refused' }>;

type HeldBack = Change & Required<Pick<Change, 'bases'>>;

type Standing = (part: string) => string | null | undefined;

interface OutboxEvents {
  accepted(patch: StorePatch, outcome: Accepted): void;
  refused(outcome: Refusal): void;
  /**
   * Called in place of sending when the page first has to load what others wrote while it had no connection. Completes
   * with whether the server has answered.
   */
  loadFirst(): Promise<boolean>;
  /** Notes that the server may get this text, and gives fingerprints of those that it may replace there. */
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
  readonly #staging: Staging;

  /** By part, what this page has written or taken over from others, until the server has confirmed it. */
  readonly #changes = new Map<string, Change>();
  /** Counts the writes, and so names the saves: what goes again unchanged has the same name. */
  #writes = 0;
  /** The saves of other pages whose changes are among these. */
  readonly #takenOver = new Set<string>();
  #isStaged = false;
  /** Of blind changes. */
  #origins: StorePatch = {};

  /** Whether the live stream has ended: others may have written something that this page hasn't heard. */
  #isDisconnected = false;
  /** Pending while a backup is being imported. */
  #hold: PromiseWithResolvers<void> | null = null;

  #timer: ReturnType<typeof setTimeout> | undefined;
  #isDue = false;
  #isWorking = false;
  /** When the last save was answered. */
  #idleSince = 0;
  /** Completes with the latest round of saves. */
  #finished: Promise<void> = Promise.resolve();

  #retry: ReturnType<typeof setTimeout> | undefined;
  /** How often the server was tried in vain since all that was held back has arrived. */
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
    this.#writes++;
    for (const [part, text] of Object.entries(patch)) this.#changes.set(part, { text, time: Date.now() });
    this.#timer ??= setTimeout(() => this.flush(), WINDOW_MS);
  }

  /** Sends all changes at once. Completes when the server has answered, or can't be reached. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    // Saves that are on their way still arrive.
    if (this.#hold) return this.#finished;
    if (!this.isOpen) {
      this.#keepBlind();
    } else if (this.#isDisconnected) {
      this.#holdBack();
      await this.#loadFirst();
    } else {
      this.#send();
    }
    await this.#finished;
  }

  /** To be called when the page has loaded what it had missed. Sends all changes, and what other pages have left. */
  replay() {
    this.#isDisconnected = false;
    this.#send();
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

  #send() {
    this.#isDue = true;
    if (!this.#isWorking && this.isOpen && !this.#hold) this.#finished = this.#work();
  }

  async #work() {
    this.#isWorking = true;
    while (this.#isDue && !this.#hold) {
      this.#isDue = false;
      if (this.#changes.size === 0 || (await this.#deliver())) continue;
      this.#isDue = false;
      this.#holdBack();
      this.#tryLater();
    }
    this.#isWorking = false;
  }

  /** Sends all changes as one save. Completes with whether the server has decided. */
  async #deliver(): Promise<boolean> {
    // The page may end before the answer.
    if (this.#isStaged) this.#stage();
    // What the page writes next may replace what is sent now.
    for (const [part, { text }] of this.#changes) this.#events.basesOf(part, text);
    const save = this.#save();
    this.#idleSince = Infinity;
    const outcome = await this.#backend.save(save);
    this.#idleSince = Date.now();
    if (outcome.kind === 'accepted') {
      for (const name of save.after) this.#takenOver.delete(name);
      this.#settle(save.patch);
      if (this.heldBack().size === 0) [this.#failures, this.#toldReason] = [0, ''];
      this.#events.accepted(save.patch, outcome);
    } else if (outcome.kind === 'unreachable') {
      this.#isDisconnected = true;
      return false;
    } else if (isForNow(outcome)) {
      this.#tellOnce(outcome);
      return false;
    } else {
      this.#events.refused(outcome);
      // The server refuses a whole save because of one value that is too large. The others go again.
      const { key = '' } = outcome;
      this.#settle(Object.hasOwn(save.patch, key) ? { [key]: save.patch[key]! } : save.patch);
      this.#isDue = true;
    }
    return true;
  }

  /** Forgets what the server has answered for good, except where the page has written something since. */
  #settle(answered: StorePatch) {
    for (const [part, text] of Object.entries(answered))
      if (this.#changes.get(part)?.text === text) this.#changes.delete(part);
    if (this.#isStaged) this.#stage();
  }

  /** Tells the user why changes wait, but not with each attempt. */
  #tellOnce(refusal: Refusal) {
    const reason = `${refusal.status} ${refusal.code}`;
    if (reason !== this.#toldReason) this.#events.refused(refusal);
    this.#toldReason = reason;
  }

  /** Gives a save its name, by which the server knows it when it comes again, or too late. */
  get #name(): string {
    return `${this.#clientId}-${this.#writes}`;
  }

  /** All changes, with the bases of those that were held back. */
  #save(): Required<Save> {
    const patch: StorePatch = {};
    const bases: Required<Save>['bases'] = {};
    for (const [part, change] of this.#changes) {
      patch[part] = change.text;
      if (change.bases) bases[part] = change.bases;
    }
    return { id: this.#name, patch: inOrder(patch), bases, after: [...this.#takenOver] };
  }

  /** From now on, the changes replace nothing that this page doesn't know. They are staged, since it may end. */
  #holdBack() {
    for (const [part, change] of this.#changes) this.#changes.set(part, this.#withBases(part, change));
    this.#stage();
  }

  /** Makes what is staged equal to the changes. Returns whether there was room for all. */
  #stage(): boolean {
    this.#isStaged = this.#changes.size > 0;
    if (!this.#isStaged) return this.#staging.remove(this.#clientId);
    const changes = [...this.#changes].map(([part, change]) => [part, this.#withBases(part, change)] as const);
    const after = [...this.#takenOver];
    return this.#staging.stage(this.#clientId, {
      id: this.#name,
      after,
      changes: Object.fromEntries(changes),
    });
  }

  /** Whether anything waits for the server, also what other pages have staged. */
  hasChanges(): boolean {
    return this.#changes.size + this.#staging.saves().size + Object.keys(this.blind()).length > 0;
  }

  /** The texts that the server hasn't confirmed, by their parts; null for deleted ones. */
  unconfirmed(): StorePatch {
    return Object.fromEntries(Array.from(this.#changes, ([part, { text }]) => [part, text]));
  }

  /** Gives a function that tells whether a part is dirty: written here or taken over, and not confirmed. */
  dirty(): (part: string) => boolean {
    const blind = this.isOpen ? {} : this.blind();
    return (part) => isShown(part, this.#changes.get(part)) || Object.hasOwn(blind, part);
  }

  /** The changes that were held back. They show even before the server has them. */
  heldBack(): Map<string, HeldBack> {
    const isHeldBack = (entry: [string, Change]): entry is [string, HeldBack] =>
      entry[1].bases !== undefined && isShown(...entry);
    return new Map([...this.#changes].filter(isHeldBack));
  }

  /**
   * Takes over what other pages of this browser have staged. Those that still live deliver it as well, which does no harm.
   * `standing` gives what the server has, as far as that is known, and `askedAt` is when it was asked for that.
   */
  takeOver(standing: Standing, askedAt = Date.now()) {
    // Nothing could be staged in the place of what is removed.
    if (this.#hold) return;
    const saves = [...this.#staging.saves()].filter(([page]) => page !== this.#clientId);
    if (saves.length === 0) return;
    for (const [, { id, after, changes }] of saves) {
      for (const name of [id, ...after]) if (name) this.#takenOver.add(name);
      // What was noted since may build on texts that the server has only got since.
      const isSince = ({ notedAt = 0 }: Change) => notedAt > askedAt && notedAt <= Date.now();
      const judged = Object.entries(changes).map(
        ([part, change]) =>
          [part, isSince(change) || this.#changes.has(part) ? change : this.#judge(part, change, standing)] as const,
      );
      this.#add(Object.fromEntries(judged));
    }
    if (this.#stage()) for (const [page, { id }] of saves) this.#staging.remove(page, id);
  }

  /** Shows the server's text in place of held back changes that come too late. `askedAt` is when it was asked for that. */
  giveWay(standing: Standing, askedAt: number) {
    // A save that was on its way may have arrived since.
    if (this.#idleSince >= askedAt) return;
    for (const [part, change] of this.#changes) this.#changes.set(part, this.#judge(part, change, standing));
  }

  /**
   * Marks a change as late where the server has a text that it may not replace, since that is newer. The change is sent
   * all the same: the server has to know of the saves that it comes from.
   */
  #judge(part: string, change: Change, standing: Standing): Change {
    if (this.#backend.isAlone || !change.bases || !isShown(part, change)) return change;
    const text = standing(part);
    const isLate = typeof text === 'string' && !isAmong(change.bases, text);
    return isLate ? { ...change, time: 0, isLate } : change;
  }

  /** Adds changes that this page hasn't written just now. Of two for one part, the later counts, in place of the other. */
  #add(changes: Record<string, Change>) {
    this.#writes++;
    for (const [part, theirs] of Object.entries(changes)) {
      const ours = this.#changes.get(part);
      const [earlier, later] = ours && ours.time >= theirs.time ? [theirs, ours] : [ours, theirs];
      const bases = earlier && later.bases ? joinBases(this.#basesOf(part, earlier), later.bases) : later.bases;
      this.#changes.set(part, { ...later, bases });
    }
  }

  #withBases(part: string, change: Change): Change {
    return { ...change, bases: this.#basesOf(part, change), notedAt: change.notedAt ?? Date.now() };
  }

  #basesOf(part: string, change: Change): string[] {
    return change.bases ?? this.#events.basesOf(part, change.text);
  }

  /** What earlier pages have written before any load had succeeded. */
  blind(): StorePatch {
    return this.#staging.blind().patch;
  }

  /** Sends what the server has lost to damage, unless it was deleted meanwhile. */
  giveBack(lost: StorePatch) {
    const changes = Object.entries(lost).map(([part, text]) => {
      // Another page that had only the address of a picture may have given back its message without it.
      const bare = this.#backend.isAlone ? text : text && withoutPictures(text);
      const bases = bare === text ? [NEVER_THERE] : [NEVER_THERE, partPrint(bare)];
      return [part, { text, time: 0, bases }] as [string, Change];
    });
    this.#add(Object.fromEntries(changes));
    this.#stage();
  }

  /** Lets changes be sent from now on, or as soon as the page has loaded what it may have missed. */
  open(mayLackNews = false) {
    this.isOpen = true;
    if (mayLackNews) this.noteDisconnected();
    else this.replay();
  }

  /** To be called when the first load has succeeded. Sends those of the blind changes that count beside the user's data. */
  mergeBlind(data: PartTree) {
    if (!this.isOpen) this.#keepBlind();
    const blind = this.#staging.blind();
    const count = Object.keys(blind.patch).length;
    if (count === 0) return;
    // What an earlier page has staged is on its way to the server.
    const staged = [...this.#changes].map(([part, { text }]) => [part, text] as const);
    const added = Object.entries(changesBeside(Object.fromEntries([...partsIn(data), ...staged]), blind));
    const changes = added.map(
      ([part, text]) => [part, { text, time: Date.now(), bases: this.#events.basesOf(part, text) }] as const,
    );
    this.#add(Object.fromEntries(changes));
    // Staged first, since the page may end in between, and once more when the blind changes have made room.
    this.#stage();
    this.#staging.setBlind({ patch: {}, origins: {} });
    this.#stage();
    const dropped = count - added.length;
    if (dropped > 0) console.warn(`[Store] 服务恢复后丢弃了 ${dropped} 项空缓存期间的本页改动`);
  }

  /** Keeps what was written before any load had succeeded: the page may end without an event. */
  #keepBlind() {
    // What an older version has staged was based on the user's data, and has no time.
    const written = [...this.#changes].filter(([, { bases, time }]) => !bases && time > 0);
    if (written.length === 0) return;
    for (const [part] of written) this.#changes.delete(part);
    const { patch, origins } = this.#staging.blind();
    this.#staging.setBlind({
      patch: { ...patch, ...Object.fromEntries(written.map(([part, { text }]) => [part, text])) },
      origins: { ...this.#origins, ...origins },
    });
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
      if (this.isOpen) this.#holdBack();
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
    this.#holdBack();
    if (!this.#isDisconnected) this.replay();
  }

  /**
   * To be called when the page is being closed. It may not learn the outcome of any save, so it stages everything
   * before it sends a beacon.
   */
  leave() {
    if (!this.isOpen) return this.#keepBlind();
    if (this.#hold) return;
    this.#holdBack();
    if (this.#changes.size > 0 && !this.#isDisconnected) this.#backend.handOver(this.#save());
  }
}

/**
 * Whether the server may take the same save later: its disk was full, a login has ended, the page wasn't let in, or a
 * proxy stood in the way.
 */
const isForNow = (refusal: Refusal) => !refusal.code || refusal.status >= 500 || [401, 403].includes(refusal.status);

/** Whether a change shows before the server has it: not if that has something newer, or has to take it apart first. */
const isShown = (part: string, change: Change | undefined) =>
  change !== undefined && !change.isLate && !isOldStage(part, change);

/** Whether an older version has staged this: a whole value that belongs in parts. */
const isOldStage = (part: string, { text }: Change) =>
  isWhole(part, text) && changesToText(new Parts(), part, text)[part] !== text;
