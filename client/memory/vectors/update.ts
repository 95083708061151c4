/**
 * Keeps an index in step with memories and messages. Each turn embeds the texts that are new since the last one: first
 * memories, for which it waits a moment (`../prefetch.ts`), then messages. After a failure, the next turn goes on with
 * what is still missing.
 */
import { inSlices } from '../../base/in-slices.ts';
import { serverReached, whenLoaded } from '../../platform/store/index.ts';
import { changes } from '../../state/changes.ts';
import { memoryIsRead, readMemoryFirst } from '../core.ts';
import { isSuperseded } from './bucket.ts';
import { type CorpusItem, isOfMessage, memoryItems, newestMessageItems } from './corpus.ts';
import { embeddingFingerprint, embedInBatches, trialLength } from './embedding.ts';
import { quantise } from './quantised.ts';
import {
  capacityOf,
  clearIndex,
  commitIndex,
  moveStoreCopy,
  openIndex,
  saveIndex,
  setVector,
  type VectorIndex,
} from './vector-index.ts';

/** Saved in between, since a first build takes minutes, and what it has cost is to last. */
const SAVE_EVERY_BATCHES = 10;

export interface Indexed {
  index: VectorIndex;
  /** The items whose vectors are in the index, memories first. */
  items: CorpusItem[];
}

/** An update of the index. One runs at a time; whoever asks meanwhile shares it. */
interface Update {
  fingerprint: string;
  /** Ready first, since a turn waits for memories alone. Null when the update has failed. */
  memories: Promise<Indexed | null>;
  all: Promise<Indexed | null>;
  isOver: boolean;
  /** Whether memories or messages have changed since the update began. */
  isOutdated: boolean;
}

let index: VectorIndex | null = null;
let update: Update | null = null;

/** The model has answered with vectors of another length than the stored ones. */
let isLengthDoubted = false;

const noteChange = () => update && (update.isOutdated = true);
changes.memory.add(noteChange);
changes.conversations.add(noteChange);

/** Makes the next update read the index again. */
function dropIndex() {
  index = null;
  noteChange();
}

// Saves may have failed only because the server was away.
serverReached.add((isThere) => isThere && index?.isOnServer === false && dropIndex());

/** The update that is running, or a new one if anything has changed since the last. */
export function updateIndex(fingerprint: string): Update {
  const isCurrent = update?.fingerprint === fingerprint && !(update.isOver && update.isOutdated);
  return isCurrent ? update! : (update = startUpdate(fingerprint, update));
}

function startUpdate(fingerprint: string, earlier: Update | null): Update {
  const memories = unlessFailed(async () => {
    await earlier?.all;
    return indexMemories(fingerprint);
  });
  const all = memories.then((indexed) => indexed && unlessFailed(() => indexMessages(indexed)));
  const started: Update = { fingerprint, memories, all, isOver: false, isOutdated: false };
  void all.then((indexed) => {
    started.isOver = true;
    started.isOutdated ||= !indexed;
  });
  return started;
}

async function unlessFailed<T>(work: () => Promise<T>): Promise<T | null> {
  try {
    return await work();
  } catch (error) {
    if (isSuperseded(error)) {
      console.warn('[记忆] 本次向量构建已被新的 begin 取代，放弃这轮索引');
      dropIndex();
    } else console.warn('[记忆] 向量索引重建失败，召回回退关键词', error);
    return null;
  }
}

async function indexMemories(fingerprint: string): Promise<Indexed> {
  await readMemoryFirst();
  index = await indexFor(fingerprint);
  const items = memoryItems().slice(0, capacityOf(index));
  // If the server has only been too slow to send the memory, its vectors stay.
  if (memoryIsRead() || !index.isOnServer) dropOthers(index, items, (id) => !isOfMessage(id));
  await embedMissing(index, items);
  return { index, items };
}

async function indexMessages({ index, items: memories }: Indexed): Promise<Indexed> {
  // Until then, the page may know of no conversation.
  await whenLoaded;
  const { items, isWhole } = await newestMessageItems(capacityOf(index) - memories.length);
  if (isWhole) dropOthers(index, items, isOfMessage);
  await embedMissing(index, items);
  await commitIndex(index);
  return { index, items: [...memories, ...items] };
}

/** Deletes the vectors of this kind that no item has any more. */
function dropOthers(index: VectorIndex, items: readonly CorpusItem[], isOfKind: (id: string) => boolean) {
  const known = new Set(items.map(({ id }) => id));
  for (const id of index.vectors.keys()) if (isOfKind(id) && !known.has(id)) setVector(index, id);
}

/** The index, read before the first turn so that this doesn't wait for it. */
let readAhead: Promise<VectorIndex | null> | null = null;

/** Reads the index ahead. Costs nothing: no text is embedded. */
export function readIndexAhead() {
  const fingerprint = embeddingFingerprint();
  if (fingerprint) readAhead = openIndex(fingerprint).catch(() => null);
}

async function indexFor(fingerprint: string): Promise<VectorIndex> {
  if (index?.fingerprint === fingerprint) return index;
  const ahead = await readAhead;
  readAhead = null;
  const opened = ahead?.fingerprint === fingerprint ? ahead : await openIndex(fingerprint);
  if (isLengthDoubted || opened.dims === 0) {
    const dims = await trialLength(fingerprint).catch((error: Error) => {
      throw new Error(`换嵌入模型校验失败，旧向量未清空：${error.message}`);
    });
    if (opened.dims !== dims && opened.vectors.size > 0) {
      console.warn('[记忆] 查询向量维度与索引桶不一致，清空该桶并回退关键词');
      await clearIndex(opened);
    }
    opened.dims = dims;
    isLengthDoubted = false;
  }
  await moveStoreCopy(opened);
  return opened;
}

async function embedMissing(index: VectorIndex, items: readonly CorpusItem[]) {
  const missing = items.filter(({ id, hash }) => index.vectors.get(id)?.hash !== hash);
  const texts = missing.map(({ text }) => text);
  let [done, batches] = [0, 0];
  try {
    for await (const vectors of inSlices(embedInBatches(texts, index.fingerprint))) {
      if (vectors.some((vector) => vector && !hasRightLength(index, vector)))
        throw new Error('嵌入维度在建索引过程中发生变化，已中止');
      for (const vector of vectors) {
        const { id, hash } = missing[done++]!;
        // A refused text gets zeros, which are like nothing, so that it isn't sent each time.
        setVector(index, id, { hash, bytes: quantise(vector ?? Array(index.dims).fill(0)) });
      }
      if (++batches % SAVE_EVERY_BATCHES === 0) await saveIndex(index);
    }
  } finally {
    await saveIndex(index);
  }
}

/**
 * Whether the vector fits the index. If not, the next update finds out whether the model has changed or has made a
 * mistake.
 */
export function hasRightLength({ dims }: VectorIndex, vector: readonly number[]): boolean {
  if (vector.length === dims) return true;
  isLengthDoubted = true;
  dropIndex();
  return false;
}
