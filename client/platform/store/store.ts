import {
  changesTo,
  changesToText,
  isWhole,
  NEVER_THERE,
  partAbove,
  Parts,
  partsIn,
  valueKeyOf,
} from '../../../common/parts.ts';
import type { PartTree, StoreMessage, StorePatch } from '../../../common/protocol/store.ts';
import { port } from '../../base/port.ts';
import type { LoadedStore, StoreBackend } from './backend.ts';
import { createCopy } from './copy.ts';
import { createHistories } from './histories.ts';
import { createHold } from './hold.ts';
import { DATA_KEYS, isDataKey } from './keys.ts';
import { createLocalMembers, type LocalStore } from './local.ts';
import { createOutbox } from './outbox.ts';
import { additionsTo, createStaging } from './staging.ts';

const RETRY_DELAYS_MS = [2000, 5000, 10_000];

/** Whether an older version has staged this: a whole value that belongs in parts. */
const isOldStage = ([part, text]: [string, string | null]) =>
  isWhole(part, text) && changesToText(new Parts(), part, text)[part] !== text;

export type RemoteChange = (keys: string[], patch: StorePatch) => void;

export interface StoreNeeds {
  clientId: string;
  backend: StoreBackend;
  storage: LocalStore;
  /** Opens the live stream of what other pages write. */
  listen(connected: () => void, received: (message: StoreMessage) => void, cutOff: () => void): void;
  /** Tells the user that a change was not saved. */
  saveFailed(detail: { code: string; message: string }): void;
}

