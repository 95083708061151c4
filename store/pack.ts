/**
 * Packs the plug-ins in `store/plugins/` into a plug-in store: an index, the packages and the announcements, as files
 * that any web server can serve.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { manifestOf, parseManifest } from '../common/plugins/manifest.ts';
import { isInstallable, MAX_PACKAGE_BYTES } from '../common/plugins/package.ts';
import { zip } from './zip.ts';

export const PLUGINS = join(import.meta.dirname, 'plugins');
export const ANNOUNCEMENTS = join(import.meta.dirname, 'announcements.json');

/**
 * The files of the store by their paths. The same plug-ins give the same bytes on every system. `warn` is told what
 * nobody could install.
 */
export function packStore(
  folder = PLUGINS,
  warn: (text: string) => void = console.warn,
): Map<string, string | Uint8Array> {
  const store = new Map<string, string | Uint8Array>();
  const plugins = foldersIn(folder).map((dir) => {
    const found = Object.entries(filesIn(join(folder, dir)));
    const files = Object.fromEntries(found.filter(([path]) => isInstallable(path)));
    const refused = found.map(([path]) => path).filter((path) => !isInstallable(path));
    if (refused.length > 0) warn(`插件 ${dir} 里这些文件不允许带，没有打包：${refused.join('、')}`);
    const size = Object.values(files).reduce((sum, { length }) => sum + length, 0);
    if (size > MAX_PACKAGE_BYTES) warn(`插件 ${dir} 超过 64 MB，别人装不上`);
    const manifest = parseManifest(files['manifest.json'] ?? new Uint8Array());
    if (!manifest) throw new Error(`${dir}/manifest.json isn't valid JSON`);
    const { id, name, version, description, after, hidden } = manifestOf(manifest, dir);
    const packed = zip(files);
    const downloadUrl = `packages/${id}-${version || '0.0.0'}.zip`;
    store.set(downloadUrl, packed);
    const sha256 = createHash('sha256').update(packed).digest('hex');
    const kind = hidden ? 'resource' : 'ui';
    const sizeBytes = packed.length;
    return { id, name, version, description, depends: after, hidden, kind, downloadUrl, sizeBytes, sha256 };
  });
  store.set('announcements.json', readFileSync(ANNOUNCEMENTS, 'utf8'));
  return store.set('index.json', JSON.stringify({ plugins }, null, 2));
}

/** Whether a file is hidden: systems and editors leave such files of their own. */
const isHidden = (path: string) => /(^|\/)\./.test(path);

const foldersIn = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !isHidden(entry.name))
    .map(({ name }) => name)
    .sort();

function filesIn(folder: string): Record<string, Uint8Array> {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
    .filter((path) => !isHidden(path))
    .sort();
  return Object.fromEntries(paths.map((path) => [path, readFileSync(join(folder, path))]));
}
