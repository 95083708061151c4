/** The server's copy of an index, one bucket for each embedding model. */
import type { MemoryIndexReply, MemoryIndexWrite, VectorRecord } from '../../../common/protocol/memory.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { memoryItemsFetch, MemoryRequestError } from '../requests.ts';

/** The number of ids or vectors in one request. With more of the longest vectors, the page would visibly hang. */
const CHUNK = 64;

/** The number of vectors in one reply. */
const READ_CHUNK = 256;

const post = (step: string, body: MemoryIndexWrite) =>
  memoryItemsFetch<{ buildId?: string }>(`${ROUTES.memoryIndex}/${step}`, body);

/** Reads all vectors of a bucket in several replies: reading them out of a single one would visibly stop the page. */
export async function* readBucket(fingerprint: string): AsyncGenerator<MemoryIndexReply> {
  for (let after: string | null | undefined = ''; typeof after === 'string';) {
    const query = new URLSearchParams({ fingerprint, after, limit: String(READ_CHUNK) });
    const reply: MemoryIndexReply = await memoryItemsFetch(`${ROUTES.memoryIndex}?${query}`);
    yield reply;
    after = reply.last;
  }
}

export const resetBucket = (fingerprint: string) => post('reset', { fingerprint });

/**
 * Begins to write a bucket and returns the build's id. The later build ends an earlier one, so that two pages don't pay
 * for the same vectors. The id is empty where the server knows no builds; vectors are written all the same then.
 */
export async function beginBuild(fingerprint: string, dims: number): Promise<string> {
  try {
    return (await post('begin', { fingerprint, dims })).buildId ?? '';
  } catch (error) {
    if ([undefined, 404, 501].includes((error as MemoryRequestError).status)) return '';
    throw error;
  }
}

/** Ends a build. All its vectors are written already; the reply only tells whether another page has taken over. */
export const commitBuild = (fingerprint: string, buildId: string) =>
  post('commit', { fingerprint, buildId }).catch((error) => {
    if (isSuperseded(error)) throw error;
    console.warn('[记忆] 提交 SQLite 向量构建失败', error);
  });

/** Whether another page has begun a build since. */
export const isSuperseded = (error: unknown) => error instanceof MemoryRequestError && error.status === 409;

export async function deleteFromBucket(fingerprint: string, ids: readonly string[]) {
  for (let at = 0; at < ids.length; at += CHUNK) await post('delete', { fingerprint, ids: ids.slice(at, at + CHUNK) });
}

/** Writes vectors into a bucket. `read` makes the record of an id, just before it is sent. */
export async function addToBucket(
  build: { fingerprint: string; dims: number; buildId: string },
  ids: readonly string[],
  read: (id: string) => VectorRecord,
) {
  for (let at = 0; at < ids.length; at += CHUNK)
    await post('upsert', { ...build, items: ids.slice(at, at + CHUNK).map((id) => ({ id, ...read(id) })) });
}
