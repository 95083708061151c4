import type { DatabaseSync } from 'node:sqlite';
import type { VectorRecord } from '../../common/protocol.ts';
import { transaction } from '../database.ts';
import { Refused } from '../http.ts';

/** So many embedding models keep their vectors, so that a switch back to one costs nothing. */
const KEPT_BUCKETS = 4;

interface Bucket {
  /** The newest build. */
  build: number;
  dims: number;
}

export type VectorStore = ReturnType<typeof openVectors>;

/** The vectors of the memory, in a bucket for each embedding model. */
export function openVectors(database: DatabaseSync) {
  const find = database.prepare('SELECT build, dims FROM memory_buckets WHERE fingerprint = ?');
  // A bucket that is opened again gets a new number, so the numbers also tell which were used last.
  const open = database.prepare('REPLACE INTO memory_buckets (fingerprint, dims) VALUES (?, ?)');
  const close = database.prepare('DELETE FROM memory_buckets WHERE fingerprint = ?');
  const closeOld = database.prepare(`
    DELETE FROM memory_buckets WHERE build NOT IN (SELECT build FROM memory_buckets ORDER BY build DESC LIMIT ?)`);
  const all = database.prepare('SELECT id, hash, vector FROM memory_vectors WHERE fingerprint = ?');
  all.setReturnArrays(true);
  const put = database.prepare('REPLACE INTO memory_vectors (fingerprint, id, hash, vector) VALUES (?, ?, ?, ?)');
  const remove = database.prepare('DELETE FROM memory_vectors WHERE fingerprint = ? AND id = ?');
  const removeOthers = database.prepare('DELETE FROM memory_vectors WHERE fingerprint = ? AND length(vector) <> ?');
  const removeClosed = database.prepare(
    'DELETE FROM memory_vectors WHERE fingerprint NOT IN (SELECT fingerprint FROM memory_buckets)',
  );

  const bucketOf = (fingerprint: string) => find.get(fingerprint) as Bucket | undefined;

  function begin(fingerprint: string, dims: number): Bucket {
    const build = Number(open.run(fingerprint, dims).lastInsertRowid);
    closeOld.run(KEPT_BUCKETS);
    removeClosed.run();
    // The model gives vectors of another length now, with which the old ones can't be compared.
    removeOthers.run(fingerprint, dims);
    return { build, dims };
  }

  /** Refuses a build that a newer one has ended. */
  function check(fingerprint: string, buildId: string) {
    if (buildId && buildId !== String(bucketOf(fingerprint)?.build))
      throw new Refused(409, 'BUILD_ENDED', '向量索引已由另一个页面重新构建。');
  }

  return {
    load(fingerprint: string): { dims: number; items: Record<string, VectorRecord> } {
      const rows = all.all(fingerprint) as unknown as [id: string, hash: string, vector: Uint8Array][];
      const items = rows.map(([id, h, vector]) => [id, { h, v: base64(vector) }]);
      return { dims: rows[0]?.[2].length ?? 0, items: Object.fromEntries(items) };
    },
    reset: (fingerprint: string) =>
      transaction(database, () => {
        close.run(fingerprint);
        removeClosed.run();
      }),
    /** Returns the build's id. */
    begin: (fingerprint: string, dims: number) => transaction(database, () => String(begin(fingerprint, dims).build)),
    delete: (fingerprint: string, ids: readonly string[], buildId: string) =>
      transaction(database, () => {
        check(fingerprint, buildId);
        for (const id of ids) remove.run(fingerprint, id);
      }),
    upsert: (fingerprint: string, dims: number, items: readonly (VectorRecord & { id: string })[], buildId: string) =>
      transaction(database, () => {
        check(fingerprint, buildId);
        const bucket = bucketOf(fingerprint) ?? begin(fingerprint, dims);
        for (const { id, h, v } of items) {
          const vector = Buffer.from(v, 'base64');
          if (vector.length !== bucket.dims) throw new Refused(400, 'WRONG_DIMS', '向量的长度与索引不一致。');
          put.run(fingerprint, id, h, vector);
        }
      }),
    /** What was written is there already: this tells whether the build was the newest to its end. */
    commit: check,
  };
}

const base64 = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  Buffer.from(buffer, byteOffset, byteLength).toString('base64');
