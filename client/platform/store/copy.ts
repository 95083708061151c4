import { fingerprint } from '../../../common/fingerprint.ts';
import { NEVER_THERE, partAbove, Parts, partsIn, splitPart, valueKeyOf } from '../../../common/parts.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import type { LoadedStore } from './backend.ts';
import { isDataKey } from './keys.ts';
import { joinBases } from './local.ts';
import type { Accepted, Outbox } from './outbox.ts';

type HeldBack = ReturnType<Outbox['heldBack']>;
type Entry = readonly [part: string, text: string | null];

/** This page's copy of the values, with the revision of each part. The README tells which write wins. */
export class Copy {
  readonly parts = new Parts();
  /** The histories of which the page has only the end. */
  readonly cut = new Set<string>();
  /** The histories whose messages may lack their pictures here. */
  readonly bare = new Set<string>();
  /** The last write of which the page has heard, and with it of all before. */
  revision = 0;
  /** Whole values, as they were last written or put together. */
  readonly #texts = new Map<string, string>();
  /** The revision of each part that was written after the last full snapshot. */
  readonly #revs = new Map<string, number>();
  /** Remote writes to dirty parts. They count if they turn out to be later than this page's own. */
  readonly #deferred = new Map<string, { text: string | null; rev: number }>();
  /** By part that this page has written, fingerprints of the texts that the server may have there. */
  readonly #bases = new Map<string, string[]>();
  readonly #dirty: () => (part: string) => boolean;
  #snapshotRev = 0;

  constructor(dirty: () => (part: string) => boolean) {
    this.#dirty = dirty;
  }

  text(key: string): string | null {
    const text = this.#texts.get(key) ?? this.parts.read(key);
    if (text !== null) this.#texts.set(key, text);
    return text;
  }

  /** Takes what this page writes. `text` is the whole value, when it is known. */
  write(patch: StorePatch, key: string, text?: string) {
    const isDirty = this.#dirty();
    for (const part of Object.keys(patch)) {
      // Of what an earlier page has staged, this one knows no base yet.
      if (isDirty(part) && this.#bases.has(part)) continue;
      const known = this.#isNewRecord(part, patch) ? NEVER_THERE : fingerprint(this.parts.get(part) ?? null);
      this.#bases.set(part, [known]);
    }
    this.#put(new Map(Object.entries(patch)));
    if (text !== undefined) this.#texts.set(key, text);
  }

  /** Shows changes that were held back, also those that this page has taken over; returns the parts that changed. */
  show(heldBack: HeldBack): string[] {
    return this.#put(this.#textsOf(heldBack));
  }

  #textsOf(heldBack: HeldBack): Map<string, string | null> {
    // What this page writes there may replace the same, and the text itself.
    for (const [part, { text, bases }] of heldBack) this.#bases.set(part, joinBases(bases, [fingerprint(text)]));
    return new Map([...heldBack].map(([part, { text }]) => [part, text]));
  }

  /**
   * Takes this page's own write as the server has accepted it. `late` holds newer texts that the server has kept
   * instead.
   */
  confirm(patch: StorePatch, { late, rev }: Accepted): string[] {
    const accepted = { ...patch, ...late };
    for (const [part, text] of Object.entries(accepted)) {
      const known = this.#bases.get(part) ?? [];
      // The page's later texts build on this one, and on those that were sent since.
      this.#bases.set(part, known.slice(Math.max(0, known.lastIndexOf(fingerprint(text)))));
    }
    return this.takeWrite(accepted, rev);
  }

  /** Takes a write of another page; returns the parts that changed. */
  takeWrite(patch: StorePatch, rev: number): string[] {
    const changed = this.#take(Object.entries(patch), rev);
    if (rev === this.revision + 1) this.revision = rev;
    return changed;
  }

