/**
 * Answers the page's requests about plug-ins in the phone app, also while its server doesn't run. Both work on the same
 * folder.
 */
import { wholeFolders } from '../../../common/plugins/folders.ts';
import { folderFor } from '../../../common/plugins/ids.ts';
import { foldersOf, foldersReplacedBy, notFound, withoutOlder } from '../../../common/plugins/installed.ts';
import { manifestOf, type ModManifest, parseManifest } from '../../../common/plugins/manifest.ts';
import { installedReply, readPackage } from '../../../common/plugins/package.ts';
import { readReadme } from '../../../common/plugins/readme.ts';
import type { PluginChangeReply, PluginListReply, PluginReadmeReply } from '../../../common/protocol/plugins.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { APP_FOLDERS } from '../../../common/protocol/server.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { type AppData, openAppData } from './app-data.ts';

declare global {
  /** In the phone app, fulfilled once `__nativeModBase` has the address of the plug-ins' folder, or can't have it. */
  var __nativeModsRootPromise: Promise<void> | undefined;
  // Keeps its former value when the address can't be found.
  var __nativeModBase: string | undefined;
}

const { mods: MODS } = APP_FOLDERS;

/** Where the page's half-done changes lie. The server's recovery, which may run meanwhile, passes over it. */
const WORKPLACE = `${MODS}/.page`;

/** Publishes where the plug-ins' files are. Never rejects. */
export async function publishModRoot() {
  try {
    globalThis.__nativeModBase = await (await openAppData()).publish(MODS);
    console.log('[Native] 插件目录:', globalThis.__nativeModBase);
  } catch (error) {
    console.warn('[Native] 插件目录初始化失败（插件加载会回落桌面根）', error);
  }
}

/** Answers a request as the server does on a computer. Never rejects. */
export async function nativePluginsFetch(target: string, options: RequestInit): Promise<Response> {
  const { signal } = options;
  try {
    return await unlessStopped(signal, () => answer(target, options));
  } catch (error) {
    // A stop takes precedence over the error itself, whatever that says.
    const message = signal?.aborted ? '没有等到手机的回应' : (error as Error).message;
    // JSON leaves out an undefined `code`, so other failures have none.
    const code = error instanceof NoPlugin ? 'NO_PLUGIN' : undefined;
    return Response.json({ ok: false, code, message }, { status: 500 });
  }
}

/**
 * Tells a removal that found nothing from other failures.
 */
class NoPlugin extends Error {}

async function answer(target: string, { method = 'GET', body, signal }: RequestInit): Promise<Response> {
  // Splits at the first question mark only: `/api/plugins?t=1` gives the path and `t=1`, and later
  // question marks stay in the query.
  const [path = '', query = ''] = target.split(/\?(.*)/s);
  // `/api/plugins/demo/readme` gives `demo` and `/readme`; the bare list address gives neither.
  // `/api/plugins/install` matches as well, so the method has to tell an installation from a
  // plug-in of that name.
  const [, plugin, readme] = /^\/api\/plugins\/([^/]+)(\/readme)?$/.exec(path) ?? [];
  const id = plugin && decodeURIComponent(plugin);
  const mods = await openMods();
  const verb = method.toUpperCase();
  if (verb === 'GET' && path === ROUTES.plugins) return Response.json(await mods.list());
  if (verb === 'GET' && id && readme) return Response.json(await mods.readme(id));
  if (verb === 'DELETE' && id && !readme) return Response.json(await mods.remove(id));
  if (verb === 'POST' && path === ROUTES.installPlugin) {
    if (!body) return Response.json({ ok: false, message: '无文件' }, { status: 400 });
    // `Response` turns whatever kind of body the page passed into bytes.
    const zip = new Uint8Array(await new Response(body).arrayBuffer());
    return Response.json(await mods.install(zip, fileNameIn(query), signal));
  }
  return Response.json({ ok: false, message: 'Not found（手机端未实现该接口）' }, { status: 404 });
}

/**
 * Takes all that follows `name=` as the name, so it has to be the only parameter. `name=a%20b.zip`
 * gives `a b.zip`; an empty or malformed name gives `plugin.zip`.
 */
function fileNameIn(query: string): string {
  try {
    return decodeURIComponent(query.replace(/^name=/, '')) || 'plugin.zip';
  } catch {
    return 'plugin.zip';
  }
}

