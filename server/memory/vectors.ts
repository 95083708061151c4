import type { DatabaseSync } from 'node:sqlite';
import type { ImportMode } from '../../common/protocol/backup.ts';
import type { VectorRecord } from '../../common/protocol/memory.ts';
import { transaction } from '../database.ts';
import { Refused } from '../http.ts';

/** The number of embedding models whose vectors are kept, so that a switch back to one costs nothing. */
const KEPT_BUCKETS = 4;

interface Bucket {
  /** The number of the newest build of vectors. */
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
  // SQLite writes the JSON, since 16 MB of it would take Node ten times as long.
  const some = database.prepare(`
    SELECT CAST(json_group_object(id, json_object('h', hash, 'v', vector)) AS BLOB) AS items, max(id) AS last
    FROM (SELECT * FROM memory_vectors WHERE fingerprint = ? AND id > ? ORDER BY id LIMIT ?)`);
  const any = database.prepare('SELECT vector FROM memory_vectors WHERE fingerprint = ? LIMIT 1');
  const put = database.prepare('REPLACE INTO memory_vectors (fingerprint, id, hash, vector) VALUES (?, ?, ?, ?)');
  const remove = database.prepare('DELETE FROM memory_vectors WHERE fingerprint = ? AND id = ?');
  const removeAll = database.prepare('DELETE FROM memory_vectors WHERE fingerprint = ?');
  const removeClosed = database.prepare(
    'DELETE FROM memory_vectors WHERE fingerprint NOT IN (SELECT fingerprint FROM memory_buckets)',
  );

  const bucketOf = (fingerprint: string) => find.get(fingerprint) as Bucket | undefined;

  /** The length of the vectors; 0 when there are none. */
  const dimsOf = (fingerprint: string) => bytesIn(String(any.get(fingerprint)?.vector ?? ''));

  function begin(fingerprint: string, dims: number): Bucket {
    const build = Number(open.run(fingerprint, dims).lastInsertRowid);
    closeOld.run(KEPT_BUCKETS);
    removeClosed.run();
    // The model gives vectors of another length now, with which the old ones can't be compared.
    if (dimsOf(fingerprint) !== dims) removeAll.run(fingerprint);
    return { build, dims };
  }

  /** Refuses a build that a newer one has ended. */
  function check(fingerprint: string, buildId: string) {
    if (buildId && buildId !== String(bucketOf(fingerprint)?.build))
      throw new Refused(409, 'BUILD_ENDED', '向量索引已由另一个页面重新构建。');
  }

  return {
    /** The vectors with ids behind `after`, as JSON, and the last id; null when there is none. */
    load(fingerprint: string, after: string, limit: number) {
      const { items, last } = some.get(fingerprint, after, limit) as { items: Uint8Array; last: string | null };
      return { dims: dimsOf(fingerprint), items, last };
    },
    reset: (fingerprint: string) =>
      transaction(database, () => {
        close.run(fingerprint);
        removeClosed.run();
      }),
    /** Begins a build and returns its id. */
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
          if (bytesIn(v) !== bucket.dims) throw new Refused(400, 'WRONG_DIMS', '向量的长度与索引不一致。');
          put.run(fingerprint, id, h, v);
        }
      }),
    /** Takes the vectors of a backup: they have cost money. */
    restore(backup: DatabaseSync, mode: ImportMode) {
      if (mode === 'replace') database.exec('DELETE FROM memory_buckets; DELETE FROM memory_vectors');
      const buckets = backup.prepare('SELECT fingerprint, dims FROM memory_buckets ORDER BY build').all();
      const vectors = backup.prepare('SELECT id, hash, vector FROM memory_vectors WHERE fingerprint = ?');
      for (const { fingerprint, dims } of buckets) {
        begin(String(fingerprint), Number(dims));
        for (const { id, hash, vector } of vectors.iterate(fingerprint!))
          if (bytesIn(String(vector)) === dims) put.run(fingerprint!, id!, hash!, vector!);
      }
    },
    /** Ends a build. All its vectors are written already: this tells whether it was the newest to its end. */
    commit: check,
  };
}

const bytesIn = (base64: string) => Buffer.byteLength(base64, 'base64');
