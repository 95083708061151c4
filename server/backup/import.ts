import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ImportMode } from '../../common/protocol.ts';
import { transaction } from '../database.ts';
import { Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import { openCore } from '../memory/core.ts';
import { isFull } from '../sqlite-errors.ts';
import { openValues } from '../store/values.ts';
import { holdAddresses } from './addresses.ts';
import type { BackedUp } from './backed-up.ts';
import { type Brought, comparePlugins, type PluginsBeside, watchImport } from './brought.ts';
import { MODS, SKILLS } from './format.ts';
import { openStaged, type Staged } from './staged.ts';
import { damaged, unpackBackup } from './unpack.ts';

/** Of folders in the data directory that hold a backup until it has been taken over. */
export const UPLOADED = '.upload-';

/**
 * Takes over whole backups, one at a time. Everything is unpacked and checked beside the user's data first. The database's
 * transaction then decides: before it nothing has changed, and after it the next start finishes what is left to do.
 */
export function openImports(to: BackedUp, log: Log) {
  let isRunning = false;

  /** Rejects with a message for the user, or with what `mayBring` throws, and then nothing has changed. */
  return async (upload: Readable, wanted: ImportWanted) => {
    if (isRunning) throw new Refused(409, 'IMPORT_RUNNING', '正在导入另一份备份，等它完成后再试');
    isRunning = true;
    try {
      await importBackup(to, upload, wanted, log);
    } catch (error) {
      throw isFull(error) ? new Refused(507, 'DISK_FULL', '磁盘空间不足，什么都没有改。腾出一些空间后再导入') : error;
    } finally {
      isRunning = false;
    }
  };
}

export interface ImportWanted {
  mode: ImportMode;
  /** False takes over everything else. Throws when the user hasn't decided yet, and then nothing changes. */
  mayBring(brought: Brought): boolean;
}

async function importBackup(to: BackedUp, upload: Readable, wanted: ImportWanted, log: Log) {
  const id = randomUUID();
  const work = join(to.dataDir, UPLOADED + id);
  const places = { [MODS]: await to.mods.importFolder(id), [SKILLS]: await to.skills.importFolder(id) };
  try {
    await mkdir(work, { mode: 0o700 });
    const file = join(work, 'backup');
    await receive(upload, file);
    const backup = await unpackBackup(file, work, places).catch(blameBackup);
    const plugins = await comparePlugins(to.mods, places[MODS]);
    const staged = await openStaged(backup, work).catch(blameBackup);
    takeOver(to, staged, backup.database !== null, plugins, wanted, id);
  } catch (error) {
    for (const place of Object.values(places)) await discard(place);
    throw error;
  } finally {
    await discard(work);
  }
  for (const folders of [to.mods, to.skills])
    await folders.finishImport(id).catch((error: Error) => {
      log.error('Backup', `备份已导入，但插件或技能还没有全部换好，下次启动时接着换：${error.message}`);
    });
}

/** The next start deletes what can't be deleted now. */
const discard = (path: string) => rm(path, { recursive: true, force: true }).catch(() => {});

async function receive(upload: Readable, file: string) {
  try {
    await pipeline(upload.iterator({ destroyOnReturn: false }), createWriteStream(file, { mode: 0o600 }));
  } catch (error) {
    // Who is still sending doesn't listen yet.
    upload.resume();
    throw error;
  }
}

/** Unless the system has failed, whatever goes wrong with a backup is its own fault. */
function blameBackup(error: NodeJS.ErrnoException): never {
  const isOurs =
    error instanceof Refused || isFull(error) || /^E(IO|ACCES|PERM|ROFS|MFILE|NFILE)$/.test(error.code ?? '');
  throw isOurs ? error : damaged();
}

function takeOver(
  { database, values, memory }: BackedUp,
  staged: Staged,
  hasMemory: boolean,
  plugins: PluginsBeside,
  { mode, mayBring }: ImportWanted,
  id: string,
) {
  database.prepare('ATTACH ? AS backup').run(staged.database.location()!);
  // The log is moved into the database with the next write, so that the server can answer in between.
  database.exec('PRAGMA wal_autocheckpoint = 0');
  try {
    transaction(database, () => {
      const { brought, withhold } = watchImport(values, plugins);
      const keepAddresses = holdAddresses(values, openValues(staged.database));
      values.restore(staged.values, mode, id);
      if (mode === 'merge') keepAddresses();
      const found = brought();
      if (found && !mayBring(found)) withhold();
      // An older backup says nothing of the memory.
      if (!hasMemory) return;
      memory.core.restore(openCore(staged.database).read(), mode);
      memory.vectors.restore(staged.database, mode);
    });
  } finally {
    memory.core.reload();
    staged.database.close();
    database.exec('DETACH backup; PRAGMA wal_autocheckpoint = 1000');
  }
  values.restored();
}
