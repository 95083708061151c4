import { fingerprint, partAbove, Parts, valueKeyOf } from '../../../common/parts.ts';
import type { StorePatch } from '../../../common/protocol.ts';
import type { LoadedStore } from './backend.ts';
import { isDataKey } from './keys.ts';
import type { Accepted } from './outbox.ts';

/** A text that is written over and over without the server needs no longer memory. */
const MAX_BASES = 100;

/**
 * This page's copy of the values, and how new each part of them is.
 *
 * Answers, messages and snapshots arrive in any order. The server numbers its writes, so the
 * copy takes a part only when it is no older than the one it has. What the page itself has
 * written stands until the server has answered (`held`); what others wrote meanwhile is
 * remembered, in case it turns out to be the later word.
 */
export function createCopy(held: () => (part: string) => boolean) {
  const parts = new Parts();
  /** Whole values as they were written or asked for last. */
  const texts = new Map<string, string>();
  /** The write that a part stems from, when it came after the last snapshot. */
  const revs = new Map<string, number>();
  const remembered = new Map<string, { text: string | null; rev: number }>();
  /** By part that this page has written to, fingerprints of what the server may have there. */
  const bases = new Map<string, string[]>();
  /** Lists of which only the end has been loaded. */
  const cut = new Set<string>();
  /** Every write up to this one has been heard of. */
  let complete = 0;
  let snapshotRev = 0;

  /** Sets the parts as they are; returns those that changed. What was said in a deleted conversation stays out. */
  function put(patch: StorePatch): string[] {
    const belongs = (part: string) =>
      patch[partAbove(part)] || parts.get(partAbove(part)) !== undefined || !partAbove(part);
    const changed = Object.entries(patch)
      .filter(([part, text]) => (text === null || belongs(part)) && parts.put(part, text))
      .map(([part]) => part);
    for (const part of changed) texts.delete(valueKeyOf(part));
    return changed;
  }

  /** Takes what the server says of revision `rev`; returns the parts that changed. */
  function take(patch: StorePatch, rev: number): string[] {
    const isOurs = held();
    const newer: StorePatch = {};
    for (const [part, text] of Object.entries(patch)) {
      if (isOurs(part)) {
        if (rev >= (remembered.get(part)?.rev ?? 0)) remembered.set(part, { text, rev });
      } else if (rev >= (revs.get(part) ?? snapshotRev)) {
        revs.set(part, rev);
        newer[part] = text;
      }
    }
    for (const [part, theirs] of remembered) {
      if (isOurs(part)) continue;
      remembered.delete(part);
      if (theirs.rev <= (revs.get(part) ?? 0)) continue;
      revs.set(part, theirs.rev);
      newer[part] = theirs.text;
    }
    return put(newer);
  }

  function takeWrite(patch: StorePatch, rev: number): string[] {
    const changed = take(patch, rev);
    if (rev === complete + 1) complete = rev;
    return changed;
  }

  /** The parts that are only here. */
  const missingIn = (data: StorePatch) =>
    [...parts.keys()].filter((part) => !Object.hasOwn(data, part) && isDataKey(valueKeyOf(part)));

  /** A snapshot as a patch: what it lacks is gone. */
  function patchOf({ data, whole }: LoadedStore): StorePatch {
    const gone = whole ? missingIn(data) : [];
    return { ...Object.fromEntries(gone.map((part) => [part, null])), ...data };
  }

  return {
    parts,
    cut,
    missingIn,

    /** The revision up to which nothing is missing. */
    revision: () => complete,

    /** What a text that is kept back may replace. From here on it may arrive itself, by way of another tab. */
    basesOf(part: string, text: string | null): string[] {
      const known = [...(bases.get(part) ?? [fingerprint(null)]), fingerprint(text)].slice(-MAX_BASES);
      bases.set(part, known);
      return known;
    },

    text(key: string): string | null {
      const text = texts.get(key) ?? parts.read(key);
      if (text !== null) texts.set(key, text);
      return text;
    },

    /** Takes what this page writes. `text` is the whole value, when it is known. */
    write(patch: StorePatch, key: string, text?: string) {
      const isOurs = held();
      for (const part of Object.keys(patch)) if (!isOurs(part)) bases.set(part, [fingerprint(parts.get(part) ?? null)]);
      put(patch);
      if (text !== undefined) texts.set(key, text);
    },

    /** Takes one write of another page. */
    takeWrite,

    /** Takes what the server has confirmed, and what stands there in place of the rest. */
    confirm(patch: StorePatch, { late, rev }: Accepted): string[] {
      const standing = { ...patch, ...late };
      // What the page has written since builds on this.
      for (const [part, text] of Object.entries(standing)) bases.set(part, [fingerprint(text)]);
      return takeWrite(standing, rev);
    },

    /** Takes the beginning of a list whose end was there. */
    takeRest(list: string, data: StorePatch): string[] {
      cut.delete(list);
      // What has a revision of its own is newer.
      const isOurs = held();
      const news = Object.entries(data).filter(([part]) => !revs.has(part) && !isOurs(part));
      return parts.get(list) === undefined ? [] : put(Object.fromEntries(news));
    },

    /** The server numbers its writes anew. */
    forgetRevisions() {
      revs.clear();
      remembered.clear();
      complete = snapshotRev = 0;
    },

    /** Takes an answer of the server. `unsent` are staged parts that it has yet to see; they are shown already. */
    takeSnapshot(loaded: LoadedStore, unsent: StorePatch): string[] {
      const { rev } = loaded;
      const patch = Object.fromEntries(
        Object.entries(patchOf(loaded)).filter(([part]) => !Object.hasOwn(unsent, part)),
      );
      const changed = [...take(patch, rev), ...put(unsent)];
      if (loaded.whole) cut.clear();
      for (const list of loaded.cut) cut.add(list);
      complete = Math.max(complete, rev);
      snapshotRev = Math.max(snapshotRev, rev);
      return changed;
    },
  };
}
