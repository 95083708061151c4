/**
 * Finds a thing that she has read in the page as it is now. Pages use their elements again: once a new entry has come
 * into a list, the button that the browser knows by the same name may stand in another row. So the words around a thing
 * tell which one it is.
 */
import { changedNumbers, withoutNumbers } from './running-text.ts';
import { type Content, type Node, plain } from './tree.ts';

/** What a page showed at a time, in milliseconds. */
export interface Look {
  nodes: readonly Node[];
  at: number;
}

/** What has been filled in doesn't tell one thing from another. */
const FIELD = /^(textbox|searchbox|combobox|listbox|spinbutton|slider|checkbox|radio|switch|marquee)$/;
/** The names of buttons that count up or down. The number between them is filled in, too. */
const STEPPER = /^(.?|[减增加].*|minus|plus|(de|in)crease.*)$/i;
/** Boxes that hold one entry, also where there is no other. */
const ENTRY = /^(row|listitem|article|dialog|alertdialog)$/;

/** How many texts in front of a thing tell which one it is, where no row does. */
const FEW = 5;
/** How many are searched for those. */
const MANY = 50;

export class Recognition {
  /**
   * Numbers beside a thing that have changed while she was about to use it, such as a price. They may go on changing, or
   * she would never get to it.
   */
  readonly #restless = new Set<string>();
  /** How often in a row she had to look again. */
  #refusals = 0;

  /** Returns the browser's name for the thing that had the name `ref` when she looked, or why it can't be used. */
  find(ref: string, seen: Look, now: Look): { ref: string } | { obstacle: 'gone' | 'changed' } {
    const [before, after] = [new Tree(seen.nodes), new Tree(now.nodes)];
    const thing = before.withRef(ref);
    if (!thing) return { obstacle: 'gone' };
    const own = after.withRef(ref);
    const found = this.#find(thing, own, before, after, (now.at - seen.at) / 1000);
    this.#refusals = found ? 0 : this.#refusals + 1;
    return found ? { ref: found.ref! } : { obstacle: own ? 'changed' : 'gone' };
  }

  #find(thing: Node, own: Node | undefined, before: Tree, after: Tree, seconds: number): Node | undefined {
    const wanted = before.around(thing, FEW);
    const changes = (node: Node) => changesIn(wanted, after.around(node, MANY), seconds);
    const ownChanges = own && changes(own);
    if (ownChanges?.length === 0) return own;

    const alike = after.alike(thing).filter((node) => node !== own);
    const isOther = (words: Words) => (node: Node) =>
      node !== thing && changesIn(before.around(node, FEW), words, seconds)?.length === 0;
    const equal = alike.filter((node) => changes(node)?.length === 0);
    if (equal.length > 0) {
      // The element was replaced, or its row has moved to another one.
      const [only, ...others] = equal;
      const isCertain = others.length === 0 && !before.alike(thing).some(isOther(after.around(only!, MANY)));
      return isCertain && (!own || this.#refusals > 0) ? only : undefined;
    }
    const isRestless = (each: string[] | null) => each?.every((change) => this.#restless.has(change)) === true;
    if (!own) {
      const [only, ...others] = alike.filter((node) => isRestless(changes(node)));
      return others.length === 0 ? only : undefined;
    }
    // The number may also be that of the next row.
    if (before.alike(thing).some(isOther(after.around(own, MANY)))) return undefined;
    if (isRestless(ownChanges!)) return own;
    for (const change of ownChanges ?? []) this.#restless.add(change);
    // Some pages write new words beside their only button all the time.
    return this.#refusals > 1 && after.alike(thing).length === 1 ? own : undefined;
  }
}

/** The words that tell a thing from others. */
interface Words {
  own: string;
  /** Those in its row, from near to far. */
  row: string[];
  /** Those in front of the row. */
  before: string[];
}

/** Which numbers have changed in these words; null if others have. What a page has added doesn't count. */
function changesIn(wanted: Words, now: Words, seconds: number): string[] | null {
  const hasRows = wanted.row.length > 0 && now.row.length > 0;
  const pairs = hasRows
    ? [[wanted.row, now.row] as const, [wanted.before, now.before] as const]
    : [
        [
          [...wanted.row, ...wanted.before],
          [...now.row, ...now.before],
        ] as const,
      ];
  const place = withoutNumbers(JSON.stringify(wanted));
  const changes: string[] = [];
  for (const [texts, others] of [[[wanted.own], [now.own]] as const, ...pairs]) {
    let next = 0;
    for (const text of texts) {
      const differences = others.slice(next).map((other) => changedNumbers(text, other, seconds));
      const same = differences.findIndex((each) => each?.length === 0);
      const found = same >= 0 ? same : differences.findIndex((each) => each !== null);
      if (found < 0) return null;
      changes.push(...differences[found]!.map((number) => `${place} ${withoutNumbers(text)} ${number}`));
      next += found + 1;
    }
  }
  return changes;
}

/** A page's nodes with the boxes around them. */
class Tree {
  readonly #root: Node;
  readonly #places = new Map<Node, { box: Node; index: number }>();
  readonly #refs = new Map<string, Node>();
  /** The things of each kind, and how many lie in each box. */
  readonly #kinds = new Map<string, { nodes: Node[]; counts: Map<Node, number> }>();

