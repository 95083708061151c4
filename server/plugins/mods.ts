import { join } from 'node:path';
import { folderFor } from '../../common/plugins/ids.ts';
import { foldersOf, foldersReplacedBy, notFound, withoutOlder } from '../../common/plugins/installed.ts';
import type { ModManifest } from '../../common/plugins/manifest.ts';
import { describeRefused, type PluginPackage, readPackage } from '../../common/plugins/package.ts';
import type { PluginListReply } from '../../common/protocol/plugins.ts';
import { Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import { openDropIns } from './drop-ins.ts';
import { readInstalled } from './installed.ts';
import { type ImportedFolders, openFolders } from './swap.ts';

/** The installed plug-ins: a folder each in `mods/`. */
export interface Mods extends ImportedFolders {
  folder: string;
  /** All plug-ins. Installs new packages in `mods/` first. */
  list(): Promise<PluginListReply>;
  /** Installs a package. Rejects with a `PackageError`. */
  install(zip: Uint8Array<ArrayBuffer>, fileName: string): Promise<PluginPackage>;
  /** Deletes a plug-in with its package. */
  remove(id: string): Promise<void>;
  /** The folder of a plug-in, which is named by its id or by that folder. */
  folderOf(id: string): Promise<string>;
  /** Does something between two changes: during one, a plug-in's folder can be missing for a moment. */
  whileSettled<T>(work: () => Promise<T>): Promise<T>;
}

export function openMods(folder: string, lastImport: string, log: Log): Mods {
  const { inTurn, withDraft, putInPlace, remove, importFolder, finishImport } = openFolders(folder, {
    lastImport,
    replacedBy: async (name) => {
      const installed = await readInstalled(folder);
      const id = installed.find((plugin) => folderFor(plugin.id) === name)?.id ?? name;
      return foldersOf(installed, id).map(({ dir }) => dir);
    },
    onFailedRecovery: (error) => log.error('Mod', `插件目录没能整理好：${error.message}`),
  });

  /** Puts an unpacked plug-in in place. `earlierId` is what an earlier state of the same package has installed. */
  async function swap(draft: string, unpacked: PluginPackage, earlierId?: string, begins?: (id: string) => void) {
    const { id, files, refused } = unpacked;
    const dirs = foldersReplacedBy(unpacked, await readInstalled(folder), earlierId);
    begins?.(id);
    await putInPlace(draft, folderFor(id), dirs);
    log.info('Mod', `安装了插件 ${id}，${files.length} 个文件${describeRefused(refused)}`);
  }

  const dropIns = openDropIns(
    folder,
    async (zip, fileName, earlierId, begins) => {
      const unpacked = await readPackage(zip, fileName);
      await withDraft(unpacked.files, (draft) => swap(draft, unpacked, earlierId, begins));
      return unpacked;
    },
    log,
  );

  async function find(id: string): Promise<ModManifest[]> {
    const found = foldersOf(await readInstalled(folder), id);
    if (found.length > 0) return found;
    throw new Refused(404, 'NO_PLUGIN', notFound(id));
  }

  return {
    folder,
    list: () =>
      inTurn(async () => {
        const installResults = await dropIns.unpackNew();
        const plugins = withoutOlder(await readInstalled(folder));
        return { ok: true, plugins, installResults, generatedAt: new Date().toISOString() };
      }),
    async install(zip, fileName) {
      const unpacked = await readPackage(zip, fileName);
      // Only the swap waits for its turn: thousands of files take a while, and every page that opens asks for the list.
      await withDraft(unpacked.files, (draft) => inTurn(() => swap(draft, unpacked)));
      return unpacked;
    },
    remove: (id) =>
      inTurn(async () => {
        const found = await find(id);
        await dropIns.remove(found[0]!.id);
        for (const { dir } of found) await remove(dir);
        log.info('Mod', `删除了插件 ${id}`);
      }),
    folderOf: (id) => inTurn(async () => join(folder, withoutOlder(await find(id))[0]!.dir)),
    whileSettled: inTurn,
    importFolder,
    finishImport,
  };
}
