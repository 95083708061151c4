/*
 * Drives the prefetcher on fake time with searches that the test answers by hand, to pin how long
 * a turn waits, when a search is reused, and what makes it run again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { changes } from '../state/changes.ts';
import { prefetcher } from './prefetch.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const query = { text: '海', conversation: null };

/** A search that finds what the test gives, when it gives it. */
function searching() {
  const searches: ((hits: string[] | null) => void)[] = [];
  const lookups = prefetcher(
    ({ text }) => text,
    async function* () {
      yield new Promise<string[] | null>((give) => searches.push(give));
    },
  );
  return { searches, ...lookups };
}

test('a turn waits a moment, and what is found later serves another attempt', async () => {
  const { searches, prefetch, prefetched } = searching();
  const isOver = vi.fn();
  const first = prefetch(query).then(isOver);
  await vi.advanceTimersByTimeAsync(1100);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  await first;
  expect(prefetched(query)).toBeNull();

  // The first search is still open, so this answer fills its hits, and the second `prefetch`
  // awaits that same search, which keeps the count of searches at 1.
  searches[0]!(['看海']);
  await prefetch(query);
  expect([prefetched(query), prefetched({ ...query, text: '山' }), searches.length]).toEqual([['看海'], null, 1]);
});

test('the steps of a task search once, until the memory changes', async () => {
  const { searches, prefetch, prefetched } = searching();
  const find = async (hits: string[] | null) => {
    const done = prefetch(query);
    // When an earlier search is reused, nothing was pushed and this call does nothing, so the hits
    // given here are dropped: that is why 看海 outlasts 海风 below.
    searches.pop()?.(hits);
    await done;
    return prefetched(query);
  };
  await find(['看海']);
  changes.conversations.call();
  expect(await find(['海风'])).toEqual(['看海']);
  changes.memory.call();
  expect(prefetched(query)).toBeNull();

  expect(await find(null), 'a failed search').toBeNull();
  expect(await find(['海风']), 'not asked again at once').toBeNull();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await find(['海风'])).toEqual(['海风']);
});
