import type { StoreMessage, StorePatch } from '../../../common/protocol.ts';
import { port } from '../../base/port.ts';
import type { LoadedStore, StoreBackend } from './backend.ts';
import { createCopy } from './copy.ts';
import { fillGaps } from './fill-gaps.ts';
import { DATA_KEYS, isDataKey } from './keys.ts';
import { createLocalMembers, type LocalStore } from './local.ts';
import { createOutbox } from './outbox.ts';
import { createStaging } from './staging.ts';

const RETRY_DELAYS_MS = [2000, 5000, 10_000];

export type RemoteChange = (keys: string[], patch: StorePatch) => void;

/** What the store is built on; the page gives its own, tests give theirs. */
export interface StoreParts {
  clientId: string;
  backend: StoreBackend;
  storage: LocalStore;
  /** Starts listening for changes made elsewhere. */
  listen(connected: () => void, received: (message: StoreMessage) => void, cutOff: () => void): void;
  /** Tells the page that a change was not saved. */
  saveFailed(detail: { code: string; message: string }): void;
}

/**
 * The one road by which values are kept: texts under fixed keys, read without waiting from a
 * full copy, written behind to the server, which is their authority.
 */
export function createStore({ clientId, backend, storage, listen, saveFailed }: StoreParts) {
  const staging = createStaging(storage, (key) => copy.baseOf(key));
  const outbox = createOutbox(backend, staging, clientId, {
    accepted(patch, rev, isOwn) {
      const { changed, lost } = copy.confirm(patch, rev, isOwn);
      announce(changed, patch);
      rejoin(lost);
    },
    refused({ code, message, status }) {
      saveFailed({ code, message: message || `HTTP ${status}` });
      console.warn(`[Store] 保存被服务端拒绝：${message || status}`);
    },
    loadFirst: () => void refresh(),
  });
  const copy = createCopy(outbox.holds);
  const remoteChange = port<Parameters<RemoteChange>>('[Store] 变更回调出错');
  const memoryChange = port<[]>('[Store] 记忆刷新出错');

  let booted: Promise<void> | undefined;
  let failedStart = false;
  let listening = false;

  function announce(keys: string[], patch: StorePatch) {
    if (keys.length === 0) return;
    console.log(`[Store] 收到其它设备的改动：${keys.length} 项`);
    remoteChange.call(keys, patch);
  }

  /** Two pages have written at the same time, and this one came last: the records of the other come back. */
  function rejoin(lost: StorePatch) {
    const ours = Object.fromEntries(Object.keys(lost).map((key) => [key, copy.values.get(key) ?? null]));
    const joined = fillGaps(ours, lost);
    if (Object.keys(joined).length === 0) return;
    for (const [key, text] of Object.entries(joined)) store.setItem(key, text);
    announce(Object.keys(joined), joined);
    outbox.flush();
  }

  const question = () => ({ saves: staging.saves().map((save) => save.id).filter(Boolean), rev: copy.revision() });

  /** Lays a loaded snapshot and what the server has yet to see over the copy; returns the keys that changed. */
  function absorb({ data, rev, accepted, writes }: LoadedStore, knownWhenAsked: number): string[] {
    staging.forget(accepted);
    if (!data) return [];
    joinOthers(data, writes);
    fillFromBlind(data);
    const unsent = Object.fromEntries(Object.entries(staging.patch()).filter(([key]) => !outbox.holds(key)));
    staging.takeOver(Object.keys(unsent));
    return copy.takeSnapshot(data, rev, knownWhenAsked, unsent);
  }

  /** What others have written since a value was staged stands, and only gets the records that it lacks. */
  function joinOthers(data: Record<string, string>, writes: LoadedStore['writes']) {
    const outdated = staging.outdated(writes);
    const theirs = Object.fromEntries(Object.keys(outdated).map((key) => [key, data[key] ?? null]));
    outbox.stage({ ...theirs, ...fillGaps(theirs, outdated) });
  }

  /** Changes made before any load succeeded may rest on defaults: they add what is missing and replace nothing. */
  function fillFromBlind(data: Record<string, string>) {
    // What an earlier page could not deliver is on its way there.
    const known = { ...data, ...staging.patch() };
    const earlier = fillGaps(known, staging.blind());
    staging.setBlind({});
    outbox.stage(earlier);
    if (outbox.isOpen() || !failedStart) return;
    const held = outbox.withdraw();
    const kept = fillGaps({ ...known, ...earlier }, held);
    outbox.stage(kept);
    const dropped = Object.keys(held).length - Object.keys(kept).length;
    if (dropped > 0) console.warn(`[Store] 服务恢复后丢弃了 ${dropped} 项空缓存期间的本页改动`);
  }

  /**
   * Loads in the background and tells the listeners what changed. Completes with whether the
   * server answered. Every call loads anew: an answer that was asked for before a connection
   * stood may lack what was written in between.
   */
  async function refresh(): Promise<boolean> {
    const asked = question();
    const loaded = await backend.load(asked);
    if (!loaded) return false;
    const changed = absorb(loaded, asked.rev);
    if (outbox.isOpen()) outbox.replay();
    else outbox.open();
    announce(changed, Object.fromEntries(changed.map((key) => [key, copy.values.get(key) ?? null])));
    return true;
  }

  function retryLater([delay, ...later]: readonly number[]) {
    if (delay === undefined) return;
    setTimeout(async () => {
      if (!outbox.isOpen() && !(await refresh())) retryLater(later);
    }, delay);
  }

  function received(message: StoreMessage) {
    if (message.type === 'memory-change') memoryChange.call();
    if (message.type !== 'store-change' || !message.data || message.from === clientId) return;
    announce(copy.takeWrite(message.data, message.rev ?? 0), message.data);
  }

  const store = {
    /**
     * Fills the copy, once for all callers; the page waits for the answer, so that whoever
     * comes after can read at once. Never fails: without a server the copy stays empty and
     * writes are held until a later load has succeeded.
     */
    bootstrap(): Promise<void> {
      if (!booted) {
        booted = Promise.resolve();
        const loaded = backend.loadNow(question());
        if (loaded) {
          absorb(loaded, 0);
          outbox.open();
        } else {
          failedStart = true;
          retryLater(RETRY_DELAYS_MS);
        }
      }
      return booted;
    },
    isBooted: () => booted !== undefined,

    getItem: (key: string): string | null => copy.values.get(key) ?? null,
    setItem(key: string, value: unknown) {
      const text = String(value);
      copy.write(key, text);
      if (isDataKey(key)) outbox.write(key, text);
    },
    removeItem(key: string) {
      copy.write(key, null);
      if (isDataKey(key)) outbox.write(key, null);
    },

    /** Calls `onChange` with the keys that another page has changed and the whole change. */
    subscribeRemote(onChange?: RemoteChange): () => void {
      const leave = typeof onChange === 'function' ? remoteChange.add(onChange) : () => {};
      if (!listening) {
        listening = true;
        try {
          listen(() => void refresh().then((loaded) => loaded && memoryChange.call()), received, outbox.cutOff);
        } catch (error) {
          console.warn('[Store] 实时同步连接失败（不影响本地读写）', error);
        }
      }
      return leave;
    },

    clientId: () => clientId,
    snapshot: (): Record<string, string> => Object.fromEntries(copy.values),
    isDataKey,
    DATA_KEYS,

    ...createLocalMembers(storage),

    /** Sends waiting changes without waiting for the window to end. */
    _flush: outbox.flush,
    /** One load now, if none has succeeded yet; completes with whether this one did. */
    _loadRetryNow: async (): Promise<boolean> => !outbox.isOpen() && refresh(),
  };

  return {
    store,
    /** The persona's memory has changed elsewhere, or may have while the page was cut off. */
    memoryChange,
    /** To be called when the person comes back: while a device sleeps, its live stream can die without a word. */
    catchUp() {
      if (outbox.isOpen()) void refresh();
    },
    /** To be called while the page goes away. */
    leave() {
      if (outbox.isOpen()) return outbox.leave();
      const held = outbox.withdraw();
      const texts = Object.fromEntries(Object.entries(held).filter((entry): entry is [string, string] => entry[1] !== null));
      staging.setBlind({ ...held, ...fillGaps(texts, staging.blind()) });
    },
  };
}

export type Store = ReturnType<typeof createStore>['store'];
