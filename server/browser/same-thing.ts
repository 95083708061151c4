/**
 * Finds a thing that she has read in the page as it is now. Pages use their elements again: once a new entry has come
 * into a list, the button that the browser knows by the same name may stand in another row. So the words around a thing
 * tell which one it is.
 */
import type { Page } from 'playwright-core';
import type { Look, Thing } from './page-text.ts';
import { changedNumbers, hasCountedDown, withoutNumbers } from './running-text.ts';
import { lookAt } from './snapshot.ts';
import { type Content, everyNode, FIELD, type Node, plain } from './tree.ts';
import { EDITOR } from './view/marks.ts';
import type { Limits } from './within.ts';

/** What has been filled in doesn't tell one thing from another. */
const FILLED = new RegExp(`${FIELD.source}|^(listbox|${EDITOR})$`);
/** The names of buttons that count up or down. The number between them is filled in, too. */
const STEPPER = /^(.?|[减增加].*|minus|plus|(de|in)crease.*)$/i;
/** Boxes that hold one entry, also where there is no other. */
const ENTRY = /^(row|listitem|article|dialog|alertdialog)$/;

/** The time to read a part of a page. An embedded page may never answer. */
const GLANCE_MS = 1000;

/** What has words of its own around it. */
const OTHERS = new RegExp(`${FILLED.source}|^(button|link|iframe)$|${ENTRY.source}`);

export class Recognition {
  readonly #trees = new WeakMap<Look, Tree>();
  /**
   * Numbers beside a thing that have changed while she was about to use it, such as a price, and what she had read by then.
   * Once she has looked again, they may go on changing, or she would never get to it.
   */
  readonly #restless = new Map<string, number>();
  /** For which kind of thing she had to look again since she last used something, and the times of what she had read. */
  #refused = { kind: '', looks: new Set<number>() };

