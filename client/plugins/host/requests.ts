/** What the page asks the server to do with plug-in packages and their folders. */
import type { ModManifest } from '../../../common/plugins/manifest.ts';
import type {
  PluginChangeReply,
  PluginFolderReply,
  PluginListReply,
  PluginReadmeReply,
} from '../../../common/protocol/plugins.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { isRecord } from '../../base/json.ts';
import { HAS_EMBEDDED_SERVER } from '../../platform/edition.ts';
import { askServer, fetchFromServer, sendPackage, unanswered } from '../../platform/server/ask.ts';

const addressOf = (id: string) => `${ROUTES.plugins}/${encodeURIComponent(id)}`;

/** The installed plug-ins, for the user to see; null when the server can't tell. */
export async function fetchInstalled(): Promise<PluginListReply | null> {
  const reply = await askServer<PluginListReply>(ROUTES.plugins).catch(() => null);
  return reply?.ok && Array.isArray(reply.plugins) ? reply : null;
}

/** The longest wait for the host's list: every later pass over the plug-ins waits for this one. */
const LIST_TIMEOUT_MS = 15_000;

/** The plug-ins that the host may load. Empty when nobody answers: having no plug-ins is nothing unusual. */
export async function discover(): Promise<ModManifest[]> {
  // In the phone app, the page itself answers for its API.
  const address = HAS_EMBEDDED_SERVER ? ROUTES.plugins : `${ROUTES.pluginFiles}index.json`;
  try {
    const reply = await fetchFromServer(address, { cache: 'no-store', signal: AbortSignal.timeout(LIST_TIMEOUT_MS) });
    const list: unknown = reply.ok ? await reply.json() : null;
    const plugins = isRecord(list) ? list.plugins : list;
    return Array.isArray(plugins)
      ? plugins.filter((each) => isRecord(each) && each.id && typeof each.id === 'string')
      : [];
  } catch {
    return [];
  }
}

/** Installs a package. Even if the request is aborted, either the old plug-in is installed or the new one. */
export const installPackage = (zip: Blob, name: string, signal?: AbortSignal): Promise<PluginChangeReply> =>
  sendPackage<PluginChangeReply>(ROUTES.installPlugin, zip, name, signal);

/** Deletes a plug-in. One that is gone already counts as deleted: another device may have been faster. */
export async function deletePackage(id: string): Promise<PluginChangeReply> {
  const reply = await askServer(addressOf(id), { method: 'DELETE' }).catch(unanswered);
  return reply.code === 'NO_PLUGIN' ? { ok: true } : reply;
}

/** Opens a plug-in's folder, or `sub` in there, in the computer's file manager. Without an id, opens `mods/` itself. */
export const openFolder = (id?: string, sub?: string) => askFolder({ ...(id && { id }), ...(sub && { sub }) });

export const listFolder = () => askFolder({ dir: '1' });

const askFolder = (query: Record<string, string>): Promise<PluginFolderReply> =>
  askServer<PluginFolderReply>(`${ROUTES.pluginFolder}?${new URLSearchParams(query)}`, { method: 'POST' }).catch(
    unanswered,
  );

/** Fetches a plug-in's README. Rejects when nobody answers. */
export const fetchReadme = (id: string) => askServer<PluginReadmeReply>(`${addressOf(id)}/readme`);
