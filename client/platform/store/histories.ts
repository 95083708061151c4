import { partAbove } from '../../../common/parts.ts';
import type { StorePatch } from '../../../common/protocol.ts';
import { port } from '../../base/port.ts';
import type { LoadedStore, StoreBackend } from './backend.ts';
import type { Copy, History } from './copy.ts';

/** One request's share: some ten thousand messages. */
const PAGE_CHARACTERS = 2_000_000;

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
  function take(histories: readonly History[]) {
    const lists = copy.takeHistories(histories);
    if (lists.length > 0) arrived.call(lists);
  }

  async function fillUp() {
    mayFill = true;
    if (isFilling) return;
    isFilling = true;
    while (copy.cut.size > 0) {
      const page = await backend.load({ after: cursor, limit: PAGE_CHARACTERS });
      if (!page) break;
      for (const slice of slicesOf(historiesIn(page.data))) {
        await nextTask();
        take(slice);
      }
      cursor = page.next ?? '';
      // A history that is still missing has lost its messages meanwhile.
      if (!page.next) copy.cut.clear();
    }
    isFilling = false;
  }

  async function request(list: string) {
    const loaded = await backend.load({ below: list });
    await nextTask();
    requests.delete(list);
    if (loaded) take([[list, Object.entries(loaded.data)]]);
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

    /** Whether a value lacks earlier messages. */
    isMissingIn: (key: string) => [...copy.cut].some((list) => list.startsWith(`${key}/`)),

    /** Blocks the page until all histories are here. */
    completeNow() {
      if (copy.cut.size === 0) return;
      const rest = backend.loadNow({ after: cursor });
      if (!rest) return;
      take(historiesIn(rest.data));
      copy.cut.clear();
    },

    /** Adds the histories of which a snapshot has only the end. */
    async completeSnapshot(snapshot: LoadedStore): Promise<boolean> {
      let after: string | undefined = '';
      while (snapshot.cut.length > 0 && after !== undefined) {
        const page: LoadedStore | null = await backend.load({ after, limit: PAGE_CHARACTERS });
        if (!page) return false;
        Object.assign(snapshot.data, page.data);
        after = page.next;
      }
      snapshot.cut = [];
      return true;
    },
  };
}

function historiesIn(data: StorePatch): History[] {
  const histories = new Map<string, [part: string, text: string | null][]>();
  for (const entry of Object.entries(data)) {
    const list = partAbove(entry[0]);
    const entries = histories.get(list);
    if (entries) entries.push(entry);
    else histories.set(list, [entry]);
  }
  return [...histories];
}

function* slicesOf(histories: readonly History[]) {
  let [from, length] = [0, 0];
  for (const [index, [, entries]] of histories.entries()) {
    length += entries.length;
    if (length < SLICE && index < histories.length - 1) continue;
    yield histories.slice(from, index + 1);
    [from, length] = [index + 1, 0];
  }
}

const nextTask = () => new Promise((next) => setTimeout(next));
