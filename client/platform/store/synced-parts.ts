import { changesTo, isWhole, splitPart, valueKeyOf } from '../../../common/parts.ts';
import type { StorePatch } from '../../../common/protocol/store.ts';
import { port } from '../../base/port.ts';
import type { ConfirmedState, LiveEvent, LoadedStore, StoreBackend } from './backend.ts';
import { originsOf } from './blind.ts';
import { Copy } from './copy.ts';
import { Histories } from './histories.ts';
import { isDataKey } from './keys.ts';
import type { LocalStore } from './local.ts';
import { Outbox } from './outbox.ts';

const RETRY_DELAYS_MS = [2000, 5000, 10_000];

interface StoreNeeds {
  clientId: string;
  backend: StoreBackend;
  storage: LocalStore;
  /** Tells the user that a change was not saved. */
  saveFailed(detail: { code: string; message: string }): void;
}

/**
 * The user's values in parts: read from a copy in memory, written behind to the server, and changed by what other
 * pages write. See README.md.
 */
export class SyncedParts {
  /** Called when another page has changed these parts. */
  readonly changed = port<[parts: string[]]>('[Store] 变更回调出错');
  /** Called when the persona's memory has changed elsewhere, or may have while the page had no connection. */
  readonly memoryChange = port<[]>('[Store] 记忆刷新出错');
  /** Tells whether the server answers, with each connection and each break of the live stream. */
  readonly serverReached = port<[isThere: boolean]>('[Store] 显示连接状态时出错:');

  readonly clientId: string;
  readonly copy: Copy;
  readonly histories: Histories;
  readonly outbox: Outbox;
  readonly #backend: StoreBackend;
  readonly #firstLoad = Promise.withResolvers<void>();
  #started: Promise<void> | undefined;
  #hasStarted = false;
  #isListening = false;
  /** How often damage had cost the server data when this page last loaded. */
  #knownDamage: number | undefined;

  constructor({ clientId, backend, storage, saveFailed }: StoreNeeds) {
    this.clientId = clientId;
    this.#backend = backend;
    this.outbox = new Outbox(clientId, backend, storage, {
      accepted: (patch, outcome) => {
        // Only the server knows what has become of a whole value in parts.
        if (Object.entries(patch).some(([part, text]) => isWhole(part, text))) void this.refresh();
        else this.#announce(this.copy.confirm(patch, outcome));
      },
      refused({ code, message, status }) {
        saveFailed({ code, message: message || `HTTP ${status}` });
        console.warn(`[Store] 保存被服务端拒绝：${message || status}`);
      },
      loadFirst: () => this.refresh(),
      basesOf: (part, text) => this.copy.basesOf(part, text),
    });
    this.copy = new Copy(() => this.outbox.dirty());
    this.histories = new Histories(backend, this.copy);
  }

  /** The JSON of a part, except what `leaveOut` names; null when there is none. */
  read(part: string, leaveOut?: string): string | null {
    return this.copy.parts.read(part, leaveOut);
  }

  /** See `Parts.readRecord`. */
  readRecord(part: string, leaveOut?: string): unknown {
    return this.copy.parts.readRecord(part, leaveOut);
  }

  /** The parts right below this one, in order; of a long history maybe only the last. */
  below(part: string): readonly string[] {
    return this.copy.parts.below(part);
  }

  /** Whether the server has earlier messages than this page. */
  isCut(list: string): boolean {
    return this.copy.cut.has(list);
  }

  /** Completes when the page has the last `count` messages of a history or all, or the server doesn't answer. */
  loadHistory(list: string, count?: number): Promise<void> {
    return this.histories.load(list, count);
  }

  /** Lets a history come in larger pieces, since somebody waits for many of them. */
  hurryHistory(list: string) {
    this.histories.hurry(list);
  }

  loadHistoryNow(list: string) {
    this.histories.loadNow(list);
  }

  /** Called when the earlier messages of these histories have come. */
  get historiesArrived() {
    return this.histories.arrived;
  }

  /** Writes a value, but only the parts that differ. */
  write(part: string, value: unknown) {
    const patch = changesTo(this.copy.parts, part, value);
    if (Object.keys(patch).length > 0) this.writePatch(patch, valueKeyOf(part));
  }

  /** Writes changed parts. `text` is the whole value, when it is known. */
  writePatch(patch: StorePatch, key: string, text?: string) {
    const origins = this.outbox.isOpen ? {} : originsOf(patch, (part) => this.copy.parts.get(part));
    this.copy.write(patch, key, text);
    if (isDataKey(key)) this.outbox.write(patch, origins);
  }

