/** Which plug-ins the store has in a newer version, and their update in one go. */
import { fetchMarketIndex, marketIndex } from './catalog/index.ts';
import { sortUpdateFirstDeps, updateCandidatesOf, type UpdateItem } from './catalog/rules.ts';
import { installFromMarket } from './install.ts';
import { installedMap, type InstalledMods } from './installed.ts';
import { setUpdating } from './tasks.ts';

/** The updates that the store offers, as far as the page has read its index. */
export const pendingUpdates = (installed: InstalledMods = installedMap()): UpdateItem[] =>
  sortUpdateFirstDeps(updateCandidatesOf(installed, marketIndex().entries));

/** Reads the store's index anew, and returns its updates for these plug-ins. Rejects when no store answers. */
export async function checkModUpdates(installed: readonly { id: string; version: string }[]): Promise<UpdateItem[]> {
  await fetchMarketIndex();
  return pendingUpdates(new Map(installed.map((mod) => [mod.id, mod])));
}

/**
 * Updates plug-ins one after another, in the given order. One that the user has deleted meanwhile stays deleted, and
 * has no result.
 */
export async function updateModsBatch(items: readonly UpdateItem[]): Promise<{ id: string; ok: boolean }[]> {
  const results = [];
  setUpdating(true);
  try {
    for (const { plugin } of items)
      if (installedMap().has(plugin.id)) results.push({ id: plugin.id, ok: await installFromMarket(plugin) });
  } finally {
    setUpdating(false);
  }
  return results;
}
