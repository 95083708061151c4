/** Finds the memories and messages that mean the same as the user's words. */
import type { RecallQuery } from '../../chat/services.ts';
import type { CorpusItem } from './corpus.ts';

export interface RecallHit {
  id: string;
  item: CorpusItem;
  /** The cosine, from -1 to 1, or what the rerank model has given it. */
  score: number;
}

export interface RecallOptions {
  topK?: number;
  /** Leaves out messages: the prompt uses none. */
  memoriesOnly?: boolean;
}

/** Best first. Null when there are no vectors, or when it failed: callers then go by keywords alone. Never rejects. */
export async function recallMemoriesByVector(
  _query: RecallQuery,
  _options: RecallOptions = {},
): Promise<RecallHit[] | null> {
  return null;
}

/** The texts' indexes, best first. Null without a rerank model, or when it failed. */
export async function rerankMemoryTexts(_query: RecallQuery, _texts: readonly string[]): Promise<number[] | null> {
  return null;
}

/** Fills the caches that the prompt is built from, waiting no longer than a turn may. */
export async function prefetchMemoryVectorRecall(_query: RecallQuery): Promise<void> {}

/** What the prefetch has found for the same query; null when it found nothing in time. */
export function getPrefetchedMemoryRecall(_query: RecallQuery): readonly RecallHit[] | null {
  return null;
}

/** The same as scores from 0 to 1, by `memoryVectorTextKey` of the memories' texts. */
export function getMemoryVectorScoreMap(_query: RecallQuery): ReadonlyMap<string, number> | null {
  return null;
}

export const memoryVectorTextKey = (text: string): string => text.replace(/\s+/g, ' ').trim().toLowerCase();
