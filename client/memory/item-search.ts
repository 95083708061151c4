/** The server's full-text search over the memory. It only says what is relevant: the texts are those of `state.memoryCore`. */
import { type DiaryEntry, memoryCoreEntryId } from '../../common/memory.ts';
import { type MemoryItemHit, type MemorySearchReply, ROUTES } from '../../common/protocol.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import type { RecallQuery } from '../chat/services.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { memoryItemsFetch, memoryItemsProbe } from './requests.ts';

const PREFETCH_TIMEOUT_MS = 1200;
/** Turns of several conversations may run side by side. */
const MAX_QUERIES = 8;

/** Best first. Null when the search isn't there or has failed: callers then go by keywords alone. */
export async function searchMemoryItems(text: string, { limit = 16, kind = '' } = {}): Promise<MemoryItemHit[] | null> {
  const query = text.trim();
  if (!query || !(await memoryItemsProbe())) return null;
  try {
    const asked = new URLSearchParams({ q: query, limit: String(limit), ...(kind && { kind }) });
    const { items } = await memoryItemsFetch<MemorySearchReply>(`${ROUTES.memorySearch}?${asked}`);
    return Array.isArray(items) ? items : [];
  } catch (error) {
    console.warn('[记忆] 结构化检索失败，回退关键词', error);
    return null;
  }
}

/** By the words, the latest last. Each step of a task asks for the same ones. */
const found = new Map<string, readonly MemoryItemHit[]>();
let memoryVersion = 0;

changes.memory.add(() => {
  memoryVersion += 1;
  found.clear();
});

/** Finds what the next prompt reads, waiting no longer than a turn may. Never rejects. */
export async function prefetchMemoryItemSearch({ text }: RecallQuery): Promise<void> {
  const query = text.trim();
  if (found.has(query)) return;
  const version = memoryVersion;
  const search = unlessStopped(AbortSignal.timeout(PREFETCH_TIMEOUT_MS), () =>
    // The prompt ranks all other kinds itself.
    searchMemoryItems(query, { kind: 'diary' }),
  );
  const hits = await search.catch(() => null);
  // What was deleted meanwhile may be among them.
  if (!hits || version !== memoryVersion) return;
  found.set(query, hits);
  if (found.size > MAX_QUERIES) found.delete(found.keys().next().value!);
}

/** What the prefetch has found for the same words; null when it found nothing in time. */
export const getPrefetchedMemoryItemHits = ({ text }: RecallQuery): readonly MemoryItemHit[] | null =>
  found.get(text.trim()) ?? null;

/** The diary by the ids of the hits. */
export const memoryItemsDiaryLookup = (): ReadonlyMap<string, DiaryEntry> =>
  new Map(state.memoryCore.diary.map((entry) => [memoryCoreEntryId('diary', entry), entry]));
