import { createHash } from 'node:crypto';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJson } from '../../common/json.ts';
import { idFromFileName, MAX_PACKAGE_BYTES, packageTooLarge } from '../../common/plugins/package.ts';
import type { PluginListReply } from '../../common/protocol/plugins.ts';
import { writePrivately } from '../access/private-file.ts';
import type { Log } from '../log/log.ts';
import { refuseHeld } from './swap.ts';

/** What was installed from a package, so that it is unpacked again only when it has changed. */
interface Unpacked {
  id: string;
  size: number;
  mtimeMs: number;
  /** The package's hash, which decides when the file's time differs, as it does after a backup was restored. */
  hash: string;
}

/** Installs a package. Calls `begins` before it changes anything. */
type Install = (
  zip: Uint8Array<ArrayBuffer>,
  fileName: string,
  earlierId: string | undefined,
  begins: (id: string) => void,
) => Promise<{ id: string }>;

/** Sorts packages by their names, so that of two versions the newer one comes last. */
const inOrder = new Intl.Collator('en', { numeric: true }).compare;

/** Installs the packages that the user puts into `mods/`. */
export function openDropIns(mods: string, install: Install, log: Log) {
  const record = join(mods, '.packages.json');
  const readRecord = async (): Promise<Record<string, Unpacked>> =>
    parseJson(await readFile(record, 'utf8').catch(() => '')) ?? {};
  /**
   * Records what was installed. On a full disk the plug-ins are still listed, and what isn't recorded is unpacked
   * again.
   */
  const write = (entries: Record<string, Unpacked>) => {
    try {
      writePrivately(record, JSON.stringify(entries));
    } catch (error) {
      log.warn('Mod', `没能记下 mods/ 里的 zip 装过没有：${(error as Error).message}`);
    }
  };
  async function packages(): Promise<string[]> {
    const found = await readdir(mods, { withFileTypes: true });
    // A plug-in's folder may be named like a package.
    const files = found.filter((entry) => !entry.isDirectory()).map(({ name }) => name);
    return files.filter((name) => /^[^.].*\.zip$/i.test(name)).sort(inOrder);
  }

  async function unpack(name: string, before: Unpacked | undefined, begins: (id: string) => void): Promise<Unpacked> {
    const file = join(mods, name);
    const { size, mtimeMs } = await stat(file);
    if (before?.size === size && before.mtimeMs === mtimeMs) return before;
    if (size > MAX_PACKAGE_BYTES) throw packageTooLarge();
    const zip = await readFile(file);
    const hash = createHash('sha256').update(zip).digest('hex');
    const id = before?.hash === hash ? before.id : (await install(zip, name, before?.id, begins)).id;
    return { id, size, mtimeMs, hash };
  }

  return {
    /**
     * Unpacks new packages. Those that fail are tried each time: perhaps the user has deleted what was in the way, or
     * copying has ended.
     */
    async unpackNew(): Promise<PluginListReply['installResults']> {
      const before = await readRecord();
      const after: typeof before = {};
      const results: PluginListReply['installResults'] = [];
      for (const zip of await packages()) {
        // If the server is killed now, the next start knows whose package this is, and unpacks it again.
        const begins = (id: string) => write({ ...before, ...after, [zip]: { id, size: 0, mtimeMs: 0, hash: '' } });
        try {
          const unpacked = await unpack(zip, before[zip], begins);
          if (unpacked.hash !== before[zip]?.hash) results.push({ zip, ok: true });
          after[zip] = unpacked;
        } catch (error) {
          results.push({ zip, ok: false, error: (error as Error).message });
          if (before[zip]) after[zip] = before[zip];
        }
      }
      if (JSON.stringify(after) !== JSON.stringify(await readRecord())) write(after);
      return results;
    },

    async remove(id: string) {
      const unpacked = await readRecord();
      for (const name of await packages()) {
        if ((unpacked[name]?.id ?? idFromFileName(name)) === id)
          await rm(join(mods, name), { maxRetries: 3 }).catch(refuseHeld);
      }
    },
  };
}
