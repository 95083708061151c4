/*
 * Answers the HTTP requests about plug-ins: listing, installing and deleting them, serving their
 * files and readmes, and showing their folder. The handlers pass the work to `mods` and turn its
 * results into JSON; a request that can't be met ends in a thrown `Refused` with a status and a
 * message. Opening a folder starts a program on the server's own computer, so that step is allowed
 * only to requests from there.
 */
import { spawn } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Hono } from 'hono';
import { installedReply } from '../../common/plugins/package.ts';
import { readReadme } from '../../common/plugins/readme.ts';
import type { PluginChangeReply, PluginFolderReply } from '../../common/protocol/plugins.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { isThisComputer } from '../access/guard.ts';
import { Refused } from '../http.ts';
import type { Values } from '../store/values.ts';
import { findWithin, servePluginFile } from './files.ts';
import type { Mods } from './mods.ts';
import { installUpload } from './upload.ts';

export function pluginRoutes(mods: Mods, values: Pick<Values, 'part'>) {
  const routes = new Hono();

  routes.get(ROUTES.plugins, async (c) => c.json(await mods.list()));

  // Hono tries routes in the order they are added, so this one has to stand before the wildcard,
  // which matches the same path.
  routes.get(`${ROUTES.pluginFiles}index.json`, async (c) => {
    c.header('cache-control', 'no-store');
    return c.json(await mods.list());
  });

  routes.get(`${ROUTES.pluginFiles}*`, (c) => servePluginFile(c, mods, values));

  routes.post(ROUTES.installPlugin, async (c) => {
    return c.json(installedReply(await installUpload(c, mods.install, 'plugin.zip')));
  });

  routes.delete(`${ROUTES.plugins}/:id`, async (c) => {
    const id = c.req.param('id');
    await mods.remove(id);
    return c.json({ ok: true, deleted: id } satisfies PluginChangeReply);
  });

  routes.get(`${ROUTES.plugins}/:id/readme`, async (c) => {
    const folder = await mods.folderOf(c.req.param('id'));
    // A missing file and a folder of that name both count as absent. The size is known before
    // `text` is called, and nothing has been read by then.
    const reply = await readReadme(async (name) => {
      const found = await findWithin(folder, name);
      if (!found?.stats.isFile()) return null;
      return { size: found.stats.size, text: () => readFile(found.path, 'utf8') };
    });
    return c.json(reply, reply.ok ? 200 : 404);
  });

  routes.post(ROUTES.pluginFolder, async (c) => {
    const { id, sub, dir } = c.req.query();
    if (dir) {
      const entries = await mods.whileSettled(() => readdir(mods.folder, { withFileTypes: true }));
      // The folders that swap.ts works with, such as `.ready-…` and `.import-…`, begin with a dot
      // and aren't plug-ins.
      const shown = entries.filter(({ name }) => !name.startsWith('.'));
      return c.json({
        ok: true,
        path: mods.folder,
        entries: shown.map((entry) => ({ name: entry.name, dir: entry.isDirectory() })),
      } satisfies PluginFolderReply);
    }
    if (!isThisComputer(c)) throw new Refused(403, 'OTHER_DEVICE', '只能在运行本服务的电脑上打开文件夹。');
    const folder = id ? await mods.folderOf(id) : mods.folder;
    const found = await findWithin(folder, sub ?? '');
    // A file is refused too: the file manager's command would open it in its default program, and
    // so might run it.
    if (!found?.stats.isDirectory()) throw new Refused(400, 'NO_FOLDER', `插件里没有这个文件夹：${sub}`);
    await openInFileManager(found.path);
    return c.json({ ok: true, path: found.path } satisfies PluginFolderReply);
  });

  return routes;
}

const FILE_MANAGER =
  { win32: join(process.env.SystemRoot ?? 'C:\\Windows', 'explorer.exe'), darwin: '/usr/bin/open' }[
    process.platform as string
  ] ?? 'xdg-open';

/** The time within which a file manager's failure shows. Some keep running as long as their window is open. */
const FAILS_WITHIN_MS = 1500;

/** Opens a folder in the system's file manager. */
async function openInFileManager(folder: string) {
  const opened = spawn(FILE_MANAGER, [folder], { detached: true, stdio: 'ignore' });
  opened.unref();
  const ended = new Promise<string | null>((resolve) => {
    opened.once('error', () => resolve(`没能启动 ${FILE_MANAGER}`));
    // Explorer reports 1 even if all went well.
    opened.once('exit', (code) =>
      resolve(code && process.platform !== 'win32' ? `${FILE_MANAGER} 报告了错误 ${code}` : null),
    );
  });
  // Whichever comes first decides. Outside Windows, an exit with code 3 after 200 ms gives a 500;
  // a program still running after 1500 ms yields null and counts as opened. With `ref: false`, the
  // timer doesn't keep the server from ending.
  const problem = await Promise.race([ended, wait(FAILS_WITHIN_MS, null, { ref: false })]);
  if (problem) throw new Refused(500, 'NOT_OPENED', problem);
}