/**
 * Shared by all requests, since `inTurn` can only order the work that goes through the same
 * `wholeFolders`.
 */
let opened: ReturnType<typeof modsIn> | undefined;

async function openMods() {
  const data = await openAppData();
  // Nothing is awaited between the test and the assignment, so requests that come together still
  // get the same object.
  return (opened ??= modsIn(data));
}

/** The installed plug-ins: a folder each in `mods/`. */
function modsIn(data: AppData) {
  const { inTurn, withDraft, putInPlace, remove } = wholeFolders(data, MODS, {
    workplace: WORKPLACE,
    onFailedRecovery: (error) => console.warn('[Native] 插件目录没能整理好', error),
  });

  /** The file with the time of a folder's installation: the shell doesn't tell that of a file. */
  const timeOf = (dir: string) => `${WORKPLACE}/time-${dir}`;

  // Either file may be missing: without a manifest, `manifestOf` has only the folder's name to go
  // by, and without a time, `installedAt` is left out.
  async function readPlugin(dir: string): Promise<ModManifest> {
    const files = [`${MODS}/${dir}/manifest.json`, timeOf(dir)];
    const [manifest, time] = await Promise.all(files.map((file) => data.read(file).catch(() => null)));
    const installedAt = time ? { installedAt: Number(new TextDecoder().decode(time)) } : {};
    return { ...manifestOf(manifest && parseManifest(manifest), dir), ...installedAt };
  }

  async function readInstalled(): Promise<ModManifest[]> {
    // Names with a leading dot aren't plug-ins; among them is the workplace, which lies in the
    // same folder.
    const dirs = (await data.folders(MODS)).filter((name) => !name.startsWith('.'));
    return Promise.all(dirs.sort().map(readPlugin));
  }

  return {
    list: () =>
      inTurn(async (): Promise<PluginListReply> => {
        const plugins = withoutOlder(await readInstalled());
        return { ok: true, plugins, installResults: [], generatedAt: new Date().toISOString() };
      }),

    // Unpacking and drafting happen before the turn is taken, so other requests needn't wait for
    // them. What is installed is read within the turn, as it may have changed until then.
    async install(zip: Uint8Array<ArrayBuffer>, fileName: string, signal?: AbortSignal | null) {
      const unpacked = await readPackage(zip, fileName);
      const dir = folderFor(unpacked.id);
      await withDraft(unpacked.files, (draft) =>
        inTurn(async () => {
          const replaced = foldersReplacedBy(unpacked, await readInstalled());
          // The last chance to stop. From here on the signal isn't looked at, and the exchange
          // goes on even if the page no longer waits for it.
          signal?.throwIfAborted();
          // Written first: if the app is ended now, the old plug-in merely counts as installed anew.
          await data.write(timeOf(dir), new TextEncoder().encode(String(Date.now())));
          await putInPlace(draft, dir, replaced);
        }),
      );
      return installedReply(unpacked);
    },

    remove: (id: string) =>
      inTurn(async (): Promise<PluginChangeReply> => {
        const found = foldersOf(await readInstalled(), id);
        if (found.length === 0) throw new NoPlugin(notFound(id));
        // Several folders may have the same id, of which the list shows only what `withoutOlder`
        // leaves. Removing just that one would bring another to light.
        for (const { dir } of found) {
          await remove(dir);
          // Comes after the folder, and may fail: a time without a folder isn't listed, and a
          // plug-in needn't have one.
          await data.deleteFile(timeOf(dir)).catch(() => {});
        }
        return { ok: true, deleted: id };
      }),

    readme: (id: string) =>
      inTurn(async (): Promise<PluginReadmeReply> => {
        const [found] = withoutOlder(foldersOf(await readInstalled(), id));
        // Unlike a removal, this doesn't throw, so the reply has status 200 with `ok: false`.
        if (!found) return { ok: false, message: notFound(id) };
        // `readReadme` chooses the names to try. Null stands for a file that is missing, can't be
        // examined or is a directory; the text is read only on demand, after the size is known.
        return readReadme(async (name) => {
          const file = `${MODS}/${found.dir}/${name}`;
          const stats = await data.stat(file).catch(() => null);
          if (!stats || stats.type === 'directory') return null;
          return { size: stats.size ?? 0, text: async () => new TextDecoder().decode(await data.read(file)) };
        });
      }),
  };
}