/** Texts under fixed keys: read from a copy in memory, written behind to the server. See README.md. */
export function createStore({ clientId, backend, storage: browser, listen, saveFailed }: StoreNeeds) {
  const hold = createHold(browser);
  const { storage } = hold;
  const staging = createStaging(storage);
  const outbox = createOutbox(backend, staging, hold, clientId, {
    accepted(patch, outcome) {
      // What has become of a whole value in parts, only the server knows.
      if (Object.entries(patch).some(([part, text]) => isWhole(part, text))) void refresh();
      else announce(copy.confirm(patch, outcome));
    },
    refused({ code, message, status }) {
      saveFailed({ code, message: message || `HTTP ${status}` });
      console.warn(`[Store] 保存被服务端拒绝：${message || status}`);
    },
    loadFirst: refresh,
    basesOf: (part, text) => copy.basesOf(part, text),
  });
  const copy = createCopy(outbox.dirty);
  const histories = createHistories(backend, copy);
  const partsChanged = port<[parts: string[]]>('[Store] 变更回调出错');
  const remoteChange = port<Parameters<RemoteChange>>('[Store] 变更回调出错');
  let plugInListeners = 0;
  const memoryChange = port<[]>('[Store] 记忆刷新出错');

  let tellLoaded = () => {};
  const whenLoaded = new Promise<void>((loaded) => (tellLoaded = loaded));
  let booted: Promise<void> | undefined;
  let isStarted = false;
  let failedStart = false;
  /** How often damage had cost the server data when this page last loaded. */
  let knownDamage: number | undefined;
  let listening = false;
  /** By value that a plug-in has read without its earlier messages: the parts that it has seen. */
  const seenInPart = new Map<string, ReadonlySet<string>>();

  function announce(changed: string[]) {
    if (changed.length === 0) return;
    const keys = [...new Set(changed.map(valueKeyOf))];
    console.log(`[Store] 收到其它设备的改动：${keys.length} 项`);
    partsChanged.call(changed);
    if (plugInListeners === 0) return;
    // Plug-ins can't wait for whole values.
    histories.completeNow();
    // Lazy: putting a long list together takes a while, and few read the texts.
    const patch: StorePatch = {};
    for (const key of keys) Object.defineProperty(patch, key, { enumerable: true, get: () => copy.text(key) });
    remoteChange.call(keys, patch);
  }

  function addPlugInListener(onChange: RemoteChange): () => void {
    const leave = remoteChange.add(onChange);
    plugInListeners += 1;
    let isThere = true;
    return () => {
      if (isThere) plugInListeners -= 1;
      isThere = false;
      leave();
    };
  }

  async function start() {
    const loaded = await backend.load({ parts: 0 });
    if (!isStarted) startFrom(loaded);
  }

  /** A plug-in that uses the store during the first load gets values all the same. */
  function startNow() {
    if (booted && !isStarted) startFrom(backend.loadNow({ parts: 0 }));
  }

  function startFrom(loaded: LoadedStore | null) {
    isStarted = true;
    if (loaded) {
      absorb(loaded);
      outbox.open();
    } else {
      failedStart = true;
      retryLater(RETRY_DELAYS_MS);
    }
  }

  /** Lays what was loaded, and over it what is staged, over the copy; returns the parts that changed. */
  function absorb(loaded: LoadedStore): string[] {
    tellLoaded();
    knownDamage = loaded.damage;
    if (loaded.whole) mergeBlind(loaded.parts);
    const isDirty = outbox.dirty();
    const staged = Object.entries(staging.patch()).filter((entry) => !isDirty(entry[0]) && !isOldStage(entry));
    return copy.takeSnapshot(loaded, Object.fromEntries(staged));
  }

  /** Blind changes may rest on defaults, so they only add what the server lacks. */
  function mergeBlind(tree: PartTree) {
    const earlier = staging.blind();
    const held = failedStart && !outbox.isOpen() ? outbox.withdraw() : {};
    if (Object.keys(earlier).length + Object.keys(held).length === 0) return;
    // What an earlier page has staged is on its way to the server.
    const known = { ...Object.fromEntries(partsIn(tree)), ...staging.patch() };
    const added = additionsTo(known, earlier);
    staging.setBlind({});
    staging.stage(added, copy.basesOf);
    const kept = additionsTo({ ...known, ...added }, held);
    staging.stage(kept, copy.basesOf);
    const dropped = Object.keys(held).length - Object.keys(kept).length;
    if (dropped > 0) console.warn(`[Store] 服务恢复后丢弃了 ${dropped} 项空缓存期间的本页改动`);
  }

  /**
   * Loads in the background and tells the listeners what changed. Completes with whether the server
   * answered. Concurrent calls don't share an answer: one that was asked for before the live stream
   * stood may lack what was written in between.
   */
  async function refresh(): Promise<boolean> {
    await booted;
    const since = copy.revision();
    let loaded = await backend.load({ parts: since });
    const known = knownDamage ?? loaded?.damage ?? 0;
    const isDamaged = loaded !== null && loaded.damage > known;
    // A lower revision or less damage: an older copy of the data was put in its place, and that is the truth now.
    if (loaded && (loaded.damage !== known || loaded.rev < since)) {
      // Before the request, so that what others write meanwhile counts.
      copy.forgetRevisions();
      loaded = await backend.load({ parts: 0 });
    }
    // Next to histories that the page has, the ends alone don't tell what was deleted.
    if (!loaded || (outbox.isOpen() && !(await histories.completeSnapshot(loaded)))) return false;
    if (isDamaged) giveBack(loaded.parts);
    const changed = absorb(loaded);
    if (outbox.isOpen()) outbox.replay();
    else outbox.open();
    announce(changed);
    histories.resume();
    return true;
  }

  /** Sends what damage has cost the server and this page still has, unless it was deleted meanwhile. */
  function giveBack(tree: PartTree) {
    const lost = copy.missingIn(tree).map((part) => [part, copy.parts.get(part)!]);
    staging.stage(Object.fromEntries(lost), () => [NEVER_THERE]);
  }

  /** Makes a value whole for a plug-in. Without the server, notes how much of it the plug-in gets to see. */
  function completeValue(key: string) {
    startNow();
    if (histories.isMissingIn(key)) histories.completeNow();
    if (histories.isMissingIn(key))
      seenInPart.set(key, new Set([...copy.parts.keys()].filter((part) => valueKeyOf(part) === key)));
    else seenInPart.delete(key);
  }

  function retryLater([delay, ...later]: readonly number[]) {
    if (delay === undefined) return;
    setTimeout(async () => {
      if (!outbox.isOpen() && !(await refresh())) retryLater(later);
    }, delay);
  }

  function received(message: StoreMessage) {
    // Tabs share one stream, so a page hears of its own changes too.
    if (message.from === clientId) return;
    if (message.type === 'memory-change') memoryChange.call();
    if (message.type !== 'store-change' || !message.data) return;
    if (message.parts) announce(copy.takeWrite(message.data, message.rev ?? 0));
    else void refresh();
  }

  function write(patch: StorePatch, key: string, text?: string) {
    copy.write(patch, key, text);
    if (isDataKey(key)) for (const [part, value] of Object.entries(patch)) outbox.write(part, value);
  }

  const store = {
    /**
     * Fills the copy, once for all callers. Never rejects: without a server the copy stays empty,
     * and writes are held until a later load has succeeded.
     */
    bootstrap: (): Promise<void> => (booted ??= start()),
    isBooted: () => booted !== undefined,

    getItem(key: string): string | null {
      completeValue(key);
      return copy.text(key);
    },
    setItem(key: string, value: unknown) {
      const text = String(value);
      const seen = seenInPart.get(key);
      if (!seen) completeValue(key);
      // A plug-in that was given a part of the value deletes nothing outside it.
      const changes = Object.entries(changesToText(copy.parts, key, text)).filter(
        ([part, to]) => to !== null || !seen || seen.has(part),
      );
      write(Object.fromEntries(changes), key, seen ? undefined : text);
    },
    removeItem(key: string) {
      startNow();
      write(changesToText(copy.parts, key, null), key);
    },

    /** Calls `onChange` with the keys that another page has changed and the whole change. */
    subscribeRemote(onChange?: RemoteChange): () => void {
      const leave = typeof onChange === 'function' ? addPlugInListener(onChange) : () => {};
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
      startNow();
      const keys = [...copy.parts.keys()].filter((part) => !partAbove(part));
      return Object.fromEntries(keys.map((key) => [key, store.getItem(key) as string]));
    },
    isDataKey,
    DATA_KEYS,

    ...createLocalMembers(storage),

    /** Sends pending changes without waiting for the window to end. */
    _flush: outbox.flush,
    /** One load now, if none has succeeded yet; completes with whether this one did. */
    _loadRetryNow: async (): Promise<boolean> => !outbox.isOpen() && refresh(),
  };

  return {
    store,
    /** The same values in parts, for lists of thousands of records. Reading them never does I/O. */
    parts: {
      /** The JSON of a part, except what `leaveOut` names; null when there is none. */
      read: (part: string, leaveOut?: string) => copy.parts.read(part, leaveOut),
      /** The parts right below, in order; of a long history maybe only the last. */
      below: (part: string) => copy.parts.below(part),
      /** Writes what differs. `json` writes out what isn't taken apart. */
      write(part: string, value: unknown, json?: (value: any) => string) {
        const patch = changesTo(copy.parts, part, value, json);
        if (Object.keys(patch).length > 0) write(patch, valueKeyOf(part));
      },
      /** Completes when all of a history is here, or when the server doesn't answer. */
      loadHistory: histories.load,
      loadHistoryNow: histories.loadNow,
      /** The earlier messages of these histories have come. */
      historiesArrived: histories.arrived,
      /** Another page has changed these parts. */
      changed: partsChanged,
    },
    /** The persona's memory has changed elsewhere, or may have while the page was cut off. */
    memoryChange,
    /** The first load that the server has answered, however late. */
    whenLoaded,
    /** Saves what was changed until now. Completes when the server has it, has refused it, or can't be reached. */
    async saveNow() {
      // Without a first load nothing is sent.
      if (!outbox.isOpen()) await refresh();
      await outbox.flushed();
    },
    /** Saves nothing any more, until the returned function is called. */
    holdWrites() {
      hold.begin();
      return () => {
        hold.end();
        outbox.flush();
      };
    },
    /** For what is saved elsewhere than here. */
    mayWrite: hold.over,
    fillUp: histories.fillUp,
    /** Makes the whole copy complete, in one blocking request: for plug-ins, which read records without waiting. */
    completeNow() {
      startNow();
      histories.completeNow();
    },
    /** To be called when the page is shown again: while a device sleeps, its live stream can end without an event. */
    catchUp() {
      if (outbox.isOpen()) void refresh();
    },
    /** To be called while the page is being closed. */
    leave() {
      if (outbox.isOpen()) return outbox.leave();
      const held = outbox.withdraw();
      const earlier = staging.blind();
      staging.setBlind({ ...earlier, ...held });
    },
  };
}

export type Store = ReturnType<typeof createStore>['store'];