  /** Loads the values, once for all callers. Never rejects: without a server there are none until a later load. */
  start(): Promise<void> {
    const first = () => this.#backend.start?.() ?? this.#backend.load({ parts: 0 });
    const askedAt = Date.now();
    return (this.#started ??= first().then((loaded) => this.#startFrom(loaded, askedAt)));
  }

  get isStarted(): boolean {
    return this.#started !== undefined;
  }

  /** Loads while the page stands still: a plug-in may use the store during the first load. */
  startNow() {
    const askedAt = Date.now();
    if (this.#started && !this.#hasStarted && this.#backend.loadNow)
      this.#startFrom(this.#backend.loadNow({ parts: 0 }), askedAt);
  }

  #startFrom(loaded: LoadedStore | null, askedAt: number) {
    if (this.#hasStarted) return;
    this.#hasStarted = true;
    if (loaded) {
      this.#absorb(loaded, askedAt);
      // A cache may lack the record to which a staged change belongs, so the server's news come first.
      this.outbox.open(this.#backend.start !== undefined);
    } else {
      // Otherwise this page would write its defaults over what earlier ones have kept.
      this.outbox.takeOver(() => undefined);
      this.copy.show(this.outbox.heldBack());
      this.copy.write(this.outbox.blind(), '');
      if (this.#backend.start) this.#firstLoad.resolve();
      this.#retryLater(RETRY_DELAYS_MS);
    }
  }

  #retryLater([delay, ...later]: readonly number[]) {
    if (delay === undefined) return;
    setTimeout(async () => {
      if (!this.outbox.isOpen && !(await this.refresh())) this.#retryLater(later);
    }, delay);
  }

  /** Completes when the user's data are here, however late, or when the page goes on without any. */
  get whenLoaded(): Promise<void> {
    return this.#firstLoad.promise;
  }

  /** Begins to receive what other pages write. */
  listen() {
    if (this.#isListening) return;
    this.#isListening = true;
    try {
      this.#backend.listen((event) => this.#hear(event));
    } catch (error) {
      console.warn('[Store] 实时同步连接失败（不影响本地读写）', error);
    }
  }

  #hear(event: LiveEvent) {
    if (event === 'connected') {
      this.serverReached.call(true);
      void this.refresh().then((loaded) => loaded && this.memoryChange.call());
    } else if (event === 'disconnected') {
      this.serverReached.call(false);
      this.outbox.noteDisconnected();
    } else if (event === 'paused') {
      this.outbox.noteDisconnected();
    } else if (event.from !== this.clientId) {
      // Tabs share one stream, so a page hears of its own changes too.
      if (event.type === 'memory-change') this.memoryChange.call();
      if (event.type !== 'store-change' || !event.data) return;
      if (!event.parts) return void this.refresh();
      const { data, rev = 0 } = event;
      this.outbox.giveWay((part) => data[part], Infinity);
      this.#announce(this.copy.takeWrite(data, rev));
    }
  }

  #announce(changed: string[]) {
    if (changed.length === 0) return;
    console.log(`[Store] 收到其它设备的改动：${new Set(changed.map(valueKeyOf)).size} 项`);
    this.changed.call(changed);
  }

  /**
   * Loads in the background and tells the listeners what changed. Completes with whether the server
   * answered. Concurrent calls don't share an answer: one that was asked for before the live stream
   * stood may lack what was written in between.
   */
  async refresh(): Promise<boolean> {
    await this.#started;
    const since = this.copy.revision;
    let askedAt = Date.now();
    let loaded = await this.#backend.load({ parts: since });
    const known = this.#knownDamage ?? loaded?.damage ?? 0;
    const isDamaged = loaded !== null && loaded.damage > known;
    // A lower revision or less damage: an older copy of the data was put in its place, and that is the truth now.
    if (loaded && (loaded.damage !== known || loaded.rev < since)) {
      // Forgotten before the request, so that what others write meanwhile counts.
      this.copy.forgetRevisions();
      askedAt = Date.now();
      loaded = await this.#backend.load({ parts: 0 });
    }
    // Where the page already has whole histories, their ends alone don't tell what was deleted.
    if (!loaded || (this.outbox.isOpen && !(await this.histories.completeSnapshot(loaded)))) return false;
    if (isDamaged) this.#giveBack(loaded);
    const changed = this.#absorb(loaded, askedAt);
    if (this.outbox.isOpen) this.outbox.replay();
    else this.outbox.open();
    this.#announce(changed);
    this.histories.resume();
    return true;
  }

  /** Puts what was loaded into the copy, and what is staged on top; returns the parts that changed. */
  #absorb(loaded: LoadedStore, askedAt: number): string[] {
    this.#firstLoad.resolve();
    this.#knownDamage = loaded.damage;
    const standing = (part: string) => {
      const [above, name] = splitPart(part);
      const text = loaded.parts[above]?.[name];
      // What isn't among the news is as it was.
      return text === undefined && !loaded.whole ? this.copy.parts.get(part) : text;
    };
    this.outbox.giveWay(standing, askedAt);
    this.outbox.takeOver(standing, askedAt);
    if (loaded.whole) this.outbox.mergeBlind(loaded.parts);
    return this.copy.takeSnapshot(loaded, this.outbox.heldBack());
  }

  /** Sends what the server has lost to damage and this page still has. */
  #giveBack(loaded: LoadedStore) {
    const lost = [...this.copy.missingIn(loaded), ...this.copy.withPicturesMissingIn(loaded)];
    this.outbox.giveBack(Object.fromEntries(lost.map((part) => [part, this.copy.parts.get(part)!])));
  }

  /** All values as the server has them; null while the page lacks some, or has changes that the server lacks. */
  confirmed(): ConfirmedState | null {
    const { parts, revision, cut } = this.copy;
    if (!this.outbox.isOpen || revision === 0 || this.outbox.hasChanges()) return null;
    return { parts, revision, damage: this.#knownDamage ?? 0, isCut: cut.size > 0 };
  }

  /** To be called when the page is shown again: while a device sleeps, its live stream can end without an event. */
  catchUp() {
    if (this.outbox.isOpen) void this.refresh();
  }

  /** Saves what was changed until now. Completes when the server has it, has refused it, or can't be reached. */
  async saveNow() {
    // Nothing is sent before the first load.
    if (!this.outbox.isOpen) await this.refresh();
    await this.outbox.flush();
  }
}
