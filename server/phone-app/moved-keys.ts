import type { DatabaseSync } from 'node:sqlite';
import { SECRETS_KEY } from '../../common/protocol/store-keys.ts';
import type { Values } from '../store/values.ts';

/**
 * Leaves nothing in the database's files of the keys that the page has moved to the phone's key store. SQLite would keep the
 * text until it needs the room.
 */
export function eraseMovedKeys(database: DatabaseSync, values: Pick<Values, 'watch'>) {
  database.exec('PRAGMA secure_delete = ON');
  // The log of the last writes still has them, also after a server that was ended before it could do this.
  const emptyLog = () => database.exec('PRAGMA main.wal_checkpoint(TRUNCATE)');
  emptyLog();
  values.watch(SECRETS_KEY, emptyLog);
}