  /** Takes an answer of the server, and shows on top what was held back. */
  takeSnapshot({ parts: tree, whole, cut, bare = [], rev }: LoadedStore, heldBack: HeldBack): string[] {
    // A later load has overtaken this one, and may have left histories cut.
    if (whole && rev < this.#snapshotRev) return [];
    // Before the first snapshot there is nothing to compare with, unless this page has written something.
    const isFirst = whole && this.parts.isEmpty && this.#bases.size === 0;
    // The live stream may have told of writes to messages that are still to come.
    if (whole) for (const [part, written] of this.#revs) if (written <= rev) this.#revs.delete(part);
    const changed = isFirst
      ? [...this.#fill(tree), ...this.show(heldBack)]
      : this.#takeTree(tree, whole, rev, heldBack);
    if (whole) this.cut.clear();
    for (const list of cut) this.cut.add(list);
    for (const list of bare) this.bare.add(list);
    this.revision = Math.max(this.revision, rev);
    this.#snapshotRev = Math.max(this.#snapshotRev, rev);
    return changed;
  }

  #fill(tree: PartTree): string[] {
    this.parts.fill(tree);
    return [...this.parts.keys()];
  }

  #takeTree(tree: PartTree, whole: boolean, rev: number, heldBack: HeldBack): string[] {
    const incoming = partsIn(tree);
    // Parts that a full snapshot lacks are gone.
    if (whole) for (const part of this.missingIn(tree)) incoming.set(part, null);
    return this.#take(incoming, rev, whole, this.#textsOf(heldBack));
  }

  /** Takes what stood on the server at revision `rev`; returns the parts that changed. */
  #take(
    entries: Iterable<Entry>,
    rev: number,
    isFullSnapshot = false,
    newer = new Map<string, string | null>(),
  ): string[] {
    const isDirty = this.#dirty();
    for (const [part, text] of entries) {
      if (isDirty(part)) {
        if (rev >= (this.#deferred.get(part)?.rev ?? 0)) this.#deferred.set(part, { text, rev });
      } else if (rev >= (this.#revs.get(part) ?? this.#snapshotRev)) {
        if (!isFullSnapshot) this.#revs.set(part, rev);
        newer.set(part, text);
      }
    }
    for (const [part, theirs] of this.#deferred) {
      if (isDirty(part)) continue;
      this.#deferred.delete(part);
      if (theirs.rev <= (this.#revs.get(part) ?? 0)) continue;
      this.#revs.set(part, theirs.rev);
      newer.set(part, theirs.text);
    }
    return this.#put(newer);
  }

  /**
   * Puts texts into the copy and returns the parts that changed. Ignores what others add to a record that has been
   * deleted.
   */
  #put(incoming: ReadonlyMap<string, string | null>): string[] {
    const belongs = (above: string): boolean =>
      !above || this.parts.get(above) !== undefined || (Boolean(incoming.get(above)) && belongs(partAbove(above)));
    const changed: string[] = [];
    for (const [part, text] of incoming) {
      if ((text === null || belongs(partAbove(part))) && this.parts.put(part, text)) changed.push(part);
    }
    if (this.#texts.size > 0) for (const part of changed) this.#texts.delete(valueKeyOf(part));
    return changed;
  }

  /** Takes whole histories whose end was here; returns those that the page was waiting for. */
  takeHistories(tree: PartTree): string[] {
    const isDirty = this.#dirty();
    // A history that has been deleted meanwhile stays deleted.
    const arrived = Object.keys(tree).filter((list) => this.cut.delete(list) && this.parts.get(list) !== undefined);
    for (const list of arrived) {
      const messages = partsIn({ [list]: tree[list]! });
      // A part with a revision was written after the history had been asked for, or may have been.
      for (const part of messages.keys()) if (this.#revs.has(part) || isDirty(part)) messages.delete(part);
      this.#put(messages);
    }
    return arrived;
  }

  /** The parts that this page has and a snapshot lacks. */
  missingIn(tree: PartTree): string[] {
    const isIn = (part: string) => {
      const [above, name] = splitPart(part);
      return Object.hasOwn(tree, above) && Object.hasOwn(tree[above]!, name);
    };
    return [...this.parts.keys()].filter((part) => !isIn(part) && isDataKey(valueKeyOf(part)));
  }

  /** To be called when the server counts its revisions anew. */
  forgetRevisions() {
    this.#revs.clear();
    this.#deferred.clear();
    this.revision = this.#snapshotRev = 0;
  }

  /**
   * Fingerprints of what a staged text may replace, the text itself included: another tab may have delivered it
   * already.
   */
  basesOf(part: string, text: string | null): string[] {
    const known = joinBases(this.#bases.get(part) ?? [fingerprint(null)], [fingerprint(text)]);
    this.#bases.set(part, known);
    return known;
  }

  /**
   * Whether the patch brings the part's record for the first time. Ids aren't used again, so staging it once more must
   * not undo its deletion by another page.
   */
  #isNewRecord(part: string, patch: StorePatch): boolean {
    const above = partAbove(part);
    const list = Object.hasOwn(patch, above) ? patch[above] : this.parts.get(above);
    return this.parts.get(part) === undefined && !this.#revs.has(part) && list?.endsWith('[]') === true;
  }
}
