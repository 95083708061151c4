import { valueKeyOf } from '../../../common/parts.ts';
import type { PartTree } from '../../../common/protocol/store.ts';
import { nextTask } from '../../base/in-slices.ts';
import { pause } from '../../base/pause.ts';
import { port } from '../../base/port.ts';
import type { LoadedStore, StoreBackend } from './backend.ts';
import type { Copy } from './copy.ts';

/** The size of one reply, some thousand messages. Decoding it blocks the page: some 20 ms for this much Chinese. */
const PAGE_CHARACTERS = 600_000;

/** The pause before the background begins: the first moments of the page belong to what the user sees first. */
const REST_MS = 300;

/** The number of parts taken in one task, a few milliseconds' work. Only a longer history takes longer. */
const SLICE = 2000;

/**
 * Loads the earlier messages, since a page starts with only the ends of the histories: all in the background, one
 * history that a screen waits for, or all at once for a plug-in.
 */
export class Histories {
  readonly arrived = port<[lists: string[]]>('[Store] 较早的消息没能显示');
  readonly #backend: StoreBackend;
  readonly #copy: Copy;
  readonly #requests = new Map<string, Promise<void>>();
  /** The last history that the background has loaded; it goes through them in order. */
  #cursor = '';
  #mayFill = false;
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
      const page = await this.#backend.load({ after: this.#cursor, limit: PAGE_CHARACTERS });
      if (!page) break;
      for (const slice of slicesOf(page.parts)) {
        await nextTask();
        this.#take(slice);
      }
      this.#cursor = page.next ?? '';
      // A history that is still missing has lost its messages meanwhile.
      if (!page.next) this.#copy.cut.clear();
    }
    this.#isFilling = false;
  }

  /** To be called when the server answers again. */
  resume() {
    if (this.#mayFill) void this.fillUp();
  }

  /**
   * Loads a whole history. Completes when it is here, or when the server doesn't answer. Concurrent callers share one
   * request.
   */
  load(list: string): Promise<void> {
    if (!this.#copy.cut.has(list)) return Promise.resolve();
    const running = this.#requests.get(list) ?? this.#request(list);
    this.#requests.set(list, running);
    return running;
  }

  async #request(list: string) {
    const loaded = await this.#backend.load({ history: list });
    await nextTask();
    this.#requests.delete(list);
    if (loaded) this.#take(loaded.parts);
    // The caller decodes the history next, which takes long enough for a task of its own.
    await nextTask();
  }

  /** Loads a whole history for a plug-in, which can't wait: blocks the page until it is here. */
  loadNow(list: string) {
    const loaded = this.#copy.cut.has(list) && this.#backend.loadNow?.({ history: list });
    if (loaded) this.#take(loaded.parts);
  }

  /** Blocks the page until all histories are here. */
  completeNow() {
    if (this.#copy.cut.size === 0) return;
    const rest = this.#backend.loadNow?.({ after: this.#cursor });
    if (!rest) return;
    this.#take(rest.parts);
    this.#copy.cut.clear();
  }

  /** Whether a value lacks earlier messages. Only the conversations have histories. */
  isMissingIn(key: string): boolean {
    const [list] = this.#copy.cut;
    return list !== undefined && valueKeyOf(list) === key;
  }

  /** Adds the histories of which a snapshot has only the end. Completes with whether the server has answered. */
  async completeSnapshot(snapshot: LoadedStore): Promise<boolean> {
    let after: string | undefined = '';
    while (snapshot.cut.length > 0 && after !== undefined) {
      const page: LoadedStore | null = await this.#backend.load({ after, limit: PAGE_CHARACTERS });
      if (!page) return false;
      Object.assign(snapshot.parts, page.parts);
      after = page.next;
    }
    snapshot.cut = [];
    return true;
  }

  /**
   * Puts loaded messages into the copy. Screens hear of them in the same task: a save in between would delete what they
   * don't have.
   */
  #take(tree: PartTree) {
    const lists = this.#copy.takeHistories(tree);
    if (lists.length > 0) this.arrived.call(lists);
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
