import { createWriteStream } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ImportMode } from '../../common/protocol.ts';
import { transaction } from '../database.ts';
import { Refused } from '../http.ts';
import { openCore } from '../memory/core.ts';
import { SQLITE, sqliteCode } from '../sqlite-errors.ts';
import type { BackedUp } from './backed-up.ts';
import { MODS, SKILLS } from './format.ts';
import { openStaged } from './staged.ts';
import { type Unpacked, unpackBackup } from './unpack.ts';

/** Of folders in the data directory that hold a backup until it has been taken over. */
export const UPLOADED = '.upload-';

/**
 * Takes over whole backups, one at a time. Everything is unpacked and checked beside the user's data first. The database's
 * transaction then decides: before it nothing has changed, and after it the next start finishes what is left to do.
 */
export function openImports(to: BackedUp) {
  let isRunning = false;

  /** Rejects with a message for the user, and then nothing has changed. */
  return async (upload: Readable, mode: ImportMode) => {
    if (isRunning) throw new Refused(409, 'IMPORT_RUNNING', '正在导入另一份备份，等它完成后再试');
    isRunning = true;
    try {
      await importBackup(to, upload, mode);
    } catch (error) {
      throw isFull(error) ? new Refused(507, 'DISK_FULL', '磁盘空间不足，什么都没有改。腾出一些空间后再导入') : error;
    } finally {
      isRunning = false;
    }
  };
}

const isFull = (error: unknown) =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '') || sqliteCode(error) === SQLITE.FULL;

async function importBackup(to: BackedUp, upload: Readable, mode: ImportMode) {
  const work = await mkdtemp(join(to.dataDir, UPLOADED));
  const id = basename(work).slice(UPLOADED.length);
  const places = { [MODS]: to.mods.importFolder(id), [SKILLS]: to.skills.importFolder(id) };
  try {
    for (const place of Object.values(places)) await mkdir(place, { recursive: true });
    const file = join(work, 'backup');
    await pipeline(upload, createWriteStream(file, { mode: 0o600 }));
    takeOver(to, await unpackBackup(file, work, places), work, mode, id);
  } catch (error) {
    for (const place of Object.values(places)) await rm(place, { recursive: true, force: true });
    throw error;
  } finally {
    await rm(work, { recursive: true, force: true });
  }
  await to.mods.finishImport(id);
  await to.skills.finishImport(id);
}

function takeOver(
  { database, values, memory }: BackedUp,
  backup: Unpacked,
  work: string,
  mode: ImportMode,
  id: string,
) {
  const staged = openStaged(backup, work);
  try {
    transaction(database, () => {
      values.restore(staged, mode, id);
      // An older backup says nothing of the memory.
      if (!backup.database) return;
      memory.core.restore(openCore(staged).read(), mode);
      memory.vectors.restore(staged, mode);
    });
  } finally {
    memory.core.reload();
    staged.close();
  }
  values.restored();
}
