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
  /** What the server held, as far as this page knew, when the page wrote its own value. */
  const replacing = new Map<string, string | null>();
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

  /** Takes one write of another page. */
  function takeWrite(patch: StorePatch, rev: number): string[] {
    const changed = take(patch, rev);
    if (rev === complete + 1) complete = rev;
    return changed;
  }

  return {
    values,

    /** The revision up to which nothing is missing. */
    revision: () => complete,

    /** The revision of the server's value that this page knew when it wrote its own. */
    baseOf: (key: string) => revs.get(key) ?? snapshotRev,

    /** Takes what this page writes. */
    write(key: string, value: string | null) {
      if (!isOurs(key)) replacing.set(key, values.get(key) ?? null);
      put({ [key]: value });
    },

    takeWrite,

    /** Takes what the server has confirmed. `lost` is what others had written just before, unseen by this page. */
    confirm(patch: StorePatch, rev: number, isOwn: boolean): { changed: string[]; lost: StorePatch } {
      const lost: StorePatch = {};
      for (const [key, value] of Object.entries(patch)) {
        const theirs = remembered.get(key);
        if (theirs && theirs.rev < rev && theirs.value !== replacing.get(key)) lost[key] = theirs.value;
        if (isOwn) replacing.set(key, value);
      }
      return { changed: takeWrite(patch, rev), lost };
    },

    /**
     * Takes a complete snapshot: what it lacks is gone. `unsent` are staged values that the
     * server has yet to see; they are shown already.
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
      for (const key of Object.keys(unsent)) replacing.set(key, data[key] ?? null);
      const changed = [...take(patch, rev), ...put(unsent)];
      complete = Math.max(complete, rev);
      snapshotRev = Math.max(snapshotRev, rev);
      return changed;
    },
  };
}
