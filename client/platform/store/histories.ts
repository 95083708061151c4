import { firstPlace } from '../../../common/parts.ts';
import type { PartTree } from '../../../common/protocol/store.ts';
import { CONVERSATIONS_KEY } from '../../../common/record-lists.ts';
import { nextTask } from '../../base/in-slices.ts';
import { pause } from '../../base/pause.ts';
import { port } from '../../base/port.ts';
import type { LoadedStore, StoreBackend } from './backend.ts';
import type { Arrived, Copy } from './copy.ts';

/** The size of one reply to the background, some thousand messages. Decoding it blocks the page: some 20 ms for this much Chinese. */
const PAGE_CHARACTERS = 600_000;

/** The size of one piece of a history. Whoever needs little waits for one at most. */
const PIECE_CHARACTERS = 150_000;

/** The room for one message, more than most need. */
const MESSAGE_CHARACTERS = 600;

/** The number of histories in one request, whose address has room for some more. */
const TOGETHER = 40;

/** The pause before the background begins: the first moments of the page belong to what the user sees first. */
const REST_MS = 300;

/** The number of parts taken in one task, a few milliseconds' work. Only a longer history takes longer. */
const SLICE = 2000;

interface Request {
  lists: string[];
  /** Completes with whether the server has answered. */
  answer: Promise<boolean>;
}

/**
 * Loads earlier messages, since a page starts with only the ends of the histories: from the end backwards, as many as
 * somebody needs; whole histories for a plug-in; or in the background all that there are.
 */
export class Histories {
  readonly arrived = port<[ReadonlyMap<string, Arrived>]>('[Store] 较早的消息没能显示');
  readonly #backend: StoreBackend;
  readonly #copy: Copy;
  /** By history, the request on which it waits. */
  readonly #requests = new Map<string, Request>();
  /** By their limits, the requests that still take in other histories. */
  readonly #open = new Map<number, Request>();
  /** The histories of which somebody waits for many pieces. */
  readonly #hurried = new Set<string>();
  /** The last history that the background has loaded; it goes through them in order. */
  #cursor = '';
  #mayFill = false;
  /** How many histories the next blocking request brings; 0 in a task in which one has failed. */
  #atOnce = 1;
  #isFilling = false;

  constructor(backend: StoreBackend, copy: Copy) {
    this.#backend = backend;
    this.#copy = copy;
  }

