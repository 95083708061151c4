/** Packs the plug-ins in `store/plugins/` into a plug-in store: an index and the packages, as files that any web server can serve. */
import { createHash } from 'node:crypto';
import { globSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { manifestOf, parseManifest } from '../common/plugins/manifest.ts';
import { zip } from './zip.ts';

const PLUGINS = join(import.meta.dirname, 'plugins');

/** By path within the store. */
export function packStore(): Map<string, string | Uint8Array> {
  const files = new Map<string, string | Uint8Array>();
  const plugins = readdirSync(PLUGINS).map((dir) => {
    const folder = join(PLUGINS, dir);
    const paths = globSync('**/*.*', { cwd: folder }).sort();
    const contents = Object.fromEntries(
      paths.map((path) => [path.replaceAll('\\', '/'), readFileSync(join(folder, path))]),
    );
    const { id, name, version, description, after, hidden } = manifestOf(
      parseManifest(contents['manifest.json']!),
      dir,
    );
    const packed = zip(contents);
    const downloadUrl = `packages/${id}-${version}.zip`;
    files.set(downloadUrl, packed);
    const sha256 = createHash('sha256').update(packed).digest('hex');
    return { id, name, version, description, depends: after, hidden, downloadUrl, sizeBytes: packed.length, sha256 };
  });
  return files.set('index.json', JSON.stringify({ plugins }, null, 2));
}
