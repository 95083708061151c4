import { changesTo, changesToText, NEVER_THERE, partAbove, valueKeyOf } from '../../../common/parts.ts';
import type { StoreMessage, StorePatch } from '../../../common/protocol.ts';
import { port } from '../../base/port.ts';
import type { LoadedStore, StoreBackend } from './backend.ts';
import { createCopy } from './copy.ts';
import { DATA_KEYS, isDataKey } from './keys.ts';
import { createLocalMembers, type LocalStore } from './local.ts';
import { createOutbox } from './outbox.ts';
import { additionsTo, createStaging } from './staging.ts';

const RETRY_DELAYS_MS = [2000, 5000, 10_000];

export type RemoteChange = (keys: string[], patch: StorePatch) => void;

/** What the store is built on; the page gives its own, tests give theirs. */
export interface StoreNeeds {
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
export function createStore({ clientId, backend, storage, listen, saveFailed }: StoreNeeds) {
  const staging = createStaging(storage);
  const outbox = createOutbox(backend, staging, clientId, {
    accepted: (patch, outcome) => announce(copy.confirm(patch, outcome)),
    refused({ code, message, status }) {
      saveFailed({ code, message: message || `HTTP ${status}` });
      console.warn(`[Store] 保存被服务端拒绝：${message || status}`);
    },
    loadFirst: () => void refresh(),
    basesOf: (part, text) => copy.basesOf(part, text),
  });
  const copy = createCopy(outbox.held);
  const partsChanged = port<[parts: string[]]>('[Store] 变更回调出错');
  const remoteChange = port<Parameters<RemoteChange>>('[Store] 变更回调出错');
  const memoryChange = port<[]>('[Store] 记忆刷新出错');

  let booted: Promise<void> | undefined;
  let failedStart = false;
  /** How often damage had cost the server data when this page loaded it. */
  let knownDamage: number | undefined;
  let listening = false;
  /** Beginnings that were asked for and weren't there. */
  const missed = new Set<string>();
  /** By value, the parts that it had when it was read without them. */
  const givenInPart = new Map<string, ReadonlySet<string>>();
  let fillsUp: 'later' | 'now' | 'again' = 'later';

  function announce(changed: string[]) {
    if (changed.length === 0) return;
    const keys = [...new Set(changed.map(valueKeyOf))];
    console.log(`[Store] 收到其它设备的改动：${keys.length} 项`);
    partsChanged.call(changed);
    // Putting a long list together takes a while, and hardly anybody asks for it.
    const patch: StorePatch = {};
    for (const key of keys) Object.defineProperty(patch, key, { enumerable: true, get: () => store.getItem(key) });
    remoteChange.call(keys, patch);
  }

  /** Lays what was loaded and what the server has yet to see over the copy; returns the parts that changed. */
  function absorb(loaded: LoadedStore): string[] {
    knownDamage = loaded.damage;
    if (loaded.whole) fillFromBlind(loaded.data);
    const isOurs = outbox.held();
    const unsent = Object.fromEntries(Object.entries(staging.patch()).filter(([part]) => !isOurs(part)));
    return copy.takeSnapshot(loaded, unsent);
  }

  /** Changes made before any load succeeded may rest on defaults: they add what is missing and replace nothing. */
  function fillFromBlind(data: StorePatch) {
    // What an earlier page could not deliver is on its way there.
    const known = { ...data, ...staging.patch() };
    const earlier = additionsTo(known, staging.blind());
    staging.setBlind({});
    staging.stage(earlier, copy.basesOf);
    if (outbox.isOpen() || !failedStart) return;
    const held = outbox.withdraw();
    const kept = additionsTo({ ...known, ...earlier }, held);
    staging.stage(kept, copy.basesOf);
    const dropped = Object.keys(held).length - Object.keys(kept).length;
    if (dropped > 0) console.warn(`[Store] 服务恢复后丢弃了 ${dropped} 项空缓存期间的本页改动`);
  }

  /**
   * Loads in the background and tells the listeners what changed. Completes with whether the
   * server answered. Every call loads anew: an answer that was asked for before a connection
   * stood may lack what was written in between.
   */
  async function refresh(): Promise<boolean> {
    const since = copy.revision();
    let loaded = await backend.load({ since });
    const known = knownDamage ?? loaded?.damage ?? 0;
    const isDamaged = loaded !== null && loaded.damage > known;
    // A server that has gone back in time holds restored data, and that is the truth now.
    if (loaded && (loaded.damage !== known || loaded.rev < since)) {
      // Before the question, so that what others write meanwhile counts.
      copy.forgetRevisions();
      loaded = await backend.load({ since: 0 });
    }
    if (!loaded || !(await loadRests(loaded))) return false;
    if (isDamaged) giveBack(loaded.data);
    const changed = absorb(loaded);
    if (outbox.isOpen()) outbox.replay();
    else outbox.open();
    announce(changed);
    if (fillsUp === 'again') void fillUp();
    return true;
  }

  /** Sends what damage has cost the server and this page still has, unless it was deleted meanwhile. */
  function giveBack(data: StorePatch) {
    staging.stage(Object.fromEntries(copy.missingIn(data).map((part) => [part, copy.parts.get(part)!])), () => [
      NEVER_THERE,
    ]);
  }

  /** A page that has read its lists needs them whole. */
  async function loadRests({ data, cut }: LoadedStore): Promise<boolean> {
    for (const list of cut.splice(0)) {
      const rest = await backend.load({ below: list });
      if (!rest) return false;
      Object.assign(data, rest.data);
    }
    return true;
  }

  /** Gets the beginnings of long lists while nobody waits for them, so that they are there without the server, too. */
  async function fillUp() {
    if (fillsUp === 'now') return;
    fillsUp = 'now';
    for (const list of copy.cut) {
      const rest = await backend.load({ below: list });
      if (!rest) break;
      takeRest(list, rest.data);
    }
    fillsUp = 'again';
  }

  function takeRest(list: string, data: StorePatch) {
    const came = copy.cut.has(list) ? copy.takeRest(list, data) : [];
    // Whoever took the end for the whole would delete the beginning with their next save.
    if (missed.delete(list)) partsChanged.call(came);
  }

  /** For whoever needs all of a list now. Without the server they have to do with its end. */
  function complete(list: string) {
    if (!copy.cut.has(list)) return;
    const rest = backend.loadNow({ below: list });
    if (rest) takeRest(list, rest.data);
    else missed.add(list);
  }

  /** The same for a value. What is given without its beginnings is noted, with what it holds. */
  function completeValue(key: string) {
    const isInside = (part: string) => valueKeyOf(part) === key;
    for (const list of copy.cut) if (isInside(list)) complete(list);
    if ([...copy.cut].some(isInside)) givenInPart.set(key, new Set([...copy.parts.keys()].filter(isInside)));
    else givenInPart.delete(key);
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
    if (message.parts) announce(copy.takeWrite(message.data, message.rev ?? 0));
    else void refresh();
  }

  function write(patch: StorePatch, key: string, text?: string) {
    copy.write(patch, key, text);
    if (isDataKey(key)) for (const [part, value] of Object.entries(patch)) outbox.write(part, value);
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
        const loaded = backend.loadNow({ since: 0 });
        if (loaded) {
          absorb(loaded);
          outbox.open();
        } else {
          failedStart = true;
          retryLater(RETRY_DELAYS_MS);
        }
      }
      return booted;
    },
    isBooted: () => booted !== undefined,

