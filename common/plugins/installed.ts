/** Which folders in `mods/` belong to a plug-in. Two can hold the same one, and others can have any name. */
import { compareVersions } from '../versions.ts';
import { isPluginId, isSameId } from './ids.ts';
import type { ModManifest } from './manifest.ts';
import type { PluginPackage } from './package.ts';
import { PackageError } from './zip.ts';

/** Leaves one plug-in for each id. Of two folders with the same one the higher version counts. */
export function withoutOlder(plugins: ModManifest[]): ModManifest[] {
  const newest = new Map<string, ModManifest>();
  for (const plugin of plugins) {
    const other = newest.get(plugin.id);
    if (!other || compareVersions(plugin.version, other.version) === 1) newest.set(plugin.id, plugin);
  }
  return [...newest.values()];
}

/** The folders of the plug-ins with this id, or else the folder of that name. */
export function foldersOf(plugins: ModManifest[], id: string): ModManifest[] {
  const named = plugins.filter((plugin) => plugin.id === id);
  return named.length > 0 ? named : plugins.filter(({ dir }) => dir === id);
}

/** Why no folder was found, for the user. */
export const notFound = (id: string) =>
  isPluginId(id) ? `没有找到插件「${id}」的目录（可能已经被删掉了）` : `插件名不合法：${id}`;

/**
 * The folders that a package replaces. `earlierId` is what an earlier state of the same package has installed. Throws a
 * `PackageError` when the package would replace another plug-in without its file name saying so: the user doesn't expect
 * that.
 */
export function foldersReplacedBy(
  { id, namedId }: Pick<PluginPackage, 'id' | 'namedId'>,
  installed: ModManifest[],
  earlierId?: string,
): string[] {
  const replaced = installed.filter((plugin) => plugin.id === id);
  if (replaced.length > 0 && !isSameId(id, namedId) && id !== earlierId) {
    throw new PackageError(`插件 ${id} 已存在（与安装包名 ${namedId} 不同）。请先在插件页删除它，再安装这个包。`);
  }
  const twin = replaced.length === 0 && installed.find((plugin) => isSameId(plugin.id, id));
  if (twin) {
    throw new PackageError(`已经有插件「${twin.id}」了，和「${id}」只差大小写。请先在插件页删除它，再安装这个包`);
  }
  return replaced.map(({ dir }) => dir);
}
