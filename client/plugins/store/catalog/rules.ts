/** What follows from a store's index: what is an update, what comes first, and what a filter shows. */
import { compareVersions } from '../../../../common/versions.ts';
import { isRecord } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../state/stored.ts';
import type { InstalledMods } from '../installed.ts';
import type { MarketEntry } from './entry.ts';

/**
 * Whether the store's version is newer. Versions of another form can't be ordered, so any other one of the store counts
 * as newer.
 */
function isNewerVersion(next: string, current: string): boolean {
  const order = compareVersions(next, current);
  return order === null ? next !== current : order > 0;
}

export function statusOf(entry: MarketEntry, installed: InstalledMods): 'absent' | 'installed' | 'update' {
  const current = installed.get(entry.id)?.version;
  if (current === undefined) return 'absent';
  const isNewer = current && entry.version && isNewerVersion(entry.version, current);
  return isNewer && !isPackedAs(entry, current) ? 'update' : 'installed';
}

/** An installed plug-in of which the store has a newer version. */
export interface UpdateItem {
  plugin: MarketEntry;
  /** The installed version. */
  current: string;
}

export const updateCandidatesOf = (installed: InstalledMods, entries: readonly MarketEntry[]): UpdateItem[] =>
  entries
    .filter((plugin) => statusOf(plugin, installed) === 'update')
    .map((plugin) => ({ plugin, current: installed.get(plugin.id)!.version }));

/**
 * Puts updates into an order in which a new version never runs with an old one of what it needs. Plug-ins that need
 * each other keep their order.
 */
export function sortUpdateFirstDeps(items: readonly UpdateItem[]): UpdateItem[] {
  const waiting = new Map(items.map((item) => [item.plugin.id, item]));
  const sorted: UpdateItem[] = [];
  for (let before = -1; before < sorted.length;) {
    before = sorted.length;
    for (const [id, item] of waiting) {
      if (item.plugin.depends.some((needed) => waiting.has(needed))) continue;
      waiting.delete(id);
      sorted.push(item);
    }
  }
  return [...sorted, ...waiting.values()];
}

/** Sets the plug-ins that are only there for others apart. */
export function splitMarketPlugins(entries: readonly MarketEntry[]) {
  const needed = new Set(entries.flatMap(({ id, depends }) => depends.filter((other) => other !== id)));
  const isPrerequisiteOnly = ({ id, prerequisite, hidden, kind, depends }: MarketEntry) =>
    prerequisite ?? (hidden || kind === 'resource' || (depends.length === 0 && needed.has(id)));
  return {
    prereq: entries.filter(isPrerequisiteOnly),
    normal: entries.filter((entry) => !isPrerequisiteOnly(entry)),
  };
}

/** Whether the search finds a plug-in. The query is in lower case. */
export const matchesQuery = ({ id, name, description, depends }: MarketEntry, query: string): boolean =>
  [id, name, description, ...depends].join(' ').toLowerCase().includes(query);

type Platform = 'mobile' | 'desktop';
export type PlatformFilter = 'all' | Platform;

export const platformOf = ({ platform }: MarketEntry): Platform | 'universal' =>
  platform === 'mobile' || platform === 'desktop' ? platform : 'universal';

export function matchesPlatform(entry: MarketEntry, filter: PlatformFilter, isMobile: boolean): boolean {
  const platform = platformOf(entry);
  if (filter === 'all') return !(isMobile && platform === 'desktop');
  return platform === filter || platform === 'universal';
}

/** A package to install, and what is missing for it. */
interface InstallQueueItem {
  plugin: MarketEntry;
  /** What the plug-in needs and the store doesn't have. */
  missingBehind: string[];
}

/** What has to be installed for this plug-in: each package after those that it needs, and the plug-in itself last. */
export function resolveInstallOrder(
  main: MarketEntry,
  entries: readonly MarketEntry[],
  installed: Pick<InstalledMods, 'has'>,
): InstallQueueItem[] {
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const visited = new Set<string>();
  const queue: InstallQueueItem[] = [];
  const visit = (plugin: MarketEntry) => {
    if (visited.has(plugin.id)) return;
    visited.add(plugin.id);
    for (const id of plugin.depends) if (byId.has(id)) visit(byId.get(id)!);
    if (plugin !== main && installed.has(plugin.id)) return;
    queue.push({ plugin, missingBehind: plugin.depends.filter((id) => !byId.has(id) && !installed.has(id)) });
  };
  visit(main);
  return queue;
}

/**
 * The file name with which a package is sent. The server takes the plug-in's id from it, and lets the package replace
 * no other plug-in, whatever the store calls the file.
 */
export const packageNameOf = ({ id, version }: MarketEntry): string =>
  `${id}-${/^\d+(\.\d+)+$/.test(version) ? version : '0.0.0'}.zip`;

const PACKED_KEY = 'ostrel_market_packed';

/**
 * By plug-in, the package that was installed and the version that was really in there. A package may be older than the
 * store says, and its update would be offered again after each installation.
 */
const readPacked = (): Record<string, unknown> => readStored(PACKED_KEY, isRecord, { absent: {}, unreadable: {} });

/** Tells packages of a plug-in apart: a package that was put right may keep its version. */
const nameOf = ({ version, sha256 }: MarketEntry) => `${version} ${sha256}`;

export function notePacked(entry: MarketEntry, packed: string) {
  console.warn(`[Market] 商店里的 ${entry.id} 写的是 v${entry.version}，安装包里是 v${packed}`);
  writeStored(PACKED_KEY, { ...readPacked(), [entry.id]: [nameOf(entry), packed] });
}

function isPackedAs(entry: MarketEntry, version: string): boolean {
  const known = readPacked()[entry.id];
  return Array.isArray(known) && known[0] === nameOf(entry) && known[1] === version;
}
