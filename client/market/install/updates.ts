/** Which plug-ins the store has in a newer version, and their update in one go. */
import { port } from '../../base/port.ts';
import { fetchMarketIndex, marketIndex } from '../catalog/index.ts';
import { sortUpdateFirstDeps, updateCandidatesOf, type UpdateItem } from '../catalog/rules.ts';
import { installedMap } from '../installed.ts';
import { installFromMarket } from './chain.ts';

let updating: readonly string[] = [];

/** An update run has begun or ended. */
export const updatesChanged = port<[]>('[Market] 更新的状态没有显示:');

/** The plug-ins of the update run that is under way. Meanwhile, nothing else is installed. */
export const updatesUnderWay = () => updating;

/** As far as the page has read the store's index. */
export const pendingUpdates = (installed: Parameters<typeof updateCandidatesOf>[0] = installedMap()): UpdateItem[] =>
  sortUpdateFirstDeps(updateCandidatesOf(installed, marketIndex().entries));

/** Rejects when no store answers. */
export async function checkModUpdates(installed: readonly { id: string; version: string }[]): Promise<UpdateItem[]> {
  await fetchMarketIndex();
  return pendingUpdates(new Map(installed.map((mod) => [mod.id, mod])));
}

/** One after another, in the given order. */
export async function updateModsBatch(items: readonly UpdateItem[]): Promise<{ id: string; ok: boolean }[]> {
  updating = items.map(({ plugin }) => plugin.id);
  updatesChanged.call();
  const results = [];
  for (const { plugin } of items) results.push({ id: plugin.id, ok: await installFromMarket(plugin) });
  updating = [];
  updatesChanged.call();
  return results;
}
