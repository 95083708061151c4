/** The vectors of one embedding model, and where they are kept: on the server, or in the store where it has no memory. */
import type { MemoryIndexReply, VectorRecord } from '../../../common/protocol/memory.ts';
import { fromBase64, toBase64 } from '../../base/base64.ts';
import { inSlices } from '../../base/in-slices.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { Store } from '../../platform/store/index.ts';
import { MemoryRequestError } from '../requests.ts';
import {
  addToBucket,
  beginBuild,
  commitBuild,
  deleteFromBucket,
  isSuperseded,
  readBucket,
  resetBucket,
} from './bucket.ts';

/** The name of the index's copy in the store. The copy is deleted once the server keeps the index. */
const STORE_KEY = 'ostrel_memory_vectors';

/** The size of the store's copy in characters: a value of the store is sent as a whole. */
const STORE_BUDGET = 6 * 1024 * 1024;

/** The characters that a vector takes in the store beyond its base64. */
const RECORD_OVERHEAD = 128;

const MAX_VECTORS = 3000;

type StoredIndex = Required<Pick<MemoryIndexReply, 'fingerprint' | 'dims' | 'items'>>;

interface StoredVector {
  hash: string;
  bytes: Uint8Array;
}

export interface VectorIndex {
  readonly fingerprint: string;
  /** The length of every vector; 0 while that isn't known. */
  dims: number;
  /** The vectors by the ids of the corpus. */
  readonly vectors: Map<string, StoredVector>;
  /** The ids of vectors added, replaced or deleted since the last save. */
  readonly unsaved: Set<string>;
  isOnServer: boolean;
  /** The id of the server's build; null until something is to be written. */
  buildId: string | null;
}

/**
 * Reads the index. Throws when the server doesn't give it: only its answer that it has no memory makes the store keep the
 * index, since all vectors that the store lacks are paid for again.
 */
export async function openIndex(fingerprint: string): Promise<VectorIndex> {
  try {
    return await readServerCopy(fingerprint);
  } catch (error) {
    if (!(error instanceof MemoryRequestError && error.isMissing)) throw error;
    return (await readStoreCopy(fingerprint)) ?? emptyIndex(fingerprint, false);
  }
}

async function readServerCopy(fingerprint: string): Promise<VectorIndex> {
  const index = emptyIndex(fingerprint, true);
  for await (const { dims = 0, items = {} } of readBucket(fingerprint)) {
    index.dims = dims;
    await addStored(index, items);
  }
  return index;
}

const emptyIndex = (fingerprint: string, isOnServer: boolean): VectorIndex => ({
  fingerprint,
  dims: 0,
  vectors: new Map(),
  unsaved: new Set(),
  isOnServer,
  buildId: null,
});

/** Adds stored vectors to the index. Damaged ones are left out, and so made anew. */
async function addStored({ vectors, dims }: VectorIndex, items: StoredIndex['items']) {
  for await (const [id, { h, v }] of inSlices(Object.entries(items))) {
    const bytes = fromBase64(v);
    if (bytes?.length === dims) vectors.set(id, { hash: h, bytes });
  }
}

/** The index as the store has it; null when there is none for this model. */
async function readStoreCopy(fingerprint: string): Promise<VectorIndex | null> {
  const copy = parseJson(Store.getItem(STORE_KEY) ?? '') as StoredIndex | null;
  if (!isRecord(copy) || copy.fingerprint !== fingerprint || !isRecord(copy.items)) return null;
  const index = { ...emptyIndex(fingerprint, false), dims: copy.dims };
  await addStored(index, copy.items);
  if (index.vectors.size === Object.keys(copy.items).length) return index;
  console.warn('[记忆] Store 向量索引里有坏条目，丢弃并重建');
  return null;
}

/** Moves the store's copy to the server: its vectors have been paid for. */
export async function moveStoreCopy(index: VectorIndex) {
  if (!index.isOnServer || Store.getItem(STORE_KEY) === null) return;
  const copy = await readStoreCopy(index.fingerprint);
  const missing = copy?.dims === index.dims ? [...copy.vectors].filter(([id]) => !index.vectors.has(id)) : [];
  for (const [id, vector] of missing) setVector(index, id, vector);
  await saveIndex(index);
  if (!index.isOnServer) return;
  Store.removeItem(STORE_KEY);
  if (missing.length > 0) console.log(`[记忆] 向量索引已从 Store 迁移到 SQLite（${missing.length} 条）`);
}

/** How many vectors can be kept. */
export function capacityOf({ isOnServer, dims }: VectorIndex): number {
  const size = Math.ceil(dims / 3) * 4 + RECORD_OVERHEAD;
  return isOnServer ? MAX_VECTORS : Math.max(1, Math.min(MAX_VECTORS, Math.floor(STORE_BUDGET / size)));
}

/** Sets the vector of an item, or deletes the item. */
export function setVector({ vectors, unsaved }: VectorIndex, id: string, vector?: StoredVector) {
  if (vector) vectors.set(id, vector);
  else vectors.delete(id);
  unsaved.add(id);
}

/** Saves the changed vectors. Throws only when another page has begun to write the same ones. */
export async function saveIndex(index: VectorIndex) {
  if (index.unsaved.size === 0) return;
  if (index.isOnServer) {
    try {
      await saveToBucket(index);
    } catch (error) {
      if (isSuperseded(error)) throw error;
      console.warn('[记忆] SQLite 向量索引写入失败，回退 Store', error);
      index.isOnServer = false;
    }
  }
  if (!index.isOnServer) await saveToStore(index);
  index.unsaved.clear();
}

async function saveToBucket(index: VectorIndex) {
  const { fingerprint, dims, vectors } = index;
  const [kept, gone]: [string[], string[]] = [[], []];
  for (const id of index.unsaved) (vectors.has(id) ? kept : gone).push(id);
  await deleteFromBucket(fingerprint, gone);
  if (kept.length === 0) return;
  const buildId = (index.buildId ??= await beginBuild(fingerprint, dims));
  await addToBucket({ fingerprint, dims, buildId }, kept, (id) => recordOf(index, id));
}

async function saveToStore(index: VectorIndex) {
  const { fingerprint, dims, vectors } = index;
  const copy: StoredIndex = { fingerprint, dims, items: {} };
  for await (const id of inSlices([...vectors.keys()].slice(0, capacityOf(index))))
    copy.items[id] = recordOf(index, id);
  Store.setItem(STORE_KEY, JSON.stringify(copy));
}

function recordOf({ vectors }: VectorIndex, id: string): VectorRecord {
  const { hash, bytes } = vectors.get(id)!;
  return { h: hash, v: toBase64(bytes) };
}

/** Ends the build that the saves have begun. */
export async function commitIndex(index: VectorIndex) {
  const { fingerprint, buildId } = index;
  index.buildId = null;
  if (buildId) await commitBuild(fingerprint, buildId);
}

/** Deletes all vectors of the model. */
export async function clearIndex(index: VectorIndex) {
  index.vectors.clear();
  index.unsaved.clear();
  if (!index.isOnServer) return Store.removeItem(STORE_KEY);
  await resetBucket(index.fingerprint).catch((error) => {
    console.warn('[记忆] 清空 SQLite 向量桶失败，回退 Store', error);
    index.isOnServer = false;
  });
}
