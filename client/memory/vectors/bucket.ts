/** The server's copy of an index, one bucket for each embedding model. */
import type { MemoryIndexReply, MemoryIndexWrite, VectorRecord } from '../../../common/protocol/memory.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { memoryItemsFetch, MemoryRequestError } from '../requests.ts';

/** Ids or vectors in one request. With more of the longest vectors, the page would be felt to stop. */
const CHUNK = 64;

/** Vectors in one reply. */
const READ_CHUNK = 256;

const post = (step: string, body: MemoryIndexWrite) =>
  memoryItemsFetch<{ buildId?: string }>(`${ROUTES.memoryIndex}/${step}`, body);

/** In several replies: to read all vectors out of one would stop the page for as long as a blink. */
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
 * Keeps two pages from paying for the same vectors: the later build ends the earlier one. Empty where the server knows
 * no builds; vectors are written all the same then.
 */
export async function beginBuild(fingerprint: string, dims: number): Promise<string> {
  try {
    return (await post('begin', { fingerprint, dims })).buildId ?? '';
  } catch (error) {
    if ([undefined, 404, 501].includes((error as MemoryRequestError).status)) return '';
    throw error;
  }
}

/** All is written already; the reply only tells whether another page has taken over. */
export const commitBuild = (fingerprint: string, buildId: string) =>
  post('commit', { fingerprint, buildId }).catch((error) => {
    if (isSuperseded(error)) throw error;
    console.warn('[记忆] 提交 SQLite 向量构建失败', error);
  });

/** Another page has begun a build since. */
export const isSuperseded = (error: unknown) => error instanceof MemoryRequestError && error.status === 409;

export async function deleteFromBucket(fingerprint: string, ids: readonly string[]) {
  for (let at = 0; at < ids.length; at += CHUNK) await post('delete', { fingerprint, ids: ids.slice(at, at + CHUNK) });
}

/** `read` makes the record of an id, just before it is sent. */
export async function addToBucket(
  build: { fingerprint: string; dims: number; buildId: string },
  ids: readonly string[],
  read: (id: string) => VectorRecord,
) {
  for (let at = 0; at < ids.length; at += CHUNK)
    await post('upsert', { ...build, items: ids.slice(at, at + CHUNK).map((id) => ({ id, ...read(id) })) });
}
