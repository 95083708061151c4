import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { partKey } from '../../common/parts.ts';
import type { BroughtByBackup, ImportMode, Losses } from '../../common/protocol/backup.ts';
import { SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import { transaction } from '../database.ts';
import { Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import { openCore } from '../memory/core.ts';
import { isFull } from '../sqlite-errors.ts';
import { Values } from '../store/values.ts';
import { holdAddresses } from './addresses.ts';
import type { BackedUp } from './backed-up.ts';
import { MODS, type Secrets, SKILLS } from './format.ts';
import { type Brought, comparePlugins, type PluginsBeside, watchImport } from './import-risks.ts';
import { lossesBy } from './losses.ts';
import { makeRoomForOld, watchEmptyProviders } from './own-services.ts';
import { openStaged, type Staged } from './staged.ts';
import { damaged, type Places, requireRoom, unpackBackup } from './unpack.ts';

/** The beginning of the names of folders in the data directory that hold a backup until it has been taken over. */
export const UPLOADED = '.upload-';

/** The folder that the user has granted on this phone. What another phone has granted opens nothing here. */
const FOLDER_GRANT = ['agentFolderUri', 'agentFolderName'].map((name) => partKey(SETTINGS_KEY, name));

/** How long a backup waits for the user's answer. */
const PATIENCE_MS = 30 * 60_000;

interface ImportWanted {
  mode: ImportMode;
  /** The keys in a phone's key store, which stay there. */
  secrets: Secrets;
  /**
   * Decides about what the backup named `id` brings. False takes over everything else. Throws `Undecided` when the user
   * has to be asked first.
   */
  mayBring(brought: Brought, id: string): boolean;
}

/** Thrown when the user has to decide about something. Nothing has changed, and the backup waits. */
export class Undecided extends Error {
  readonly brings: BroughtByBackup;
  readonly approvalToken: string;

  constructor(brings: BroughtByBackup, approvalToken: string) {
    super('这份备份要先由用户决定');
    this.brings = brings;
    this.approvalToken = approvalToken;
  }
}

/**
 * Takes over whole backups, one at a time. Everything is unpacked and checked beside the user's data first. The database's
 * transaction then decides: before it nothing has changed, and after it the next start finishes what is left to do.
 */
export function openImports(to: BackedUp, log: Log) {
  let isRunning = false;
  let waiting: Unpacked | null = null;
  let patience: NodeJS.Timeout | undefined;

  /** Takes the backup that waits, if there is any. */
  function takeWaiting() {
    const backup = waiting;
    waiting = null;
    clearTimeout(patience);
    return backup;
  }

  /** Lets a backup wait, in place of another one. */
  function keepWaiting(backup: Unpacked) {
    void takeWaiting()?.drop();
    waiting = backup;
    patience = setTimeout(() => void takeWaiting()?.drop(), PATIENCE_MS).unref();
  }

  async function open(source: IncomingMessage | string): Promise<Unpacked> {
    if (typeof source !== 'string') {
      await takeWaiting()?.drop();
      return unpackUpload(to, source);
    }
    if (waiting?.id === source) return takeWaiting()!;
    throw new Refused(410, 'IMPORT_GONE', '这次导入已经过期，什么都没有改。请重新选一次备份');
  }

  async function importBackup(backup: Unpacked, wanted: ImportWanted) {
    try {
      takeOver(to, backup, await comparePlugins(to.mods, backup.places[MODS], backup.checksums), wanted);
    } catch (error) {
      if (error instanceof Undecided) keepWaiting(backup);
      else await backup.drop();
      throw error;
    }
    const { length, 0: first } = backup.leftOut;
    if (length > 0)
      log.warn(
        'Backup',
        `有 ${length} 个文件没有导入，备份里没有它们，或者名字在这台设备上不能用或已被占用，例如 ${first}`,
      );
    await backup.close();
    for (const folders of [to.mods, to.skills])
      await folders.finishImport(backup.id).catch((error: Error) => {
        log.error('Backup', `备份已导入，但插件或技能还没有全部换好，下次启动时接着换：${error.message}`);
      });
  }

  return {
    /**
     * Takes over an upload, or the backup that waits under an id. After a rejection, with a message for the user or with
     * `Undecided`, nothing has changed.
     */
    async importBackup(source: IncomingMessage | string, wanted: ImportWanted) {
      if (isRunning) throw new Refused(409, 'IMPORT_RUNNING', '正在导入另一份备份，等它完成后再试');
      isRunning = true;
      try {
        await importBackup(await open(source), wanted);
      } catch (error) {
        throw refusalOf(error);
      } finally {
        isRunning = false;
      }
    },

    /**
     * Counts what would be gone for good if this backup took the place of everything. With `isKept`, it then waits for its
     * import under the returned id, unless the sender has left.
     */
    async findLosses(
      upload: IncomingMessage,
      isKept: boolean,
      left: AbortSignal,
    ): Promise<{ losses: Losses; id?: string }> {
      // The disk may have room for only one.
      if (isKept) await takeWaiting()?.drop();
      const backup = await unpackUpload(to, upload, isKept, left).catch((error) => {
        throw refusalOf(error);
      });
      let isWaiting = false;
      try {
        const losses = lossesBy(backup.staged.database, backup.hasMemory, to);
        isWaiting = isKept && !left.aborted;
        if (isWaiting) keepWaiting(backup);
        return { losses, ...(isWaiting && { id: backup.id }) };
      } finally {
        if (!isWaiting) await backup.drop();
      }
    },
  };
}

const refusalOf = (error: unknown) =>
  isFull(error) ? new Refused(507, 'DISK_FULL', '磁盘空间不足，什么都没有改。腾出一些空间后再导入') : error;

/** A backup beside the user's data, in today's form. */
interface Unpacked {
  id: string;
  /** Where the backup's plug-ins and skills lie until they are put in place. */
  places: Places;
  staged: Staged;
  hasMemory: boolean;
  leftOut: readonly string[];
  checksums: ReadonlyMap<string, string>;
  /** Deletes what is no longer needed, once the backup has been taken over. */
  close(): Promise<void>;
  /** Deletes all that was unpacked. */
  drop(): Promise<void>;
}

async function unpackUpload(
  to: BackedUp,
  upload: IncomingMessage,
  withFolders = true,
  stopped?: AbortSignal,
): Promise<Unpacked> {
  const id = randomUUID();
  const work = join(to.dataDir, UPLOADED + id);
  const places = { [MODS]: await to.mods.importFolder(id), [SKILLS]: await to.skills.importFolder(id) };
  const drop = async () => {
    for (const folder of [work, ...Object.values(places)]) await discard(folder);
  };
  try {
    await mkdir(work, { mode: 0o700 });
    const file = join(work, 'backup');
    await receive(upload, file);
    const backup = await unpackBackup(file, work, withFolders ? places : undefined, stopped).catch(blameBackup);
    const staged = await openStaged(backup, work, stopped).catch(blameBackup);
    await discard(file);
    const end = (remove: () => Promise<void>) => () => {
      staged.database.close();
      return remove();
    };
    return {
      id,
      places,
      staged,
      hasMemory: backup.database !== null,
      leftOut: backup.leftOut,
      checksums: backup.checksums,
      close: end(() => discard(work)),
      drop: end(drop),
    };
  } catch (error) {
    await drop();
    throw error;
  }
}

/** Deletes a file or folder. What can't be deleted now is deleted at the next start. */
const discard = (path: string) => rm(path, { recursive: true, force: true }).catch(() => {});

async function receive(upload: IncomingMessage, file: string) {
  try {
    // What is unpacked takes at least as much room again.
    await requireRoom(dirname(file), 2 * Number(upload.headers['content-length'] ?? 0));
    await pipeline(upload.iterator({ destroyOnReturn: false }), createWriteStream(file, { mode: 0o600 }));
  } catch (error) {
    // A sender reads no answer before it has sent everything.
    upload.resume();
    throw error;
  }
}

/**
 * Throws what the user should read. Unless the system has failed, whatever goes wrong with a backup is its own fault.
 */
function blameBackup(error: NodeJS.ErrnoException): never {
  const isOurs =
    error instanceof Refused || isFull(error) || /^E(IO|ACCES|PERM|ROFS|MFILE|NFILE)$/.test(error.code ?? '');
  throw isOurs ? error : damaged();
}

function takeOver(
  { database, values, memory }: BackedUp,
  { id, staged, hasMemory }: Unpacked,
  plugins: PluginsBeside,
  { mode, secrets, mayBring }: ImportWanted,
) {
  database.prepare('ATTACH ? AS backup').run(staged.database.location()!);
  // SQLite's log is moved into the database with the next write, so that the server can answer in between.
  database.exec('PRAGMA wal_autocheckpoint = 0');
  try {
    transaction(database, () => {
      const { brought, withhold } = watchImport(values, plugins, staged.values.rows, secrets);
      const theirs = new Values(staged.database);
      const keepAddresses = holdAddresses(values, theirs, secrets);
      const dropEmptyProviders = watchEmptyProviders(values, theirs, secrets);
      if (mode === 'merge') makeRoomForOld(values, theirs, secrets);
      const grant = Object.fromEntries(FOLDER_GRANT.map((part) => [part, values.part(part)]));
      values.restore(staged.values, mode, id);
      keepAddresses();
      if (mode === 'merge') dropEmptyProviders();
      values.write({ data: grant, parts: true });
      const found = brought();
      if (found && !mayBring(found, id)) withhold();
      // An older backup says nothing of the memory.
      if (!hasMemory) return;
      memory.core.restore(openCore(staged.database).read(), mode);
      memory.vectors.restore(staged.database, mode);
    });
  } finally {
    memory.core.reload();
    database.exec('DETACH backup; PRAGMA wal_autocheckpoint = 1000');
  }
  values.restored();
}