    getItem(key: string): string | null {
      completeValue(key);
      return copy.text(key);
    },
    setItem(key: string, value: unknown) {
      const text = String(value);
      const given = givenInPart.get(key);
      if (!given) completeValue(key);
      // Nobody deletes what they haven't seen.
      const changes = Object.entries(changesToText(copy.parts, key, text)).filter(
        ([part, to]) => to !== null || !given || given.has(part),
      );
      write(Object.fromEntries(changes), key, given ? undefined : text);
    },
    removeItem(key: string) {
      write(changesToText(copy.parts, key, null), key);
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
    snapshot(): Record<string, string> {
      const keys = [...copy.parts.keys()].filter((part) => !partAbove(part));
      return Object.fromEntries(keys.map((key) => [key, store.getItem(key) as string]));
    },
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
    /** The same values in parts, for whoever keeps thousands of records. */
    parts: {
      /** The JSON of a part, except what `leaveOut` names; null when there is none. */
      read: (part: string, leaveOut?: string) => copy.parts.read(part, leaveOut),
      /** The parts right below, in order; of a long list maybe only the last. */
      below: (part: string) => copy.parts.below(part),
      complete,
      /** Writes what differs. `json` writes out what isn't taken apart. */
      write(part: string, value: unknown, json?: (value: any) => string) {
        const patch = changesTo(copy.parts, part, value, json);
        if (Object.keys(patch).length > 0) write(patch, valueKeyOf(part));
      },
      /** Another page has changed these parts. */
      changed: partsChanged,
    },
    /** The persona's memory has changed elsewhere, or may have while the page was cut off. */
    memoryChange,
    fillUp,
    /** To be called when the person comes back: while a device sleeps, its live stream can die without a word. */
    catchUp() {
      if (outbox.isOpen()) void refresh();
    },
    /** To be called while the page goes away. */
    leave() {
      if (outbox.isOpen()) return outbox.leave();
      const held = outbox.withdraw();
      const earlier = staging.blind();
      staging.setBlind({ ...earlier, ...held });
    },
  };
}

export type Store = ReturnType<typeof createStore>['store'];
