/** Finds the memories and messages that mean the same as the user's words. */
import { inSlices } from '../../base/in-slices.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import type { RecallQuery } from '../../chat/services.ts';
import { callRerankAPI } from '../../providers/auxiliary/rerank.ts';
import { resolveModelFingerprint } from '../../providers/auxiliary/targets.ts';
import { prefetcher } from '../prefetch.ts';
import { type CorpusItem, memoryItems } from './corpus.ts';
import { embeddingFingerprint, embedInBatches, MAX_CHARS } from './embedding.ts';
import { cosine, quantise } from './quantised.ts';
import { hasRightLength, type Indexed, updateIndex } from './update.ts';

const TOP_K = 24;

/** The least number of candidates that the rerank model sees, and the most that it chooses. */
const RERANK_K = 12;

export interface RecallHit {
  item: CorpusItem;
  /** The similarity of the vectors, or the rerank model's score. Falls from hit to hit. */
  score: number;
}

interface RecallOptions {
  topK?: number;
  /** Leaves out messages, as the prompt wants it. */
  memoriesOnly?: boolean;
}

/**
 * The memories and messages closest in meaning to the query, best first. Null when there are no vectors or the search
 * has failed: callers then go by keywords alone. Never rejects.
 */
export async function recallMemoriesByVector(
  query: RecallQuery,
  { topK = TOP_K, memoriesOnly = false }: RecallOptions = {},
): Promise<RecallHit[] | null> {
  const nearest = await findNearest(query, { topK: Math.max(topK, RERANK_K), memoriesOnly });
  return nearest && (await chosenFirst(query, nearest)).slice(0, topK);
}

async function findNearest(query: RecallQuery, options: Required<RecallOptions>): Promise<RecallHit[] | null> {
  const text = query.text.trim();
  const fingerprint = embeddingFingerprint(query.conversation);
  if (!text || !fingerprint) return null;
  try {
    const update = updateIndex(fingerprint);
    const indexed = await (options.memoriesOnly ? update.memories : update.all);
    if (!indexed) return null;
    if (indexed.items.length === 0) return [];
    const { value: [vector] = [] } = await embedInBatches([text], fingerprint).next();
    if (!vector || !hasRightLength(indexed.index, vector)) return null;
    return (await compare(quantise(vector), indexed)).slice(0, options.topK);
  } catch (error) {
    console.warn('[记忆] 向量召回失败，回退关键词', error);
    return null;
  }
}

/** All items that have something in common with the query, closest first. */
async function compare(query: Uint8Array, { index, items }: Indexed): Promise<RecallHit[]> {
  const hits: RecallHit[] = [];
  for await (const item of inSlices(items)) {
    const vector = index.vectors.get(item.id);
    const score = vector ? cosine(query, vector.bytes) : 0;
    if (score > 0) hits.push({ item, score });
  }
  return hits.sort((one, other) => other.score - one.score);
}

/**
 * Puts what the rerank model chooses in front, in its order. The other hits follow in theirs with lower scores, since
 * the prompt goes by scores.
 */
async function chosenFirst(query: RecallQuery, hits: RecallHit[]): Promise<RecallHit[]> {
  const texts = hits.map(({ item }) => item.text);
  const scores = await rerank(query, texts, { topN: RERANK_K, otherwise: '保留向量顺序' });
  if (!scores) return stillThere(hits);
  const chosen = [...scores].map(([at, score]) => ({ ...hits[at]!, score }));
  const lowest = chosen.at(-1)?.score ?? 0;
  const others = hits.filter((_hit, at) => !scores.has(at)).map((hit) => ({ ...hit, score: lowest - (1 - hit.score) }));
  return stillThere([...chosen, ...others]);
}

/** Leaves out memories that were deleted or changed meanwhile. */
function stillThere(hits: readonly RecallHit[]): RecallHit[] {
  const hashes = new Map(memoryItems().map(({ id, hash }) => [id, hash]));
  return hits.filter(({ item }) => item.message || hashes.get(item.id) === item.hash);
}

/** The scores of the best texts by their indexes, best first. Null without a rerank model, or when it failed. */
async function rerank(
  { text, conversation }: RecallQuery,
  texts: readonly string[],
  { topN = texts.length, otherwise }: { topN?: number; otherwise: string },
): Promise<ReadonlyMap<number, number> | null> {
  const query = text.trim();
  if (!query || texts.length < 2 || !resolveModelFingerprint('rerank', '', conversation)) return null;
  try {
    const documents = texts.map((document) => cutText(document, MAX_CHARS));
    const { results } = await callRerankAPI(query, documents, { topN: Math.min(topN, texts.length), conversation });
    return new Map(results.map(({ index, relevanceScore }) => [index, relevanceScore]));
  } catch (error) {
    console.warn(`[记忆] 重排序失败，${otherwise}`, error);
    return null;
  }
}

/** The texts' indexes, best first. Null without a rerank model, or when it failed. */
export async function rerankMemoryTexts(query: RecallQuery, texts: readonly string[]): Promise<number[] | null> {
  const scores = await rerank(query, texts, { otherwise: '保留原顺序' });
  return scores && [...scores.keys()];
}

/** Hits serve later queries with the same words and the same models. */
const keyOf = ({ text, conversation }: RecallQuery) =>
  [embeddingFingerprint(conversation), resolveModelFingerprint('rerank', '', conversation), text.trim()].join('\n');

const lookups = prefetcher(keyOf, async function* (query): AsyncGenerator<RecallHit[] | null> {
  const nearest = await findNearest(query, { topK: TOP_K, memoriesOnly: true });
  yield nearest && stillThere(nearest);
  // The rerank model may take longer than a turn waits.
  if (nearest) yield chosenFirst(query, nearest);
});

export const prefetchMemoryVectorRecall = lookups.prefetch;
export const getPrefetchedMemoryRecall = lookups.prefetched;

/** The prefetched hits as scores from 0 to 1, by `memoryVectorTextKey` of the memories' texts. */
export function getMemoryVectorScoreMap(query: RecallQuery): ReadonlyMap<string, number> | null {
  const hits = getPrefetchedMemoryRecall(query);
  if (!hits?.length) return null;
  const scores = new Map<string, number>();
  for (const { item, score } of hits) {
    const key = memoryVectorTextKey(item.text);
    scores.set(key, Math.max(score, scores.get(key) ?? 0));
  }
  return scores;
}

export const memoryVectorTextKey = (text: string): string => inOneLine(text).toLowerCase();
