import {
  firstPlace,
  isBefore,
  NEVER_THERE,
  partAbove,
  Parts,
  partsIn,
  placeInList,
  splitPart,
  valueKeyOf,
  type PlaceInList,
} from '../../../common/parts.ts';
import { lacksPictures, partPrint, withoutPictures, withPicturesOf } from '../../../common/pictures-apart.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import type { LoadedStore } from './backend.ts';
import { isDataKey } from './keys.ts';
import { joinBases } from './local.ts';
import type { Accepted, Outbox } from './outbox.ts';

type HeldBack = ReturnType<Outbox['heldBack']>;
type Entry = readonly [part: string, text: string | null];

/** What has come of a history, in order. */
export interface Arrived {
  earlier: string[];
  /** The messages that were here without their pictures. */
  completed: string[];
}

/** This page's copy of the values, with the revision of each part. The README tells which write wins. */
export class Copy {
  readonly parts = new Parts();
  /** The histories of which the page has only the end, and from which place on it has that. */
  readonly cut = new Map<string, PlaceInList>();
  /** The histories whose messages may lack their pictures here. */
  readonly bare = new Set<string>();
  /** The last write of which the page has heard, and with it of all before. */
  revision = 0;
  /** The number of full snapshots so far. What was asked for before the last one doesn't fit to it. */
  snapshots = 0;
  /** Whole values, as they were last written or put together. */
  readonly #texts = new Map<string, string>();
  /** The revision of each part that was written after the last full snapshot. */
  readonly #revs = new Map<string, number>();
  /** Remote writes to dirty parts. They count if they turn out to be later than this page's own. */
  readonly #deferred = new Map<string, { text: string | null; rev: number }>();
  /** What others have written to messages that the page doesn't have yet. They show with those around them. */
  readonly #early = new Map<string, string>();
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
      const known = this.#isNewRecord(part, patch) ? NEVER_THERE : partPrint(this.parts.get(part) ?? null);
      this.#bases.set(part, [known]);
    }
    this.#put(new Map(Object.entries(patch)), true);
    if (text !== undefined) this.#texts.set(key, text);
  }

  /** Shows changes that were held back, also those that this page has taken over; returns the parts that changed. */
  show(heldBack: HeldBack): string[] {
    return this.#put(this.#textsOf(heldBack));
  }

  #textsOf(heldBack: HeldBack): Map<string, string | null> {
    // What this page writes there may replace the same, and the text itself.
    for (const [part, { text, bases }] of heldBack) this.#bases.set(part, joinBases(bases, [partPrint(text)]));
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
      this.#bases.set(part, known.slice(Math.max(0, known.lastIndexOf(partPrint(text)))));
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
  takeSnapshot(snapshot: LoadedStore, heldBack: HeldBack): string[] {
    const { parts: tree, whole, cut, bare = [], rev } = snapshot;
    // A later load has overtaken this one, and may have left histories cut.
    if (whole && rev < this.#snapshotRev) return [];
    // Before the first snapshot there is nothing to compare with, unless this page has written something.
    const isFirst = whole && this.parts.isEmpty && this.#bases.size === 0;
    // The live stream may have told of writes to messages that are still to come.
    if (whole) {
      for (const [part, written] of this.#revs) if (written <= rev) this.#revs.delete(part);
      for (const part of this.#early.keys()) if (!this.#revs.has(part)) this.#early.delete(part);
      this.cut.clear();
      this.snapshots++;
    }
    for (const list of cut) this.cut.set(list, firstPlace(tree[list]));
    for (const list of bare) this.bare.add(list);
    const changed = isFirst ? [...this.#fill(tree), ...this.show(heldBack)] : this.#takeTree(snapshot, heldBack);
    this.revision = Math.max(this.revision, rev);
    this.#snapshotRev = Math.max(this.#snapshotRev, rev);
    return changed;
  }

  #fill(tree: PartTree): string[] {
    this.parts.fill(tree);
    return [...this.parts.keys()];
  }

  #takeTree(snapshot: LoadedStore, heldBack: HeldBack): string[] {
    const { parts: tree, whole, rev } = snapshot;
    const incoming = partsIn(tree);
    // Parts that a full snapshot lacks are gone.
    if (whole) for (const part of this.missingIn(snapshot)) incoming.set(part, null);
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
  #put(incoming: ReadonlyMap<string, string | null>, isOwn = false): string[] {
    const belongs = (above: string): boolean =>
      !above || this.parts.get(above) !== undefined || (Boolean(incoming.get(above)) && belongs(partAbove(above)));
    const changed: string[] = [];
    for (const [part, given] of incoming) {
      // What the page has of the pictures stays here.
      const text = given === null || isOwn ? given : withPicturesOf(this.parts.get(part), given);
      if (text !== null && lacksPictures(text)) this.bare.add(partAbove(part));
      this.#early.delete(part);
      // Of a message that this page never had, its deletion is all that it hears.
      if (text === null && this.cut.has(partAbove(part)) && !this.#bases.has(part) && !this.parts.get(part)) {
        changed.push(part);
      } else if (text !== null && !isOwn && this.#isEarly(part, text)) {
        this.#early.set(part, text);
        changed.push(part);
      } else if ((text === null || belongs(partAbove(part))) && this.parts.put(part, text)) changed.push(part);
    }
    if (this.#texts.size > 0) for (const part of changed) this.#texts.delete(valueKeyOf(part));
    return changed;
  }

  /** Whether a message lies before all that the page has of its history. */
  #isEarly(part: string, text: string): boolean {
    const [list, name] = splitPart(part);
    const start = this.cut.get(list);
    const place = placeInList(name, text);
    if (start === undefined || this.parts.get(part) !== undefined || !isBefore(place, start)) return false;
    // This page may have written there before it had the end. What follows that shows.
    return isBefore(place, this.#firstHere(list));
  }

  /** The place of the first message that the page has; behind all messages when it has none. */
  #firstHere(list: string): PlaceInList {
    const [first] = this.parts.below(list);
    return first ? placeInList(splitPart(first)[1], this.parts.get(first)!) : firstPlace();
  }

  /** Whether the page has all of a history, or anything before a place in it. */
  reachesBefore(list: string, place: PlaceInList): boolean {
    return this.parts.get(list) !== undefined && (!this.cut.has(list) || isBefore(this.#firstHere(list), place));
  }

  /**
   * Takes earlier messages, up to those that were here; returns by history what has come. `isWhole`: these are whole
   * histories, pictures included.
   */
  takeHistories(
    { parts: tree, cut, bare = [] }: Pick<LoadedStore, 'parts' | 'cut' | 'bare'>,
    isWhole: boolean,
  ): Map<string, Arrived> {
    const isDirty = this.#dirty();
    const arrived = new Map<string, Arrived>();
    for (const [list, texts] of Object.entries(tree)) {
      const start = this.cut.get(list);
      const isBare = isWhole && !bare.includes(list) && this.bare.delete(list);
      const next = firstPlace(texts);
      if (!cut.includes(list)) this.cut.delete(list);
      // A blocking load may have overtaken this one.
      else if (start && isBefore(next, start)) this.cut.set(list, next);
      // A history that has been deleted meanwhile stays deleted.
      if ((!start && !isBare) || this.parts.get(list) === undefined) continue;
      const earlier: [string, string][] = [];
      const completed: string[] = [];
      for (const [name, text] of Object.entries(texts as Record<string, string>)) {
        const part = `${list}/${name}`;
        const known = this.parts.get(part);
        if (known !== undefined) {
          if (isBare && this.parts.put(part, withPicturesOf(text, known))) completed.push(part);
          // A part with a revision was written after the history had been asked for, or may have been.
        } else if (start && isBefore(placeInList(name, text), start) && !this.#revs.has(part) && !isDirty(part)) {
          earlier.push([name, text]);
        }
      }
      for (const [part, text] of this.#early) {
        if (partAbove(part) !== list || this.#isEarly(part, text)) continue;
        const [, name] = splitPart(part);
        earlier.push([name, withPicturesOf((texts as Record<string, string>)[name], text)]);
        this.#early.delete(part);
      }
      if (bare.includes(list)) this.bare.add(list);
      earlier.sort((one, other) => (isBefore(placeInList(...one), placeInList(...other)) ? -1 : 1));
      this.parts.putBefore(list, earlier);
      this.#texts.delete(valueKeyOf(list));
      arrived.set(list, { earlier: earlier.map(([name]) => `${list}/${name}`), completed });
    }
    return arrived;
  }

  /** The parts that this page has and a full snapshot lacks, as far as that reaches back. */
  missingIn({ parts: tree, cut }: Pick<LoadedStore, 'parts' | 'cut'>): string[] {
    const starts = new Map(cut.map((list) => [list, firstPlace(tree[list])]));
    const isMissing = (part: string) => {
      const [above, name] = splitPart(part);
      if (Object.hasOwn(tree, above) && Object.hasOwn(tree[above]!, name)) return false;
      const start = starts.get(above);
      return !start || !isBefore(placeInList(name, this.parts.get(part)!), start);
    };
    return [...this.parts.keys()].filter((part) => isDataKey(valueKeyOf(part)) && isMissing(part));
  }

  /** The parts of which a snapshot has all but the pictures, which this page has. */
  withPicturesMissingIn({ parts: tree }: Pick<LoadedStore, 'parts'>): string[] {
    return [...partsIn(tree)].flatMap(([part, text]) => {
      const known = text?.includes('"imageDataUrl":""') && this.parts.get(part);
      return known && known !== text && withoutPictures(known) === text ? part : [];
    });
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
    const known = joinBases(this.#bases.get(part) ?? [partPrint(null)], [partPrint(text)]);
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
