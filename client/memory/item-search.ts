/**
 * The server's full-text search over the memory. Only its ranking counts: the texts are those of `state.memoryCore`.
 */
import { type DiaryEntry, memoryCoreEntryId } from '../../common/memory.ts';
import type { MemoryItemHit, MemorySearchReply } from '../../common/protocol/memory.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { state } from '../state/app-state.ts';
import { prefetcher } from './prefetch.ts';
import { memoryItemsFetch, memoryItemsProbe } from './requests.ts';

/**
 * The memories that fit the text, best first. Null when the search isn't there or has failed: callers then go by
 * keywords alone.
 */
export async function searchMemoryItems(text: string, { limit = 16, kind = '' } = {}): Promise<MemoryItemHit[] | null> {
  const query = text.trim();
  if (!query || (await memoryItemsProbe()) !== 'available') return null;
  try {
    const asked = new URLSearchParams({ q: query, limit: String(limit), ...(kind && { kind }) });
    const { items } = await memoryItemsFetch<MemorySearchReply>(`${ROUTES.memorySearch}?${asked}`);
    return Array.isArray(items) ? items : [];
  } catch (error) {
    console.warn('[记忆] 结构化检索失败，回退关键词', error);
    return null;
  }
}

const lookups = prefetcher(
  ({ text }) => text.trim(),
  async function* ({ text }) {
    // For all other kinds, the prompt makes its own ranking.
    yield searchMemoryItems(text, { kind: 'diary' });
  },
);

export const prefetchMemoryItemSearch = lookups.prefetch;
export const getPrefetchedMemoryItemHits = lookups.prefetched;

/** The diary entries that the hits stand for. A hit without one is a deleted memory. */
export function diaryEntriesOf(hits: readonly MemoryItemHit[]): DiaryEntry[] {
  const entries = new Map(state.memoryCore.diary.map((entry) => [memoryCoreEntryId('diary', entry), entry]));
  return hits.flatMap(({ id }) => entries.get(id) ?? []);
}