  constructor(nodes: readonly Node[]) {
    this.#root = { role: 'fragment', children: [...nodes] };
    this.#enter(this.#root);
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

  /** The things with the same role and name. Their numbers may differ. */
  alike = (thing: Node) => this.#kind(thing).nodes;

  #kind(thing: Node) {
    const kind = kindOf(thing);
    const known = this.#kinds.get(kind);
    if (known) return known;
    const nodes = [...this.#refs.values()].filter((node) => kindOf(node) === kind);
    const counts = new Map<Node, number>();
    for (const node of nodes)
      for (let box: Node | undefined = node; box; box = this.#places.get(box)?.box)
        counts.set(box, (counts.get(box) ?? 0) + 1);
    const found = { nodes, counts };
    this.#kinds.set(kind, found);
    return found;
  }

  /** The words around a thing, with at most `max` from outside its row. */
  around(thing: Node, max: number): Words {
    const { nodes, counts } = this.#kind(thing);
    const countIn = (content: Content) => (typeof content === 'string' ? 0 : (counts.get(content) ?? 0));
    const words: Words = { own: textsOf([thing], true).join(' '), row: [], before: [] };

    const path = [thing];
    for (let place; (place = this.#places.get(path.at(-1)!));) path.push(place.box);
    // A row has others beside it, or is one by its role.
    const row =
      nodes.length > 1
        ? path.findLastIndex((box) => countIn(box) < nodes.length)
        : path.findIndex((box) => ENTRY.test(box.role) && textsOf([box]).length > textsOf([thing]).length);
    for (const [i, box] of path.slice(1).entries()) {
      const node = path[i]!;
      const siblings = box.children!;
      const { index } = this.#places.get(node)!;
      let ahead = siblings.slice(0, index);
      let behind = siblings.slice(index + 1);
      let isTold = i === row;
      if (countIn(box) > countIn(node)) {
        const last = ahead.findLastIndex(countIn);
        const neighbour = ahead[last] ?? behind.find(countIn)!;
        isTold = textsOf([node], true).join() !== textsOf([neighbour], true).join();
        // Where the words stand beside the things without a box for each row, those since the last one belong here.
        ahead = isTold ? siblings.slice(0, Math.min(index, siblings.findIndex(countIn))) : ahead.slice(last + 1);
        behind = [];
      }
      if (i < row) words.row.push(...textsOf(ahead).reverse(), ...textsOf(behind));
      else if (max === FEW && isTold) break;
      else {
        words.before.push(...textsOf(ahead).reverse());
        if (max > FEW || words.before.length === 0) words.before.push(...textsOf(behind));
      }
      if (words.before.length >= max) break;
    }
    words.before.splice(max);
    return words;
  }
}

const kindOf = ({ role, name = '', text = '', children }: Node) =>
  withoutNumbers(`${role} ${name || (FIELD.test(role) ? '' : text)} ${!name && children !== undefined}`);

/** The texts in these contents, without what was filled in. */
function textsOf(contents: readonly Content[], isWhole = false): string[] {
  return contents.flatMap((each, i) => {
    if (typeof each !== 'string' && FIELD.test(each.role)) return isWhole && each.name ? [each.name] : [];
    const inside = typeof each === 'string' ? [] : textsOf(each.children ?? [], isWhole);
    if (inside.length > 0) return inside;
    const text = plain(typeof each === 'string' ? each : each.name || each.text || '');
    return !text || (/^\d+$/.test(text) && isStepper(contents[i - 1]) && isStepper(contents[i + 1])) ? [] : [text];
  });
}

const isStepper = (content: Content | undefined) =>
  typeof content === 'object' && STEPPER.test(plain(content.name || content.text || ''));
