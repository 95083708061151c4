/**
 * Changes whole folders on this computer: the plug-ins in `mods/`, and the skills in `skills/`. Several at once, such as
 * those of a backup, are first collected in one, whose name tells the next start to put them in place.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Disk, wholeFolders } from '../../common/plugins/folders.ts';
import type { PackageFile } from '../../common/plugins/package.ts';
import { Refused } from '../http.ts';
import { isRefused, rename } from '../patience.ts';

/** The beginning of the names of finished folders that are about to take their place. */
const READY = '.ready-';

/**
 * The beginning of the names of folders that hold what an import brings, until the whole backup has been taken over.
 */
const IMPORTED = '.import-';

interface FoldersOptions {
  /** The name of the last import that was taken over. What another one has left here was interrupted. */
  lastImport: string;
  /** The folders that the new one, `id`, replaces. By default, the one of that name. */
  replacedBy?: (id: string) => Promise<string[]>;
  onFailedRecovery(error: Error): void;
}

/** The import of plug-ins or skills from a backup. */
export interface ImportedFolders {
  /** Makes a folder for what an import brings. */
  importFolder(id: string): Promise<string>;
  /**
   * Puts imported folders in place, once the whole import has been taken over. Should that fail, the next start tries
   * again.
   */
  finishImport(id: string): Promise<void>;
}

const disk: Disk = {
  readdir: (folder) => readdir(folder),
  mkdir: (folder) => mkdir(folder, { recursive: true }),
  write: writeFile,
  rename: move,
  discard,
};

/** The folders in `parent`, each of them replaced only as a whole. */
export function openFolders(
  parent: string,
  { lastImport, replacedBy = (id) => sameName(parent, id), onFailedRecovery }: FoldersOptions,
) {
  const folders = wholeFolders(disk, parent, { recoverMore, onFailedRecovery });
  const { inTurn, recovered, putInPlace } = folders;
  const importedIn = (id: string) => join(parent, IMPORTED + id);

  async function recoverMore() {
    const names = await readdir(parent);
    const wasInterrupted = (name: string) => name.startsWith(IMPORTED) && name !== IMPORTED + lastImport;
    for (const name of names) if (wasInterrupted(name)) await discard(join(parent, name));
    for (const name of names) if (name.startsWith(READY)) await finish(join(parent, name));
    if (names.includes(IMPORTED + lastImport)) await finish(importedIn(lastImport));
  }

  async function finish(ready: string) {
    const failures: unknown[] = [];
    for (const id of await readdir(ready))
      try {
        await putInPlace(join(ready, id), id, await replacedBy(id));
      } catch (error) {
        // Another program may have a file of the old folder open. The other folders don't wait for that.
        failures.push(error);
      }
    if (failures.length > 0) throw failures[0];
    await discard(ready);
  }

  return {
    ...folders,
    async importFolder(id: string) {
      // The recovery deletes the folders of other imports, so it has to end first.
      await recovered;
      await mkdir(importedIn(id), { recursive: true });
      return importedIn(id);
    },
    finishImport: (id: string) => inTurn(() => finish(importedIn(id))),

    withDraft: (files: PackageFile[], swap: (draft: string) => Promise<void>) =>
      folders.withDraft(files, async (draft) => {
        await stamp(draft);
        await swap(draft);
      }),

    /**
     * Puts each folder of the draft in place of the one with its name. If the server is killed meanwhile, the next start
     * goes on.
     */
    async putAllInPlace(draft: string) {
      const ready = join(parent, READY + randomUUID());
      await move(draft, ready);
      await finish(ready).finally(() => discard(ready));
    },
  };
}

let latestStamp = 0;

/** Gives a draft the time that tells two installations of one version apart. */
async function stamp(draft: string) {
  // The system's clock may stand still between them.
  latestStamp = Math.max(Date.now(), latestStamp + 1);
  const time = new Date(latestStamp);
  await utimes(join(draft, 'manifest.json'), time, time).catch(() => utimes(draft, time, time));
}

/** The names in `parent` that differ from the id at most in case: some systems take them for one. */
const sameName = async (parent: string, id: string) =>
  (await readdir(parent)).filter((name) => name.toLowerCase() === id.toLowerCase());

/** Deletes a folder. If another program reads something in it, the next start deletes that. */
function discard(path: string) {
  return rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
}

/** Renames a folder. Rejects with a message for the user if the system doesn't let it go. */
function move(from: string, to: string) {
  return rename(from, to).catch(refuseHeld);
}

/** Tells the user why a plug-in or a skill can't be replaced or deleted. */
export function refuseHeld(error: unknown): never {
  if (!isRefused(error)) throw error;
  throw new Refused(409, 'IN_USE', '系统不让动它的文件，可能有别的程序正开着，也可能没有权限。关掉那个程序再试一次');
}
