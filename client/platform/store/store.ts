import { changesToText, partAbove, valueKeyOf } from '../../../common/parts.ts';
import type { StorePatch } from '../../../common/protocol/store.ts';
import { DATA_KEYS, isDataKey } from './keys.ts';
import { createLocalMembers } from './local.ts';
import type { SyncedParts } from './synced-parts.ts';

type RemoteChange = (keys: string[], patch: StorePatch) => void;

/**
 * Gives the values as whole texts under fixed keys, also to plug-ins. Those read without waiting, so what isn't here
 * yet is fetched while the page stands still.
 */
export function createStore(parts: SyncedParts) {
  const { copy, histories, outbox } = parts;
  /** For each value that was read without its earlier messages, the parts that the reader has seen. */
  const seenInPart = new Map<string, ReadonlySet<string>>();
  const tellers = new WeakMap<RemoteChange, (changed: string[]) => void>();

  /** Makes a value whole. Without the server, notes how much of it the reader gets to see. */
  function completeValue(key: string) {
    parts.startNow();
    if (histories.isMissingIn(key)) histories.completeNow();
    if (histories.isMissingIn(key))
      seenInPart.set(key, new Set([...copy.parts.keys()].filter((part) => valueKeyOf(part) === key)));
    else seenInPart.delete(key);
  }

  function getItem(key: string): string | null {
    completeValue(key);
    return copy.text(key);
  }

  function setItem(key: string, value: unknown) {
    const text = String(value);
    const seen = seenInPart.get(key);
    if (!seen) completeValue(key);
    // A plug-in that was given a part of the value deletes nothing outside it.
    const changes = Object.entries(changesToText(copy.parts, key, text)).filter(
      ([part, to]) => to !== null || !seen || seen.has(part),
    );
    parts.writePatch(Object.fromEntries(changes), key, seen ? undefined : text);
  }

  function tellerFor(onChange: RemoteChange) {
    return (changed: string[]) => {
      const keys = [...new Set(changed.map(valueKeyOf))];
      // Computed only when asked for: putting a long list together takes a while, and few read the texts.
      const patch: StorePatch = {};
      for (const key of keys) Object.defineProperty(patch, key, { enumerable: true, get: () => getItem(key) });
      onChange(keys, patch);
    };
  }

  return {
    /** Loads the values. Without a server there are none, and writes are held until a later load has succeeded. */
    bootstrap: () => parts.start(),
    isBooted: () => parts.isStarted,

    getItem,
    setItem,
    removeItem(key: string) {
      parts.startNow();
      parts.writePatch(changesToText(copy.parts, key, null), key);
    },

    /** Calls `onChange` with the keys that another page has changed and the whole change. */
    subscribeRemote(onChange?: RemoteChange): () => void {
      parts.listen();
      if (typeof onChange !== 'function') return () => {};
      const tell = tellers.get(onChange) ?? tellerFor(onChange);
      tellers.set(onChange, tell);
      return parts.changed.add(tell);
    },

    clientId: () => parts.clientId,
    snapshot(): Record<string, string> {
      parts.startNow();
      const keys = [...copy.parts.keys()].filter((part) => !partAbove(part));
      return Object.fromEntries(keys.map((key) => [key, getItem(key) as string]));
    },
    isDataKey,
    DATA_KEYS,

    ...createLocalMembers(outbox.storage),

    /** Sends pending changes without waiting for the window to end. */
    _flush: () => void outbox.flush(),
    /** Loads now, if no load has succeeded yet; completes with whether this one did. */
    _loadRetryNow: async (): Promise<boolean> => !outbox.isOpen && parts.refresh(),
  };
}

export type Store = ReturnType<typeof createStore>;
