/** The plug-ins of the panel: the server says what is installed, and the host what became of each. */
import type { ModManifest } from '../../../common/plugins/manifest.ts';
import type { PluginListReply } from '../../../common/protocol/plugins.ts';
import { port } from '../../base/port.ts';
import { shareNext } from '../../base/share-next.ts';
import { OstrelMods, type ModListItem } from '../host/index.ts';
import { fetchInstalled } from '../host/requests.ts';

/** A plug-in in the panel. The host knows nothing yet of one that has just been put into `mods/`. */
export interface PluginEntry
  extends
    Pick<ModManifest, 'id' | 'dir' | 'name' | 'version' | 'description' | 'hidden' | 'after'>,
    Partial<Pick<ModListItem, 'regName' | 'state' | 'error' | 'enabled' | 'missingDeps' | 'faultCount'>> {
  /** Whether the server has the plug-in's folder, and so can open and delete it. */
  _fromServer: boolean;
}

/** The server's last list of plug-ins. */
let installed: PluginListReply | null = null;

/** Called when the server has told what is installed. */
export const installedChanged = port<[]>('[Mods] 插件列表没有更新:');

/** Asks the server anew what is installed. */
export const refreshModsList = shareNext(async () => {
  installed = await fetchInstalled();
  installedChanged.call();
});

/** Removes a deleted plug-in at once, without waiting for the server's next list. */
export function forgetInstalled(id: string) {
  if (installed) installed = { ...installed, plugins: installed.plugins.filter((manifest) => manifest.id !== id) };
  OstrelMods.forget(id);
}

/** The installed versions by id. */
export type InstalledMods = ReadonlyMap<string, { version: string }>;

/**
 * The installed plug-ins. Once the server has answered, it alone counts: another device may have deleted a plug-in that
 * runs here.
 */
export const installedMap = (): InstalledMods =>
  new Map((installed?.plugins ?? OstrelMods.list()).map((mod) => [mod.id, mod]));

/** Whether there are no plug-ins. False as well while the server can't tell. */
export const isNothingInstalled = () => installed !== null && loadModsEntries().length === 0;

/** Tells the user which packages the server couldn't unpack. */
export function describeInstallFailures(): string {
  const failures = installed?.installResults?.filter(({ ok }) => !ok) ?? [];
  if (failures.length === 0) return '';
  return `有 ${failures.length} 个 zip 安装失败：${failures.map(({ zip, error }) => `${zip}（${error}）`).join('；')}`;
}

export function loadModsEntries(): PluginEntry[] {
  const rows = new Map(OstrelMods.list().map((row) => [row.id, row]));
  const entries = new Map<string, PluginEntry>();
  for (const manifest of installed?.plugins ?? [])
    entries.set(manifest.id, { ...manifest, ...rows.get(manifest.id), _fromServer: true });
  // A plug-in that was deleted elsewhere and doesn't run here is gone.
  for (const [id, row] of rows)
    if (!entries.has(id) && (!installed || row.state === 'ready')) entries.set(id, { ...row, _fromServer: false });
  return [...entries.values()];
}

/** Separates the plug-ins that others need: they have a section of their own. */
export function splitPrereqMods(entries: readonly PluginEntry[]) {
  const needed = new Set(entries.flatMap(({ after }) => after));
  const isPrereq = ({ hidden, id, dir, regName }: PluginEntry) =>
    hidden || [id, dir, regName].some((key) => key !== undefined && needed.has(key));
  return { prereqMods: entries.filter(isPrereq), normalMods: entries.filter((entry) => !isPrereq(entry)) };
}
