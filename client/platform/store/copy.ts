import type { StorePatch } from '../../../common/protocol.ts';
import { isDataKey } from './keys.ts';

/**
 * This page's copy of the values, and how new each of them is.
 *
 * Answers, messages and snapshots arrive in any order. The server numbers its writes, so
 * the copy takes a value only when it is no older than the one it has. Values that the page
 * itself has written and the server hasn't confirmed (`isOurs`) always stand.
 */
export function createCopy(isOurs: (key: string) => boolean) {
  const values = new Map<string, string>();
  /** Keys that are newer than `complete`. */
  const revs = new Map<string, number>();
  /** Others' writes that arrived while ours of the same key was unconfirmed. */
  const overtaken = new Map<string, { value: string | null; rev: number }>();
  /** Every write up to this revision is in the copy. */
  let complete = 0;

  const known = (key: string) => Math.max(revs.get(key) ?? 0, complete);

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

  /** Takes what the server says of revision `rev`; returns the keys that changed. */
  function take(patch: StorePatch, rev: number): string[] {
    const newer: StorePatch = {};
    for (const [key, value] of Object.entries(patch)) {
      if (isOurs(key)) {
        if (rev >= (overtaken.get(key)?.rev ?? 0)) overtaken.set(key, { value, rev });
      } else if (rev >= known(key)) {
        if (rev > complete) revs.set(key, rev);
        newer[key] = value;
      }
    }
    return put(newer);
  }

  return {
    values,
    put,

    /** The revision up to which nothing is missing. */
    revision: () => complete,

    /** Takes one write of another page, or one that the server has just confirmed. */
    takeWrite(patch: StorePatch, rev: number): string[] {
      const changed = take(patch, rev);
      for (const key of Object.keys(patch)) {
        const late = overtaken.get(key);
        if (!late || isOurs(key)) continue;
        overtaken.delete(key);
        if (late.rev > rev) changed.push(...take({ [key]: late.value }, late.rev));
      }
      if (rev === complete + 1) complete = rev;
      return changed;
    },

    /** Takes a complete snapshot: what it lacks is gone. */
    takeSnapshot(data: Record<string, string>, rev: number, knownWhenAsked: number): string[] {
      // A server that has gone back in time holds restored data, and that is the truth now.
      if (rev < knownWhenAsked) {
        revs.clear();
        complete = 0;
      }
      const patch: StorePatch = {};
      for (const key of values.keys()) if (isDataKey(key)) patch[key] = null;
      for (const [key, value] of Object.entries(data)) if (typeof value === 'string') patch[key] = value;
      const changed = take(patch, rev);
      complete = Math.max(complete, rev);
      return changed;
    },
  };
}

export type Copy = ReturnType<typeof createCopy>;
