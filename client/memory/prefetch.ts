/** Looks up for a turn what its prompt needs, since a prompt is built without waiting. */
import { pause } from '../base/pause.ts';
import type { RecallQuery } from '../chat/services.ts';
import { changes } from '../state/changes.ts';

/** The longest that a turn waits. What is found later serves another attempt. */
const TIMEOUT_MS = 1200;

/** For how long a failed search isn't repeated: the steps of a task ask for the same within seconds. */
const RETRY_AFTER_MS = 60_000;

/** Searches whose hits are kept: turns of several conversations may run side by side. */
const MAX_LOOKUPS = 8;

interface Lookup<Hit> {
  /** Null until the search has found something. */
  hits: readonly Hit[] | null;
  /** Whether the next prompt with the same query may use this search, finished or not. */
  isCurrent: boolean;
  isOver: Promise<void>;
}

/**
 * Searches ahead of the prompt. `find` may give better hits after its first ones, and gives null when it has failed.
 */
export function prefetcher<Hit>(
  keyOf: (query: RecallQuery) => string,
  find: (query: RecallQuery) => AsyncIterable<readonly Hit[] | null>,
) {
  /** The searches by query, the latest last. */
  const lookups = new Map<string, Lookup<Hit>>();

  // Hits may be deleted memories by now; a running search leaves those out itself. New messages matter to no search,
  // since prompts use memories only.
  changes.memory.add(() => {
    for (const lookup of lookups.values()) Object.assign(lookup, { hits: null, isCurrent: false });
  });

  function start(query: RecallQuery): Lookup<Hit> {
    const lookup: Lookup<Hit> = { hits: null, isCurrent: true, isOver: Promise.resolve() };
    lookup.isOver = follow(lookup, query);
    return lookup;
  }

  async function follow(lookup: Lookup<Hit>, query: RecallQuery) {
    for await (const hits of find(query)) {
      if (hits) lookup.hits = hits;
      else setTimeout(() => (lookup.isCurrent = false), RETRY_AFTER_MS);
    }
  }

  return {
    /** Completes when all is found, or when the turn has waited long enough. */
    async prefetch(query: RecallQuery): Promise<void> {
      const key = keyOf(query);
      const known = lookups.get(key);
      const lookup = known?.isCurrent ? known : start(query);
      lookups.delete(key);
      lookups.set(key, lookup);
      if (lookups.size > MAX_LOOKUPS) lookups.delete(lookups.keys().next().value!);
      await Promise.race([lookup.isOver, pause(TIMEOUT_MS)]);
    },
    /** The hits for the same query; null when there are none, or not in time. */
    prefetched: (query: RecallQuery): readonly Hit[] | null => lookups.get(keyOf(query))?.hits ?? null,
  };
}