  /** Loads all histories in the background. */
  async fillUp() {
    this.#mayFill = true;
    if (this.#isFilling) return;
    this.#isFilling = true;
    await pause(REST_MS);
    while (this.#copy.cut.size > 0) {
      const { snapshots } = this.#copy;
      const page = await this.#backend.load({ after: this.#cursor, limit: PAGE_CHARACTERS });
      if (!page) break;
      for (const slice of slicesOf(page.parts)) {
        await nextTask();
        if (snapshots === this.#copy.snapshots) this.#take({ parts: slice, cut: [], bare: page.bare }, true);
      }
      this.#cursor = (snapshots === this.#copy.snapshots && page.next) || '';
      // A history that is still missing has lost its messages meanwhile.
      if (!page.next && snapshots === this.#copy.snapshots) this.#copy.cut.clear();
    }
    this.#isFilling = false;
  }

  /** To be called when the server answers again. */
  resume() {
    if (this.#mayFill) void this.fillUp();
  }

  /**
   * Loads earlier messages, until the page has `count` of a history or all, or the server doesn't answer. Callers share
   * requests, each for one piece.
   */
  async load(list: string, count = Infinity): Promise<void> {
    for (;;) {
      const missing = count - this.#copy.parts.textsBelow(list).size;
      if (missing <= 0 || !this.#copy.cut.has(list)) return;
      if (!(await (this.#requests.get(list) ?? this.#ask(list, missing)).answer)) return;
    }
  }

  /** Makes the pieces of a history larger from the next one on. */
  hurry(list: string) {
    this.#hurried.add(list);
  }

  /** Asks for the next piece of a history, together with all others that are asked for in the same task. */
  #ask(list: string, missing: number): Request {
    const most = this.#hurried.has(list) ? PAGE_CHARACTERS : PIECE_CHARACTERS;
    const limit = Math.min(most, missing * MESSAGE_CHARACTERS);
    let request = this.#open.get(limit);
    if (!request || request.lists.length >= TOGETHER) {
      const lists: string[] = [];
      request = { lists, answer: nextTask().then(() => this.#request(lists, limit)) };
      this.#open.set(limit, request);
    }
    request.lists.push(list);
    this.#requests.set(list, request);
    return request;
  }

  async #request(lists: readonly string[], limit: number): Promise<boolean> {
    if (this.#open.get(limit)?.lists === lists) this.#open.delete(limit);
    const { cut, snapshots } = this.#copy;
    // A plug-in may have read some of them meanwhile.
    const starts = lists.filter((list) => cut.has(list)).map((list) => [list, cut.get(list)!] as const);
    const before = Object.fromEntries(starts);
    const loaded = starts.length > 0 && (await this.#backend.load({ before, limit }));
    await nextTask();
    for (const list of lists) this.#requests.delete(list);
    if (loaded && snapshots === this.#copy.snapshots) this.#take(loaded, false);
    return loaded !== null;
  }

  /**
   * Loads a whole history for a plug-in, which can't wait: blocks the page until it is here. Whoever reads several in one
   * task mostly reads all, so each request brings more of those that come next.
   */
  loadNow(list: string) {
    const { cut, bare } = this.#copy;
    if (this.#atOnce === 0 || (!cut.has(list) && !bare.has(list))) return;
    const lacking = [...new Set([...cut.keys(), ...bare])];
    const start = lacking.indexOf(list);
    const lists = [...lacking.slice(start), ...lacking.slice(0, start)].slice(0, this.#atOnce);
    if (this.#atOnce === 1) void nextTask().then(() => (this.#atOnce = 1));
    const loaded = this.#backend.loadNow?.({ history: lists });
    this.#atOnce = loaded ? Math.min(1.5 * this.#atOnce, TOGETHER) : 0;
    if (loaded) this.#take(loaded, true);
  }

  /** Blocks the page until all histories are here. */
  completeNow() {
    if (this.#copy.cut.size + this.#copy.bare.size === 0) return;
    const rest = this.#backend.loadNow?.({ after: '' });
    if (!rest) return;
    this.#take(rest, true);
    this.#copy.cut.clear();
    this.#copy.bare.clear();
  }

  /** Whether a value lacks earlier messages, or pictures. Only the conversations have histories. */
  isMissingIn(key: string): boolean {
    return key === CONVERSATIONS_KEY && this.#copy.cut.size + this.#copy.bare.size > 0;
  }

  /**
   * Adds the earlier messages to a full snapshot, as far back as this page has them: their ends alone don't tell what was
   * deleted before. Completes with whether the server has answered.
   */
  async completeSnapshot(snapshot: LoadedStore): Promise<boolean> {
    const { parts, cut } = snapshot;
    // A page that has all of these gets them in fewer requests.
    const hasAll = this.#copy.cut.size === 0 && cut.every((list) => this.#copy.parts.get(list) !== undefined);
    let after: string | undefined = hasAll ? '' : undefined;
    while (cut.length > 0 && after !== undefined) {
      const page: LoadedStore | null = await this.#backend.load({ after, limit: PAGE_CHARACTERS });
      if (!page) return false;
      Object.assign(parts, page.parts);
      after = page.next;
      if (after === undefined) cut.length = 0;
    }
    for (;;) {
      const starts = cut.map((list) => [list, firstPlace(parts[list])] as const);
      const lacking = starts.filter(([list, start]) => this.#copy.reachesBefore(list, start)).slice(0, TOGETHER);
      if (lacking.length === 0) return true;
      const page = await this.#backend.load({ before: Object.fromEntries(lacking), limit: PIECE_CHARACTERS });
      if (!page) return false;
      for (const [list] of lacking) {
        parts[list] = { ...page.parts[list], ...parts[list] };
        if (!page.cut.includes(list)) cut.splice(cut.indexOf(list), 1);
      }
    }
  }

  /**
   * Puts loaded messages into the copy. Screens hear of them in the same task: a save in between would delete what they
   * don't have.
   */
  #take(loaded: Pick<LoadedStore, 'parts' | 'cut' | 'bare'>, isWhole: boolean) {
    const arrived = this.#copy.takeHistories(loaded, isWhole);
    if (arrived.size > 0) this.arrived.call(arrived);
  }
}

function* slicesOf(tree: PartTree): Generator<PartTree> {
  let slice: PartTree = {};
  let length = 0;
  for (const [list, messages] of Object.entries(tree)) {
    slice[list] = messages;
    length += Object.keys(messages).length;
    if (length < SLICE) continue;
    yield slice;
    slice = {};
    length = 0;
  }
  yield slice;
}
