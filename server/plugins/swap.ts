/**
 * Changes whole folders: the plug-ins in `mods/`, and the skills in `skills/`. The server can be killed at any moment, so
 * each change is a few renames, whose names tell the next start what to finish or to take back.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { PackageFile } from '../../common/plugins/package.ts';
import { PackageError } from '../../common/plugins/zip.ts';

/** The beginning of the names of drafts, and of what is being deleted. */
const SCRAP = '.scrap-';
const newScrap = (parent: string) => join(parent, SCRAP + randomUUID());

/** The beginning of the names of finished folders that are about to take their place. */
const READY = '.ready-';

/**
 * The name for a folder `dir` that the new one, `id`, replaces. If the two are the same, the name has only one of them:
 * there may be no room for both.
 */
const asideName = (id: string, dir: string) => `.old-${id.replace(/[%~]/g, escape)}~${dir === id ? '' : dir}`;
const ASIDE = /^\.old-([^~]+)~(.*)$/;
const escape = (character: string) => (character === '~' ? '%7E' : '%25');

/** Reads a name that `asideName` has made. Null for another one. */
function readAside(name: string) {
  const [, escaped, dir] = ASIDE.exec(name) ?? [];
  const id = escaped && decodeURIComponent(escaped);
  return id ? { id, dir: dir || id } : null;
}

/**
 * The beginning of the names of folders that hold what an import brings, until the whole backup has been taken over.
 */
const IMPORTED = '.import-';

interface FoldersOptions {
  /** The name of the last import that was taken over. What another one has left here was interrupted. */
  lastImport: string;
  /** The folders that the new one, `id`, replaces. By default, the one of that name. */
  placeOf?: (id: string) => Promise<string[]>;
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

/** The folders in `parent`, each of them replaced only as a whole. */
export function openFolders(
  parent: string,
  { lastImport, placeOf = (id) => sameName(parent, id), onFailedRecovery }: FoldersOptions,
) {
  let latest: Promise<unknown> = Promise.resolve();

  /** Does one change or list at a time, so that none finds a folder half replaced. */
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    // The user may have deleted the whole folder.
    const done = latest.then(() => mkdir(parent, { recursive: true })).then(work);
    latest = done.catch(() => {});
    return done;
  }

  const importedIn = (id: string) => join(parent, IMPORTED + id);

  /** Finishes at the server's start what an earlier one has left half done. */
  async function recover() {
    const names = await readdir(parent);
    const isLeft = (name: string) =>
      name.startsWith(SCRAP) || (name.startsWith(IMPORTED) && name !== IMPORTED + lastImport);
    for (const name of names) if (isLeft(name)) await discard(join(parent, name));
    await finishReplacing(parent);
    for (const name of names) if (name.startsWith(READY)) await finish(parent, join(parent, name));
    if (names.includes(IMPORTED + lastImport)) await finish(parent, importedIn(lastImport), placeOf);
  }

  const recovered = inTurn(recover).catch(onFailedRecovery);

  return {
    inTurn,
    async importFolder(id: string) {
      // The recovery deletes the folders of other imports, so it has to end first.
      await recovered;
      await mkdir(importedIn(id), { recursive: true });
      return importedIn(id);
    },
    finishImport: (id: string) => inTurn(() => finish(parent, importedIn(id), placeOf)),

    /**
     * Writes a package's files into a folder of their own, which `swap` then puts in its place. Throws with a message
     * for the user.
     */
    async withDraft(files: PackageFile[], swap: (draft: string) => Promise<void>) {
      // The recovery deletes drafts, so it has to end first.
      await recovered;
      const draft = newScrap(parent);
      try {
        await writeDraft(draft, files);
        await swap(draft);
      } catch (error) {
        if (error instanceof PackageError) throw error;
        const { code, message } = error as NodeJS.ErrnoException;
        throw new PackageError(`没能写入：${code === 'ENOSPC' ? '磁盘空间不足' : message}`, { cause: error });
      } finally {
        await discard(draft);
      }
    },
  };
}

let latestStamp = 0;

async function writeDraft(draft: string, files: PackageFile[]) {
  const folders = new Set(files.map(({ path }) => dirname(path)));
  for (const folder of folders) await mkdir(join(draft, folder), { recursive: true });
  for (const { path, data } of files) await writeFile(join(draft, path), data);
  // This time tells two installations of one version apart. The system's clock may stand still between them.
  latestStamp = Math.max(Date.now(), latestStamp + 1);
  const time = new Date(latestStamp);
  await utimes(join(draft, 'manifest.json'), time, time).catch(() => utimes(draft, time, time));
}

/** Makes the draft the folder `id`, in place of the folders `dirs`. */
export async function putInPlace(parent: string, draft: string, id: string, dirs: string[]) {
  // `finishReplacing` takes whatever has the id's name for the new folder, so the old one of that name goes first. Names are
  // compared as they are written: where case doesn't matter, `Demo` may be the folder that is replaced.
  if (!dirs.includes(id) && (await readdir(parent)).includes(id)) throw new Error(`已经有别的文件或文件夹叫「${id}」`);
  const inOrder = dirs.toSorted((a, b) => Number(b === id) - Number(a === id));
  try {
    for (const dir of inOrder) await move(join(parent, dir), join(parent, asideName(id, dir)));
    await move(draft, join(parent, id));
  } finally {
    await finishReplacing(parent);
  }
}

/**
 * Puts each folder of the draft in place of the one with its name. If the server is killed meanwhile, the next start
 * goes on.
 */
export async function putAllInPlace(parent: string, draft: string) {
  const ready = draft.replace(SCRAP, READY);
  await move(draft, ready);
  await finish(parent, ready).finally(() => discard(ready));
}

async function finish(parent: string, ready: string, placeOf = (id: string) => sameName(parent, id)) {
  const failures: unknown[] = [];
  for (const id of await readdir(ready))
    try {
      await putInPlace(parent, join(ready, id), id, await placeOf(id));
    } catch (error) {
      // Another program may have a file of the old folder open. The other folders don't wait for that.
      failures.push(error);
    }
  if (failures.length > 0) throw failures[0];
  await discard(ready);
}

/** The names in `parent` that differ from the id at most in case: some systems take them for one. */
const sameName = async (parent: string, id: string) =>
  (await readdir(parent)).filter((name) => name.toLowerCase() === id.toLowerCase());

export async function removeFolder(parent: string, dir: string) {
  const scrap = newScrap(parent);
  await move(join(parent, dir), scrap);
  await discard(scrap);
}

/** Finishes changes: deletes what was replaced, or brings it back if its successor didn't get into place. */
async function finishReplacing(parent: string) {
  const names = await readdir(parent);
  for (const name of names) {
    const aside = readAside(name);
    if (!aside) continue;
    if (names.includes(aside.id)) await removeFolder(parent, name);
    else await move(join(parent, name), join(parent, aside.dir));
  }
}

/** Deletes a folder. If another program reads something in it, the next start deletes that. */
const discard = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});

/** Renames a folder, with some patience: on Windows, virus scanners hold new files for a moment. */
async function move(from: string, to: string) {
  for (let tries = 1; ; tries += 1) {
    try {
      return await rename(from, to);
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (tries === 8 || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) throw error;
      await wait(25 * tries);
    }
  }
}
