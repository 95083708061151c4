import { valueKeyOf } from '../../../common/parts.ts';
import type { PartTree } from '../../../common/protocol/store.ts';
import { port } from '../../base/port.ts';
import type { LoadedStore, StoreBackend } from './backend.ts';
import type { Copy } from './copy.ts';

/** One request's share, some thousand messages. Decoding what has come blocks the page: some 20 ms for this much Chinese. */
const PAGE_CHARACTERS = 600_000;

/** The first moments of the page belong to what the user sees first. */
const REST_MS = 300;

/** So many parts are taken in one task, a few milliseconds' work. Only a longer history takes longer. */
const SLICE = 2000;

/**
 * A page starts with the ends of the histories. This brings the rest: in the background, one
 * history that a screen waits for, or all at once for a plug-in.
 */
export function createHistories(backend: StoreBackend, copy: Copy) {
  const arrived = port<[lists: string[]]>('[Store] 较早的消息没能显示');
  const requests = new Map<string, Promise<void>>();
  /** The background has brought every history up to here. */
  let cursor = '';
  let mayFill = false;
  let isFilling = false;

  /** Screens hear of it in the same task: a save in between would delete what they don't have. */
  function take(tree: PartTree) {
    const lists = copy.takeHistories(tree);
    if (lists.length > 0) arrived.call(lists);
  }

  async function fillUp() {
    mayFill = true;
    if (isFilling) return;
    isFilling = true;
    await later(REST_MS);
    while (copy.cut.size > 0) {
      const page = await backend.load({ after: cursor, limit: PAGE_CHARACTERS });
      if (!page) break;
      for (const slice of slicesOf(page.parts)) {
        await later();
        take(slice);
      }
      cursor = page.next ?? '';
      // A history that is still missing has lost its messages meanwhile.
      if (!page.next) copy.cut.clear();
    }
    isFilling = false;
  }

  async function request(list: string) {
    const loaded = await backend.load({ history: list });
    await later();
    requests.delete(list);
    if (loaded) take(loaded.parts);
    // The caller decodes the history next, which is long enough for a task of its own.
    await later();
  }

  return {
    arrived,
    fillUp,

    /** To be called when the server answers again. */
    resume: () => void (mayFill && fillUp()),

    /** Concurrent callers share one request. */
    load(list: string): Promise<void> {
      if (!copy.cut.has(list)) return Promise.resolve();
      const running = requests.get(list) ?? request(list);
      requests.set(list, running);
      return running;
    },

    /** The same for a plug-in, which can't wait: blocks the page until this history is here. */
    loadNow(list: string) {
      const loaded = copy.cut.has(list) && backend.loadNow({ history: list });
      if (loaded) take(loaded.parts);
    },

    /** Whether a value lacks earlier messages. Only one value has histories. */
    isMissingIn(key: string): boolean {
      const [list] = copy.cut;
      return list !== undefined && valueKeyOf(list) === key;
    },

    /** Blocks the page until all histories are here. */
    completeNow() {
      if (copy.cut.size === 0) return;
      const rest = backend.loadNow({ after: cursor });
      if (!rest) return;
      take(rest.parts);
      copy.cut.clear();
    },

    /** Adds the histories of which a snapshot has only the end. */
    async completeSnapshot(snapshot: LoadedStore): Promise<boolean> {
      let after: string | undefined = '';
      while (snapshot.cut.length > 0 && after !== undefined) {
        const page: LoadedStore | null = await backend.load({ after, limit: PAGE_CHARACTERS });
        if (!page) return false;
        Object.assign(snapshot.parts, page.parts);
        after = page.next;
      }
      snapshot.cut = [];
      return true;
    },
  };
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

const later = (ms = 0) => new Promise((wait) => setTimeout(wait, ms));
