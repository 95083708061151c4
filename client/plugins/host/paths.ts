/** Where plug-ins' files are served. A path in a manifest may lead to the plug-in's own folder only. */
import type { ModManifest } from '../../../common/plugins/manifest.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';

let modRoot: string = ROUTES.pluginFiles;

export async function findModRoot() {
  await globalThis.__nativeModsRootPromise?.catch(() => {});
  modRoot = globalThis.__nativeModBase ?? modRoot;
}

/** The address of a plug-in's folder. */
export const modBase = (dir: string) => `${modRoot}${dir.split('/').map(encodeURIComponent).join('/')}/`;

/**
 * The address of a file in a plug-in's folder, or without `path` of the folder itself. Null for any other place. `kind`
 * names the manifest's field for the log.
 */
export function resolveModAsset(
  { id, dir }: Pick<ModManifest, 'id' | 'dir'>,
  path: unknown,
  kind: string,
): string | null {
  const base = modBase(dir);
  const given = String(path ?? '')
    .trim()
    .normalize();
  const [, file = '', query = ''] = /^([^?#]*)(.*)$/s.exec(given)!;
  const inFolder = file.replaceAll('\\', '/');
  const refuse = (reason: string) => {
    console.error(`[Mod:${id}] ${kind} ${reason}，已拒绝：${given}`);
    return null;
  };
  // In the phone app, the folder has an address of its own with a scheme and a host.
  const isWhole = inFolder.startsWith(base);
  if (!isWhole && /^([a-z][a-z\d+.-]*:|\/\/)/i.test(inFolder)) return refuse('不能指向外部地址');
  if (inFolder.startsWith('/') && !isWhole) return refuse('必须是本插件目录内的相对路径');
  const rest = (isWhole ? inFolder.slice(base.length) : inFolder).split('/').filter((part) => part && part !== '.');
  const address = base + rest.join('/') + query;
  // Browsers read "%2e%2e" as "..", too.
  const isInside =
    !rest.includes('..') && new URL(address, location.href).href.startsWith(new URL(base, location.href).href);
  return isInside && (rest.length > 0 || !given || isWhole) ? address : refuse('路径越界或为空');
}
