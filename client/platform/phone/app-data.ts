/** Files and folders in the phone app's own folder. All paths are relative to that. */
import type { Disk } from '../../../common/plugins/folders.ts';
import { fromBase64 } from '../../base/base64.ts';
import { repeat } from '../../base/repeat.ts';
import { withLimit } from '../../base/with-timeout.ts';
import { HAS_EMBEDDED_SERVER, nativeFs } from '../edition.ts';
import { appData, nativeWriteFile } from './files.ts';
import type { OstrelFilesPlugin } from './shell.ts';

/** The longest call to the shell: one that never returns would hold up all later ones. */
const CALL_MS = 15_000;

/** How long the shell may take to bring its files, counted from the first use. */
const PLUGIN_MS = 5000;
let lookedFor: Promise<unknown> | undefined;

export type AppData = ReturnType<typeof appDataIn>;

/** Opens the app's folder. Rejects when the shell has no files, which it may offer a while after the page has begun. */
export async function openAppData() {
  if (HAS_EMBEDDED_SERVER) await (lookedFor ??= repeat(() => nativeFs() !== null, 100, PLUGIN_MS));
  const plugin = nativeFs();
  if (!plugin) throw new Error('文件系统插件不可用');
  return appDataIn(plugin);
}

export function appDataIn(plugin: OstrelFilesPlugin) {
  const files = withLimit(plugin, CALL_MS, '手机的文件系统没有回应');
  const at = (path: string) => ({ path, directory: appData(plugin) });

  const list = async (folder: string) => (await files.readdir(at(folder))).files;
  const stat = (path: string) => files.stat(at(path));
  const mkdir = (folder: string) =>
    files.mkdir({ ...at(folder), recursive: true }).catch((error: Error) => {
      if (!/exist/i.test(error.message)) throw error;
    });

  /** All files in a folder by their paths in there, down to three folders deep. */
  async function filesIn(folder: string, depth = 3): Promise<{ path: string; size: number }[]> {
    const entries = (await list(folder).catch(() => [])).map(async ({ name, type, size }) => {
      if (type !== 'directory') return [{ path: name, size: Number(size) || 0 }];
      const inner = depth > 0 ? await filesIn(`${folder}/${name}`, depth - 1) : [];
      return inner.map((file) => ({ ...file, path: `${name}/${file.path}` }));
    });
    return (await Promise.all(entries)).flat();
  }

  return {
    readdir: async (folder: string) => (await list(folder)).map(({ name }) => name),
    mkdir,
    write: (file: string, data: BlobPart) => nativeWriteFile(files, at(file), new Blob([data])),
    append: (file: string, text: string) => nativeWriteFile(files, at(file), new Blob([text]), true),
    rename: (from: string, to: string) => files.rename({ from, to, directory: appData(plugin) }),
    discard: (folder: string) => files.rmdir({ ...at(folder), recursive: true }).catch(() => {}),

    stat,
    filesIn,
    /** The names of the folders in a folder. */
    async folders(folder: string): Promise<string[]> {
      const found = (await list(folder)).map(async ({ name, type }) => {
        const known = type ?? (await stat(`${folder}/${name}`).catch(() => null))?.type;
        return known === 'directory' ? [name] : [];
      });
      return (await Promise.all(found)).flat();
    },
    read: async (file: string) => fromBase64((await files.readFile(at(file))).data ?? '') ?? new Uint8Array(),
    /** Deletes a file, if there is one. */
    async deleteFile(file: string) {
      try {
        await files.deleteFile(at(file));
      } catch (error) {
        if (await stat(file).catch(() => null)) throw error;
      }
    },

    /** Empty when there is no such file. */
    readText: async (file: string) =>
      (await files.readFile({ ...at(file), encoding: 'utf8' }).catch(() => ({ data: '' }))).data ?? '',

    /** Makes a folder if need be. Returns the address under which the page can load what is in there. */
    async publish(folder: string): Promise<string> {
      await mkdir(folder);
      const { uri } = await files.getUri(at(folder));
      return `${(globalThis.OstrelShell?.toLoadableUrl?.(uri) ?? uri).replace(/\/$/, '')}/`;
    },
  } satisfies Disk & Record<string, unknown>;
}
