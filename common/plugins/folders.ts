/**
 * Replaces whole folders, such as those of plug-ins. The program can be ended at any moment, so each change is a few
 * renames, whose names tell the next start what to finish or to take back.
 */
import type { PackageFile } from './package.ts';
import { PackageError } from './zip.ts';

/** The disk of the server's computer, or that of the phone. Paths have slashes. */
export interface Disk {
  /** The names in a folder. */
  readdir(folder: string): Promise<string[]>;
  /** Makes a folder and those around it, unless they are there. */
  mkdir(folder: string): Promise<unknown>;
  write(file: string, data: Uint8Array<ArrayBuffer>): Promise<unknown>;
  /** Renames a folder. Fails if a folder with something in it has the new name. */
  rename(from: string, to: string): Promise<unknown>;
  /** Deletes a folder with all that is in it. Never fails: the next start deletes what is left. */
  discard(folder: string): Promise<unknown>;
}

/** The beginning of the names of drafts, and of what is being deleted. */
const SCRAP = '.scrap-';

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
  return id ? { name, id, dir: dir || id } : null;
}

interface FoldersOptions {
  /**
   * Where drafts and replaced folders lie, by default among the others. Two programs that change the same folders need
   * a place each, or one would take back what the other is doing.
   */
  workplace?: string;
  /** Finishes what else was left half done. */
  recoverMore?(): Promise<void>;
  onFailedRecovery(error: Error): void;
}

/** The folders in `parent`, each of them replaced only as a whole. Finishes first what was left half done. */
export function wholeFolders(
  disk: Disk,
  parent: string,
  { workplace = parent, recoverMore, onFailedRecovery }: FoldersOptions,
) {
  const newScrap = () => `${workplace}/${SCRAP}${crypto.randomUUID()}`;
  let latest: Promise<unknown> = Promise.resolve();

  /** Does one change or list at a time, so that none finds a folder half replaced. */
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    // The user may have deleted the whole folder.
    const done = latest.then(() => disk.mkdir(workplace)).then(work);
    latest = done.catch(() => {});
    return done;
  }

  async function recover() {
    for (const name of await disk.readdir(workplace))
      if (name.startsWith(SCRAP)) await disk.discard(`${workplace}/${name}`);
    await finishReplacing();
    await recoverMore?.();
  }

  /** Deletes what was replaced, or brings it back if its successor didn't get into place. */
  async function finishReplacing() {
    const asides = (await disk.readdir(workplace)).map(readAside).filter((aside) => aside !== null);
    if (asides.length === 0) return;
    const names = await disk.readdir(parent);
    // A folder with the id's name would pass for the successor of the others, so it comes back last.
    for (const { name, id, dir } of asides.toSorted((a, b) => Number(a.dir === a.id) - Number(b.dir === b.id))) {
      if (names.includes(id)) await remove(`${workplace}/${name}`);
      else await disk.rename(`${workplace}/${name}`, `${parent}/${dir}`);
    }
  }

  async function remove(path: string) {
    const scrap = newScrap();
    await disk.rename(path, scrap);
    await disk.discard(scrap);
  }

  async function writeDraft(draft: string, files: PackageFile[]) {
    const paths = files.map(({ path }) => `${draft}/${path}`);
    const folders = new Set(paths.map((path) => path.slice(0, path.lastIndexOf('/'))));
    for (const folder of folders) await disk.mkdir(folder);
    for (const [at, { data }] of files.entries()) await disk.write(paths[at]!, data);
  }

  const recovered = inTurn(recover).catch(onFailedRecovery);

  return {
    recovered,
    inTurn,

    /**
     * Writes a package's files into a folder of their own, which `swap` then puts in its place. Throws with a message
     * for the user.
     */
    async withDraft(files: PackageFile[], swap: (draft: string) => Promise<void>) {
      // The recovery deletes drafts, so it has to end first.
      await recovered;
      const draft = newScrap();
      try {
        await writeDraft(draft, files);
        await swap(draft);
      } catch (error) {
        if (error instanceof PackageError) throw error;
        const { message } = error as Error;
        const reason = /ENOSPC|no space left/i.test(message) ? '磁盘空间不足' : message;
        throw new PackageError(`没能写入：${reason}`, { cause: error });
      } finally {
        await disk.discard(draft);
      }
    },

    /** Makes the draft the folder `id`, in place of the folders `dirs`. */
    async putInPlace(draft: string, id: string, dirs: string[]) {
      // `finishReplacing` takes whatever has the id's name for the new folder, so the old one of that name goes first.
      // Names are compared as they are written: where case doesn't matter, `Demo` may be the folder that is replaced.
      if (!dirs.includes(id) && (await disk.readdir(parent)).includes(id))
        throw new Error(`已经有别的文件或文件夹叫「${id}」`);
      const inOrder = dirs.toSorted((a, b) => Number(b === id) - Number(a === id));
      try {
        for (const dir of inOrder) await disk.rename(`${parent}/${dir}`, `${workplace}/${asideName(id, dir)}`);
        await disk.rename(draft, `${parent}/${id}`);
      } finally {
        await finishReplacing();
      }
    },

    remove: (dir: string) => remove(`${parent}/${dir}`),
  };
}
