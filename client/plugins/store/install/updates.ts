/** Which plug-ins the store has in a newer version, and their update in one go. */
import { port } from '../../../base/port.ts';
import { fetchMarketIndex, marketIndex } from '../catalog/index.ts';
import { sortUpdateFirstDeps, updateCandidatesOf, type UpdateItem } from '../catalog/rules.ts';
import { type InstalledMods, installedMap } from '../installed.ts';
import { installFromMarket } from './chain.ts';

let updating = false;

/** An update run has begun or ended. */
export const updatesChanged = port<[]>('[Market] 更新的状态没有显示:');

/** An update run is under way. Meanwhile, the user installs nothing else. */
export const isUpdating = () => updating;

/** As far as the page has read the store's index. */
export const pendingUpdates = (installed: InstalledMods = installedMap()): UpdateItem[] =>
  sortUpdateFirstDeps(updateCandidatesOf(installed, marketIndex().entries));

/** Rejects when no store answers. */
export async function checkModUpdates(installed: readonly { id: string; version: string }[]): Promise<UpdateItem[]> {
  await fetchMarketIndex();
  return pendingUpdates(new Map(installed.map((mod) => [mod.id, mod])));
}

/** One after another, in the given order. What the user has deleted meanwhile stays deleted, and has no result. */
export async function updateModsBatch(items: readonly UpdateItem[]): Promise<{ id: string; ok: boolean }[]> {
  const results = [];
  updating = true;
  updatesChanged.call();
  try {
    for (const { plugin } of items)
      if (installedMap().has(plugin.id)) results.push({ id: plugin.id, ok: await installFromMarket(plugin) });
  } finally {
    updating = false;
    updatesChanged.call();
  }
  return results;
}
