import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import type { Context } from 'hono';
import { areModsEnabled, isModEnabledIn } from '../../common/plugins/switches.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { isWithin } from '../agent/files/real-paths.ts';
import { realpath } from '../disks.ts';
import type { Values } from '../store/values.ts';
import { readPlugin } from './installed.ts';
import type { Mods } from './mods.ts';

/**
 * Finds a file or folder inside another. Null when nothing is there, or when a link or ".." leads out. An accented letter
 * may be one character or two: macOS writes names in another way than people type them.
 */
export async function findWithin(folder: string, path: string): Promise<{ path: string; stats: Stats } | null> {
  for (const name of new Set([path, path.normalize('NFC'), path.normalize('NFD')])) {
    try {
      const found = await realpath(join(folder, name));
      if (await isWithin(found, folder)) return { path: found, stats: await stat(found) };
    } catch {}
  }
  return null;
}

/** Serves a plug-in's file. Browsers ask each time whether it has changed, so that an update never runs old code. */
export async function servePluginFile(c: Context, mods: Mods, values: Pick<Values, 'part'>) {
  const segments = segmentsOf(c.req.url);
  if (!segments) return c.notFound();
  const find = () => findFile(mods.folder, segments);
  const file = (await find()) ?? (await mods.whileSettled(find));
  if (!file) return c.notFound();
  c.header('cache-control', 'no-cache');
  // Other websites may open what lies outside `/api/`, and could otherwise run a plug-in's scripts to read what is in them.
  c.header('cross-origin-resource-policy', 'same-origin');
  const isOn = await isPluginOn(mods.folder, segments[0]!, values);
  // Any website may link to a plug-in's page, whose scripts could read all that the user has stored.
  if (!isOn) c.header('content-security-policy', 'sandbox', { append: true });
  // A browser that is told that a file hasn't changed keeps the headers that came with it.
  const etag = `"${file.stats.mtimeMs}-${file.stats.size}${isOn ? '' : '-off'}"`;
  c.header('etag', etag);
  if (c.req.header('if-none-match')?.includes(etag)) return c.body(null, 304);
  return (await serveStatic({ path: file.path })(c, async () => {})) ?? c.notFound();
}

async function isPluginOn(mods: string, dir: string, values: Pick<Values, 'part'>): Promise<boolean> {
  const read = (key: string) => values.part(key);
  const plugin = await readPlugin(mods, dir);
  return plugin !== null && areModsEnabled(read) && isModEnabledIn(read, plugin);
}

/** The folder in a URL and the path in it. Null for what no plug-in would ask for, such as a hidden file. */
function segmentsOf(url: string): string[] | null {
  try {
    const segments = new URL(url).pathname.slice(ROUTES.pluginFiles.length).split('/').map(decodeURIComponent);
    return segments.length < 2 || segments.some((segment) => /^$|^\.|[/\\\0]/.test(segment)) ? null : segments;
  } catch {
    return null;
  }
}

async function findFile(mods: string, [dir = '', ...path]: string[]) {
  const found = await findWithin(join(mods, dir), path.join('/'));
  return found?.stats.isFile() ? found : null;
}
