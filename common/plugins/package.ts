/** Finds out what a plug-in's package installs. All of it is checked in memory, before any file is touched. */
import type { PluginChangeReply } from '../protocol/plugins.ts';
import { ROUTES } from '../protocol/routes.ts';
import { withoutEnd } from '../text.ts';
import { asPluginId, folderFor, isPluginId } from './ids.ts';
import { manifestOf, parseManifest } from './manifest.ts';
import { END_LENGTH, PackageError, readZip } from './zip.ts';

export interface PluginPackage {
  id: string;
  name: string;
  /** The id in the package's file name. */
  namedId: string;
  files: PackageFile[];
  /** The paths of the files that aren't installed. */
  refused: string[];
}

export interface PackageFile {
  /** The path within the plug-in's folder, with slashes. */
  path: string;
  data: Uint8Array<ArrayBuffer>;
}

/** The largest package, and also the most that may come out of one. */
export const MAX_PACKAGE_BYTES = 64 * 1024 * 1024;

export const packageTooLarge = (kind = '插件') => new PackageError(`${kind}包超过 64MB 上限`);

/** Reads a plug-in's package. Rejects with a `PackageError`. */
export async function readPackage(zip: Uint8Array<ArrayBuffer>, fileName: string): Promise<PluginPackage> {
  const namedId = idFromFileName(fileName);
  const badName = new PackageError(`插件名不合法：${fileName}。请把文件名改成字母和数字，再装一次`);
  if (!isPluginId(namedId)) throw badName;
  const unpacked = await unpackPackage(zip);
  const root = pluginFolder(unpacked.files.map(({ path }) => path));
  const isOwn = (path: string) => path.startsWith(root);
  const files = unpacked.files
    .filter(({ path }) => isOwn(path))
    .map(({ path, data }) => ({ path: path.slice(root.length), data }));
  const refused = unpacked.refused.filter(isOwn).map((path) => path.slice(root.length));
  const manifest =
    files.find(({ path }) => path === 'manifest.json') ?? files.find(({ path }) => path.endsWith('/manifest.json'));
  const said = manifest ? parseManifest(manifest.data) : null;
  // Without an id in the manifest, the plug-in is known by its folder's name alone.
  if (!asPluginId(said?.id) && folderFor(namedId) !== namedId) throw badName;
  const { id, name, entry } = manifestOf(said, namedId);
  const start = manifest?.path === 'manifest.json' ? entry : 'index.js';
  if (!files.some(({ path }) => leadsTo(start, folderFor(id), path) || SKILL.test(path))) {
    throw new PackageError(`安装包里没有 ${start}，装上也打不开。如果这是技能，请到「技能」页上传`);
  }
  return { id, name, namedId, files, refused };
}

/**
 * The folder of the package's plug-in, with its slash: authors also pack a whole project. Throws a `PackageError` when
 * there are several.
 */
function pluginFolder(paths: string[]): string {
  const known = new Set(paths);
  const holds = (folder: string) => known.has(`${folder}manifest.json`) || known.has(`${folder}index.js`);
  const outermost = [...new Set(paths.map((path) => foldersAround(path).find(holds)))].filter(
    (found) => found !== undefined,
  );
  const described = outermost.filter((folder) => known.has(`${folder}manifest.json`));
  const found = described.length > 0 ? described : outermost;
  if (found.length > 1) {
    const names = nameSome(found.map((folder) => folder.slice(0, -1)));
    throw new PackageError(`安装包里不止一个插件：${names}。请把每个插件的文件夹单独打包，再一个个安装`);
  }
  return found[0] ?? '';
}

/** The folders around a file, from the outermost, which is the package itself, each with its slash. */
export const foldersAround = (path: string) => [
  '',
  ...[...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index + 1)),
];

/**
 * Whether a path in a manifest leads to this file. The page takes it for an address, which may be escaped or have a version
 * behind it. Not every system minds the case.
 */
function leadsTo(given: string, folder: string, path: string): boolean {
  const base = `${ROUTES.pluginFiles}${folder}/`;
  try {
    const { pathname } = new URL(given.normalize(), `http://localhost${base}`);
    return decodeURIComponent(pathname).toLowerCase() === (base + path).toLowerCase();
  } catch {
    return false;
  }
}

/** A skill, which also a plug-in without scripts can bring. */
const SKILL = /^skills\/.*\bskill\.md$/i;

/**
 * Unpacks the files that may be installed. `kind` names for the user what the package holds. Rejects with a
 * `PackageError`.
 */
