import { fingerprint } from '../../../common/fingerprint.ts';
import { NEVER_THERE, partAbove, Parts, partsIn, splitPart, valueKeyOf } from '../../../common/parts.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import type { LoadedStore } from './backend.ts';
import { isDataKey } from './keys.ts';
import type { Accepted } from './outbox.ts';

/** How many texts of a dirty part are remembered. Only one that is written over and over gets there. */
const MAX_BASES = 100;

type Entry = readonly [part: string, text: string | null];

export type Copy = ReturnType<typeof createCopy>;

/** This page's copy of the values, with the revision of each part. The README tells which write wins. */
export function createCopy(dirty: () => (part: string) => boolean) {
  const parts = new Parts();
  /** Whole values, as they were last written or put together. */
  const texts = new Map<string, string>();
  /** The revision of each part that was written after the last full snapshot. */
  const revs = new Map<string, number>();
  /** Remote writes to dirty parts. They count if they turn out to be later than this page's own. */
  const deferred = new Map<string, { text: string | null; rev: number }>();
  /** By part that this page has written, fingerprints of the texts that the server may have there. */
  const bases = new Map<string, string[]>();
  /** Histories of which the page has only the end. */
  const cut = new Set<string>();
  /** The page has heard of every write up to this revision. */
  let heard = 0;
  let snapshotRev = 0;

  /** Returns the parts that changed. Ignores what others add to a record that has been deleted. */
  function put(incoming: ReadonlyMap<string, string | null>): string[] {
    const belongs = (above: string) => !above || parts.get(above) !== undefined || incoming.get(above);
    const changed: string[] = [];
    for (const [part, text] of incoming) {
      if ((text === null || belongs(partAbove(part))) && parts.put(part, text)) changed.push(part);
    }
    if (texts.size > 0) for (const part of changed) texts.delete(valueKeyOf(part));
    return changed;
  }

  /** Ids aren't used again. So a new record, staged and sent once more, must not undo its deletion by another page. */
  const isNewRecord = (part: string, { [partAbove(part)]: list = parts.get(partAbove(part)) }: StorePatch) =>
    parts.get(part) === undefined && !revs.has(part) && list?.endsWith('[]');

  /** Takes what stood on the server at revision `rev`; returns the parts that changed. */
  function take(entries: Iterable<Entry>, rev: number, isFullSnapshot = false): string[] {
    const isDirty = dirty();
    const newer = new Map<string, string | null>();
    for (const [part, text] of entries) {
      if (isDirty(part)) {
        if (rev >= (deferred.get(part)?.rev ?? 0)) deferred.set(part, { text, rev });
      } else if (rev >= (revs.get(part) ?? snapshotRev)) {
        if (!isFullSnapshot) revs.set(part, rev);
        newer.set(part, text);
      }
    }
    for (const [part, theirs] of deferred) {
      if (isDirty(part)) continue;
      deferred.delete(part);
      if (theirs.rev <= (revs.get(part) ?? 0)) continue;
      revs.set(part, theirs.rev);
      newer.set(part, theirs.text);
    }
    return put(newer);
  }

  function takeWrite(patch: StorePatch, rev: number): string[] {
    const changed = take(Object.entries(patch), rev);
    if (rev === heard + 1) heard = rev;
    return changed;
  }

  /** The parts that this page has and a snapshot lacks. */
  function missingIn(tree: PartTree): string[] {
    const isIn = (part: string) => {
      const [above, name] = splitPart(part);
      return Object.hasOwn(tree, above) && Object.hasOwn(tree[above]!, name);
    };
    return [...parts.keys()].filter((part) => !isIn(part) && isDataKey(valueKeyOf(part)));
  }

  function fill(tree: PartTree): string[] {
    parts.fill(tree);
    return [...parts.keys()];
  }

  function takeTree(tree: PartTree, whole: boolean, rev: number, staged: StorePatch): string[] {
    const incoming = partsIn(tree);
    // What a full snapshot lacks is gone.
    if (whole) for (const part of missingIn(tree)) incoming.set(part, null);
    for (const part of Object.keys(staged)) incoming.delete(part);
    return take(incoming, rev, whole);
  }

  return {
    parts,
    cut,
    missingIn,
    revision: () => heard,

    /** Fingerprints of what a staged text may replace. Itself among them: another tab may have delivered it already. */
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
      const isDirty = dirty();
      for (const part of Object.keys(patch)) {
        if (!isDirty(part))
          bases.set(part, [isNewRecord(part, patch) ? NEVER_THERE : fingerprint(parts.get(part) ?? null)]);
      }
      put(new Map(Object.entries(patch)));
      if (text !== undefined) texts.set(key, text);
    },

    /** Takes a write of another page. */
    takeWrite,

    /** Takes this page's own write as it was accepted. `late` holds what newer writes had already put in its place. */
    confirm(patch: StorePatch, { late, rev }: Accepted): string[] {
      const accepted = { ...patch, ...late };
      // What the page has written since builds on this.
      for (const [part, text] of Object.entries(accepted)) bases.set(part, [fingerprint(text)]);
      return takeWrite(accepted, rev);
    },

    /** Takes whole histories whose end was here; returns those that the page was waiting for. */
    takeHistories(tree: PartTree): string[] {
      const isDirty = dirty();
      // One that has been deleted meanwhile stays deleted.
      const arrived = Object.keys(tree).filter((list) => cut.delete(list) && parts.get(list) !== undefined);
      for (const list of arrived) {
        const messages = partsIn({ [list]: tree[list]! });
        // A part with a revision was written after the history had been asked for, or may have been.
        for (const part of messages.keys()) if (revs.has(part) || isDirty(part)) messages.delete(part);
        put(messages);
      }
      return arrived;
    },

    /** The server counts its revisions anew. */
    forgetRevisions() {
      revs.clear();
      deferred.clear();
      heard = snapshotRev = 0;
    },

    /** Takes an answer of the server. `staged` are changes that it hasn't seen yet; they show already. */
    takeSnapshot({ parts: tree, whole, cut: ends, rev }: LoadedStore, staged: StorePatch): string[] {
      // A later load has overtaken this one, and may have left histories cut.
      if (whole && rev < snapshotRev) return [];
      // Before the first snapshot there is nothing to compare with, unless this page has written something.
      const isFirst = whole && parts.isEmpty && bases.size === 0;
      // The live stream may have told of writes to messages that are still to come.
      if (whole) for (const [part, written] of revs) if (written <= rev) revs.delete(part);
      const taken = isFirst ? fill(tree) : takeTree(tree, whole, rev, staged);
      const changed = [...taken, ...put(new Map(Object.entries(staged)))];
      if (whole) cut.clear();
      for (const list of ends) cut.add(list);
      heard = Math.max(heard, rev);
      snapshotRev = Math.max(snapshotRev, rev);
      return changed;
    },
  };
}