  /** The browser's name for a thing that she has read; null if it is gone, or has become another one. */
  async find(page: Page, { ref, look }: Thing, limits: Limits): Promise<string | null> {
    const before = this.#trees.get(look) ?? new Tree(look);
    this.#trees.set(look, before);
    const thing = before.withRef(ref)!;
    const kind = kindOf(thing);
    if (this.#refused.kind !== kind) this.#refused = { kind, looks: new Set() };
    const found = (await isUntouched(page, before, thing, limits))
      ? thing
      : this.#findIn(new Tree(await lookAt(page, limits)), thing, before);
    if (!found) this.#refused.looks.add(before.at);
    return found?.ref ?? null;
  }

  /** To be called once she has used what was found. */
  noteUse() {
    this.#refused.looks.clear();
  }

  #findIn(after: Tree, thing: Node, before: Tree): Node | undefined {
    /** How often she has looked again. To ask for the same number once more is no look. */
    const looks = [...this.#refused.looks].filter((at) => at !== before.at).length;
    const seconds = (after.at - before.at) / 1000;
    const wanted = before.wordsFor(thing);
    const isOnly = [before, after].every((tree) => tree.alike(thing).length === 1);
    const changes = (node: Node) => {
      const words = after.wordsAround(node);
      // "跳过 30" counts down without saying what.
      if (isOnly && hasCountedDown(wanted.own, words.own, seconds)) words.own = wanted.own;
      return changesIn(wanted, words, seconds);
    };
    const own = after.alike(thing).find((node) => node.ref === thing.ref);
    const ownChanges = own && changes(own);
    if (ownChanges?.length === 0) return own;

    /** Whether she has seen these words beside another thing of the kind. */
    const wereElsewhere = (words: Words) =>
      before
        .alike(thing)
        .some((node) => node !== thing && changesIn(before.wordsFor(node), words, seconds)?.length === 0);
    const alike = after.alike(thing).filter((node) => node !== own);
    const [equal, ...others] = alike.filter((node) => changes(node)?.length === 0);
    if (equal) {
      // Its element was replaced, or the whole list has moved on.
      const isCertain = others.length === 0 && !wereElsewhere(after.wordsAround(equal));
      return isCertain && (!own || looks > 0) ? equal : undefined;
    }
    const isRestless = (each: string[] | null) =>
      each?.every((change) => (this.#restless.get(change) ?? before.at) !== before.at) === true;
    if (!own) {
      const [only, ...more] = alike.filter((node) => isRestless(changes(node)));
      return more.length === 0 ? only : undefined;
    }
    if (wereElsewhere(after.wordsAround(own))) return undefined;
    if (isRestless(ownChanges!)) return own;
    for (const change of ownChanges ?? []) if (!this.#restless.has(change)) this.#restless.set(change, before.at);
    // Some pages write new words beside their only button all the time.
    return looks > 1 && alike.length === 0 ? own : undefined;
  }
}

/** Whether all is as before around a thing. That takes a fraction of the time that a large page takes to read. */
async function isUntouched(page: Page, before: Tree, thing: Node, limits: Limits): Promise<boolean> {
  const { box } = before.wordsFor(thing);
  if (!box.ref) return false;
  const read = page.locator(`aria-ref=${box.ref}`).ariaSnapshotJSON({ mode: 'ai', ...limits, timeout: GLANCE_MS });
  const at = Date.now();
  const now = new Tree({ nodes: (await read.catch(() => [])) as unknown as Node[], at });
  const [texts, others] = [textsOf([box]), textsOf(now.nodes)];
  const isSame = (text: string, i: number) => changedNumbers(text, others[i]!, (at - before.at) / 1000)?.length === 0;
  return now.withRef(thing.ref!) !== undefined && texts.length === others.length && texts.every(isSame);
}

/** The words that tell a thing from others. */
interface Words {
  own: string;
  /** Those in its row, from near to far. */
  row: string[];
  /** Those in front of it, where no row tells it. */
  front: string[];
  /** The box that holds them all. */
  box: Node;
}

/** Which of the wanted numbers have changed; null if other words have. What a page has added doesn't count. */
function changesIn(wanted: Words, now: Words, seconds: number): string[] | null {
  const hasRows = wanted.row.length > 0 && now.row.length > 0;
  const partsOf = ({ own, row, front }: Words) => (hasRows ? [[own], row, front] : [[own], [...row, ...front]]);
  const place = withoutNumbers(partsOf(wanted).flat().join('\n'));
  const changes: string[] = [];
  for (const [part, texts] of partsOf(wanted).entries()) {
    let others = partsOf(now)[part]!;
    for (const text of texts) {
      const differences = others.map((other) => changedNumbers(text, other, seconds));
      const same = differences.findIndex((each) => each?.length === 0);
      const found = same >= 0 ? same : differences.findIndex((each) => each !== null);
      if (found < 0) return null;
      changes.push(...differences[found]!.map((number) => `${place}\n${withoutNumbers(text)} ${number}`));
      others = others.slice(found + 1);
    }
  }
  return changes;
}

/** What a page showed at a time, with the boxes around each node. */
class Tree {
  readonly nodes: readonly Node[];
  readonly at: number;
  readonly #places = new Map<Node, { box: Node; index: number }>();
  readonly #refs = new Map<string, Node>();
  /** The things of each kind, and how many of them lie in each box. */
  readonly #kinds = new Map<string, { all: Node[]; counts: Map<Content, number> }>();

  constructor({ nodes, at }: Look) {
    this.nodes = nodes;
    this.at = at;
    this.#enter({ role: 'fragment', children: [...nodes] });
  }

  #enter(box: Node) {
    box.children?.forEach((node, index) => {
      if (typeof node === 'string') return;
      this.#places.set(node, { box, index });
      if (node.ref) this.#refs.set(node.ref, node);
      this.#enter(node);
    });
  }

  withRef = (ref: string) => this.#refs.get(ref);

  /** The things with the same role and name, this one among them. Numbers in their names may differ. */
  alike = (thing: Node) => this.#kind(thing).all;

  #kind(thing: Node) {
    const kind = kindOf(thing);
    const known = this.#kinds.get(kind);
    if (known) return known;
    const all = [...this.#refs.values()].filter((node) => kindOf(node) === kind);
    const counts = new Map<Content, number>();
    for (const node of all)
      for (let box: Node | undefined = node; box; box = this.#places.get(box)?.box)
        counts.set(box, (counts.get(box) ?? 0) + 1);
    const found = { all, counts };
    this.#kinds.set(kind, found);
    return found;
  }

  /** The words by which a thing can be found again. */
  wordsFor = (thing: Node) => this.#words(thing, true);

  /** All words among which those may be. */
  wordsAround = (thing: Node) => this.#words(thing, false);

  #words(thing: Node, isShort: boolean): Words {
    const { all, counts } = this.#kind(thing);
    const path = [thing];
    for (let place = this.#places.get(thing); place; place = this.#places.get(place.box)) path.push(place.box);
    // A row has others beside it, or is one by its role.
    const end =
      all.length > 1
        ? path.findLastIndex((box) => counts.get(box)! < all.length)
        : path.findIndex((box) => ENTRY.test(box.role) && textsOf([box]).length > textsOf([thing]).length);

    const row: string[] = [];
    const front: string[] = [];
    let level = 0;
    for (let isOver = false; !isOver && level < path.length - 1; level++) {
      const { ahead, behind, isTold } = this.#beside(path[level]!, counts);
      if (level < end) row.push(...textsOf(ahead).reverse(), ...textsOf(behind));
      else if (!isShort) front.push(...textsOf(ahead).reverse(), ...textsOf(behind));
      else if (isTold ?? level === end) break;
      else isOver = addFront(front, thing.role, ahead, behind);
    }
    return { own: plain(thing.name ?? '') || textsOf([thing]).join(' '), row, front, box: path[level]! };
  }

  /**
   * What stands beside a box and belongs to the thing in it. `isTold` says whether the box has other words than the next
   * one with such a thing, if there is one. `counts` has the boxes with such things.
   */
  #beside(node: Node, counts: ReadonlyMap<Content, number>) {
    const { box, index } = this.#places.get(node)!;
    const siblings = box.children!;
    // Each entry of a long list comes here, so no more of it is looked at than needed.
    let last = index - 1;
    while (last >= 0 && !counts.has(siblings[last]!)) last--;
    const neighbour = siblings[last] ?? siblings.find((each, i) => i > index && counts.has(each));
    if (neighbour === undefined) return { ahead: siblings.slice(0, index), behind: siblings.slice(index + 1) };
    const isTold = textsOf([node]).join() !== textsOf([neighbour]).join();
    // Before the first row stands what all have in common. Without rows, the words since the last thing belong to this one.
    const [start, end] = isTold ? [0, siblings.findIndex((each) => counts.has(each))] : [last + 1, index];
    return { ahead: siblings.slice(start, end), behind: [], isTold };
  }
}

/**
 * Adds what tells a thing outside of any row: the text next to it, and the heading over that. Returns whether there can't
 * be more.
 */
function addFront(front: string[], role: string, ahead: readonly Content[], behind: readonly Content[]): boolean {
  for (const content of ahead.toReversed()) {
    const nodes = everyNode([content]);
    const others = nodes.filter((node) => OTHERS.test(node.role));
    // Between a question and one of its answers are the others.
    if (others.some((each) => each.role !== role)) return true;
    const isHeading = nodes[0]?.role === 'heading';
    if (others.length === 0 && (front.length === 0 || isHeading)) front.push(...textsOf([content]).reverse());
    if (isHeading) return true;
  }
  // The label of a checkbox follows it.
  if (front.length === 0) front.push(...textsOf(behind.slice(0, 1)));
  return false;
}

const kindOf = ({ role, name = '', text = '', children }: Node) =>
  withoutNumbers(`${role} ${plain(name) || (FILLED.test(role) ? '' : text)} ${!name && children !== undefined}`);

/** The texts in these contents, without what was filled in. */
function textsOf(contents: readonly Content[]): string[] {
  return contents.flatMap((each, i) => {
    if (typeof each !== 'string') {
      if (FILLED.test(each.role)) return [];
      const inside = textsOf(each.children ?? []);
      if (inside.length > 0) return inside;
    }
    const text = plain(typeof each === 'string' ? each : each.name || each.text || '');
    return !text || (/^\d+$/.test(text) && isStepper(contents[i - 1]) && isStepper(contents[i + 1])) ? [] : [text];
  });
}

const isStepper = (content: Content | undefined) =>
  typeof content === 'object' && STEPPER.test(plain(content.name || content.text || ''));
