import type { StorePatch } from '../../../common/protocol.ts';
import { isDataKey } from './keys.ts';

/**
 * This page's copy of the values, and how new each of them is.
 *
 * Answers, messages and snapshots arrive in any order. The server numbers its writes, so the
 * copy takes a value only when it is no older than the one it has. What the page itself has
 * written stands until the server has answered (`isOurs`); what others wrote meanwhile is
 * remembered, in case it turns out to be the later word.
 */
export function createCopy(isOurs: (key: string) => boolean) {
  const values = new Map<string, string>();
  /** The write that each value stems from. */
  const revs = new Map<string, number>();
  const remembered = new Map<string, { value: string | null; rev: number }>();
  /** Every write up to this one has been heard of. */
  let complete = 0;
  /** The newest snapshot: a key without a number didn't exist in it. */
  let snapshotRev = 0;

  /** Sets the values as they are; returns the keys that changed. */
  function put(patch: StorePatch): string[] {
    return Object.entries(patch)
      .filter(([key, value]) => {
        if (value === null) return values.delete(key);
        if (values.get(key) === value) return false;
        values.set(key, value);
        return true;
      })
      .map(([key]) => key);
  }

  function remember(key: string, value: string | null, rev: number) {
    if (rev >= (remembered.get(key)?.rev ?? 0)) remembered.set(key, { value, rev });
  }

  /** Takes what the server says of revision `rev`; returns the keys that changed. */
  function take(patch: StorePatch, rev: number): string[] {
    const newer: StorePatch = {};
    for (const [key, value] of Object.entries(patch)) {
      if (isOurs(key)) {
        remember(key, value, rev);
      } else if (rev >= (revs.get(key) ?? snapshotRev)) {
        revs.set(key, rev);
        newer[key] = value;
      }
    }
    for (const [key, theirs] of remembered) {
      if (isOurs(key)) continue;
      remembered.delete(key);
      if (theirs.rev <= (revs.get(key) ?? 0)) continue;
      revs.set(key, theirs.rev);
      newer[key] = theirs.value;
    }
    return put(newer);
  }

  return {
    values,

    /** The revision up to which nothing is missing. */
    revision: () => complete,

    /** Takes one write of another page, or one that the server has just confirmed. */
    takeWrite(patch: StorePatch, rev: number): string[] {
      const changed = take(patch, rev);
      if (rev === complete + 1) complete = rev;
      return changed;
    },

    /**
     * Takes a complete snapshot: what it lacks is gone. `unsent` are staged values that the
     * server has yet to see; they are shown until it has decided.
     */
    takeSnapshot(data: Record<string, string>, rev: number, knownWhenAsked: number, unsent: StorePatch): string[] {
      // A server that has gone back in time holds restored data, and that is the truth now.
      if (rev < knownWhenAsked) {
        revs.clear();
        remembered.clear();
        complete = snapshotRev = 0;
      }
      const patch: StorePatch = {};
      for (const key of values.keys()) if (isDataKey(key) && !(key in unsent)) patch[key] = null;
      for (const [key, value] of Object.entries(data)) if (typeof value === 'string' && !(key in unsent)) patch[key] = value;
      const changed = [...take(patch, rev), ...put(unsent)];
      for (const key of Object.keys(unsent)) {
        revs.delete(key);
        remember(key, data[key] ?? null, rev);
      }
      complete = Math.max(complete, rev);
      snapshotRev = Math.max(snapshotRev, rev);
      return changed;
    },
  };
}

export type Copy = ReturnType<typeof createCopy>;