export async function unpackPackage(
  zip: Uint8Array<ArrayBuffer>,
  kind = '插件',
): Promise<Pick<PluginPackage, 'files' | 'refused'>> {
  if (zip.length < END_LENGTH) throw new PackageError('不是有效的 zip 文件');
  if (zip.length > MAX_PACKAGE_BYTES) throw packageTooLarge(kind);
  const inFolder = filesInZip(zip);
  const accepted = inFolder.filter(({ path }) => isInstallable(path));
  if (accepted.length === 0) throw new PackageError('zip 内没有可用文件');
  if (accepted.reduce((sum, { size }) => sum + size, 0) > MAX_PACKAGE_BYTES) {
    throw new PackageError(`${kind}解压后超过 64MB 上限`);
  }
  const files: PackageFile[] = [];
  for (const { path, unpack } of accepted) files.push({ path, data: await unpack() });
  return { files, refused: inFolder.map(({ path }) => path).filter((path) => !isInstallable(path)) };
}

/**
 * The files of an archive, by their paths without the folder that holds them all. Throws a `PackageError` when there are
 * none.
 */
export function filesInZip(zip: Uint8Array<ArrayBuffer>) {
  const files = readZip(zip)
    // macOS takes accented letters apart, and nobody types them like that.
    .map(({ name, size, unpack }) => ({ path: name.replaceAll('\\', '/').normalize(), size, unpack }))
    .filter(({ path }) => path !== '' && !path.endsWith('/') && !OF_MACOS.test(path));
  if (files.length === 0) throw new PackageError('zip 为空或无法解析');
  const top = topFolder(files.map(({ path }) => path));
  return files.map((file) => ({ ...file, path: file.path.slice(top.length) }));
}

/** How many files or folders the user reads of by name. */
const MAX_NAMED = 3;

/** The end of a sentence for the user, which says what wasn't installed. Empty when nothing was refused. */
export function describeRefused(refused: readonly string[]): string {
  return refused.length === 0 ? '' : `；不允许带的文件没有装：${nameSome(refused)}`;
}

function nameSome(paths: readonly string[]): string {
  const more = paths.length > MAX_NAMED ? ` 等 ${paths.length} 个` : '';
  return paths.slice(0, MAX_NAMED).join('、') + more;
}

/** The reply to an installation. */
export const installedReply = ({ id, name, files, refused }: PluginPackage): PluginChangeReply => ({
  ok: true,
  id,
  files: files.length,
  skipped: refused.length,
  message: `已安装 ${name}（${files.length} 个文件${describeRefused(refused)}）`,
});

/** The longest path of a file in a package. Few systems take longer ones. */
const MAX_PATH = 1000;

/** Whether a path names a place in the folder that it is relative to. */
export const staysInside = (path: string) => path !== '' && path.length <= MAX_PATH && !OUTSIDE.test(path);

/** Whether a package may bring this file. */
export const isInstallable = (path: string) => staysInside(path) && !REFUSED_EXTENSIONS.has(extensionOf(path));

/**
 * The plug-in's id in a file name, without the version, such as "-1.2.0" or "-1.2.0-beta.1", and without the " (1)" of
 * a browser's second download.
 */
export const idFromFileName = (name: string) =>
  name
    .trim()
    .replace(/\.zip$/i, '')
    .replace(/(?<!\s)\s*\(\d+\)$/, '')
    .replace(/(?<=.)-\d+(\.\d+)+(-[a-z][a-z\d.]*)?$/i, '');

/** What macOS adds to every archive. */
const OF_MACOS = /(^|\/)__MACOSX\/|(^|\/)\.DS_Store$/;

/** Paths that lead out of the folder: absolute ones, and those with a ".." or what Windows takes for it. */
const OUTSIDE = /^\/|^[a-z]:|(^|\/)\.[. ]+(\/|$)/i;

/** The endings of programs that the system would run, and of pages that it would open, at a double click. */
export const REFUSED_EXTENSIONS = new Set([
  '.exe',
  '.dll',
  '.bat',
  '.cmd',
  '.com',
  '.scr',
  '.msi',
  '.sh',
  '.ps1',
  '.xhtml',
  '.hta',
  '.svg',
]);

/** A file's ending as Windows sees it, which ignores dots and blanks at the end, and all that follows a colon. */
function extensionOf(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1).split(':')[0]!;
  return /\.[^.]*$/.exec(withoutEnd(name, /[. ]/))?.[0].toLowerCase() ?? '';
}

/** The folder that holds all files, with its slash; empty when there is none. */
function topFolder(paths: string[]): string {
  const top = paths[0]!.slice(0, paths[0]!.indexOf('/') + 1);
  return paths.every((path) => path.startsWith(top)) ? top : '';
}
