/** Which plug-ins need which others, and what the user reads when a needed one can't be had. */
import type { ModManifest } from '../../../../common/plugins/manifest.ts';
import { lookupTable } from '../../../base/json.ts';
import { RELOAD } from '../../../platform/edition.ts';
import { findByKey, nameOfMod, registry, registrations, type MissingDep, type ModEntry } from '../registry.ts';
import { isModEnabled, isOnHere, modsGloballyEnabled, setModEnabled } from '../switches.ts';

export const NOT_INSTALLED = '未安装';
const ALL_OFF = '插件系统总开关已关闭';
const OFF = '未启用';
const LACKS_ITSELF = '前置本身不可用（它自己也缺前置）';
const FAILED = '加载失败';
const BLOCKED = '自身前置不可用';
const UNUSABLE = '不可用';

const NEXT_STEPS = lookupTable<string>({
  [NOT_INSTALLED]: ' —— 需要先安装它（到插件市场里找）',
  [ALL_OFF]: ` —— 到「设置 → 扩展 → 插件」打开「启用插件系统」并${RELOAD}`,
  [OFF]: ' —— 到「设置 → 扩展 → 插件」里把它的开关打开',
  [FAILED]: ' —— 先把它修好（它自己的卡片上写着失败原因），再回来打开本插件',
  [BLOCKED]: ' —— 先把它的前置补齐，再回来打开本插件',
});

const describeMissingDeps = (missing: readonly MissingDep[]) =>
  missing
    .map(({ id, reason }) => `前置插件「${nameOfMod(id)}」${reason}${NEXT_STEPS[reason] ?? ' —— 请先修好那个插件'}`)
    .join('；');

export const refusalMessage = (missing: readonly MissingDep[]) =>
  `已拒绝加载：${describeMissingDeps(missing)}。（缺了前置就启动，功能只会是残缺的，所以这里直接拒绝而不是带病运行。）`;

/** Plug-ins by every name that others may use for them. An id counts before another plug-in's folder or name. */
function manifestKeyIndex(manifests: readonly ModManifest[]): Map<string, ModManifest> {
  const index = new Map<string, ModManifest>();
  const regNames = new Map([...registrations].map(([name, { dir }]) => [dir, name]));
  for (const manifest of manifests)
    for (const key of [manifest.dir, regNames.get(manifest.dir)])
      if (key !== undefined && !index.has(key)) index.set(key, manifest);
  for (const manifest of manifests) index.set(manifest.id, manifest);
  return index;
}

function lackOf(manifest: ModManifest | undefined): Omit<MissingDep, 'id'> | null {
  if (!manifest) return { reason: NOT_INSTALLED, fixable: false };
  if (!modsGloballyEnabled()) return { reason: ALL_OFF, fixable: true };
  const state = registry.get(manifest.id)?.state;
  if (state === 'error') return { reason: FAILED, fixable: false };
  if (state === 'blocked') return { reason: BLOCKED, fixable: false };
  return isModEnabled(manifest) ? null : { reason: OFF, fixable: true };
}

/** By id, what each of these plug-ins needs and can't have now. Plug-ins that lack nothing are left out. */
export function findMissingDeps(manifests: readonly ModManifest[]): Map<string, MissingDep[]> {
  const index = manifestKeyIndex(manifests);
  const missing = new Map<string, MissingDep[]>();
  for (const { id, after } of manifests) {
    const lacks = after.flatMap((key) => {
      const lack = lackOf(index.get(key));
      return lack ? { id: key, ...lack } : [];
    });
    if (lacks.length > 0) missing.set(id, lacks);
  }
  const isHopeless = (lacks: readonly MissingDep[]) => lacks.some(({ fixable }) => !fixable);
  const hopeless = new Set([...missing.keys()].filter((id) => isHopeless(missing.get(id)!)));
  // The loop also reaches what is added to the set meanwhile. What is merely off is switched on together.
  for (const id of hopeless)
    for (const [dependent, lacks] of missing)
      for (const lack of lacks) {
        if (lack.reason !== OFF || index.get(lack.id)!.id !== id) continue;
        Object.assign(lack, { reason: LACKS_ITSELF, fixable: false });
        hopeless.add(dependent);
      }
  return missing;
}

/**
 * Switches on whatever the plug-ins that are on need. A plug-in that has failed in this browser stays as it is, and
 * needs nothing.
 */
export function pullUpPrerequisites(manifests: readonly ModManifest[]) {
  if (!modsGloballyEnabled()) return;
  const index = manifestKeyIndex(manifests);
  const pulledUp = new Set<string>();
  const seen = new Set(manifests.filter(({ id }) => isOnHere(registry.get(id)!)));
  // The loop also reaches what is added to the set meanwhile.
  for (const { after } of seen)
    for (const key of after) {
      const needed = index.get(key);
      if (!needed || seen.has(needed) || registry.get(needed.id)?.failedHere) continue;
      seen.add(needed);
      setModEnabled(needed.id, true);
      pulledUp.add(needed.name);
    }
  if (pulledUp.size > 0)
    console.log(`[Mod] 已连同前置一起启用：${[...pulledUp].join('、')}（依赖方是启用的，前置不该停在关闭状态）`);
}

/** Puts each plug-in after those that it needs. Throws when some need each other. */
export function sortByDependency(manifests: readonly ModManifest[]): ModManifest[] {
  const index = manifestKeyIndex(manifests);
  const sorted = new Set<ModManifest>();
  const visit = (manifest: ModManifest, path: readonly ModManifest[]) => {
    if (sorted.has(manifest)) return;
    const chain = [...path, manifest];
    if (path.includes(manifest)) throw new Error(`插件依赖成环：${chain.map(({ id }) => id).join(' → ')}`);
    for (const key of manifest.after) {
      const needed = index.get(key);
      if (needed) visit(needed, chain);
    }
    sorted.add(manifest);
  };
  for (const manifest of manifests) visit(manifest, []);
  return [...sorted];
}

function ringIn<Item>(item: Item, needs: (each: Item) => (Item | null | undefined)[]): Set<Item> {
  const reach = (from: Item) => {
    const found = new Set([from]);
    for (const each of found) for (const needed of needs(each)) if (needed) found.add(needed);
    return found;
  };
  return new Set([...reach(item)].filter((each) => reach(each).has(item)));
}

const ringOf = (entry: ModEntry) => ringIn(entry, ({ manifest }) => manifest.after.map(findByKey));

/** The plug-ins that are on, need this one and are needed by it, even indirectly. They go off together. */
export function partnersOf(id: string): ModEntry[] {
  const entry = registry.get(id);
  return entry ? [...ringOf(entry)].filter((each) => each !== entry && isModEnabled(each.manifest)) : [];
}

/** The same manifests, without what plug-ins need of each other in a circle. */
export function withoutRings(manifests: readonly ModManifest[]): ModManifest[] {
  const index = manifestKeyIndex(manifests);
  return manifests.map((manifest) => {
    const ring = ringIn(manifest, ({ after }) => after.map((key) => index.get(key)));
    return { ...manifest, after: manifest.after.filter((key) => !ring.has(index.get(key)!)) };
  });
}

/** The running plug-ins that need this one, and don't go off together with it. */
export function dependentsOf(key: string): { id: string; name: string }[] {
  const needed = findByKey(key);
  if (!needed) return [];
  const ring = ringOf(needed);
  return [...registry.values()]
    .filter(
      (entry) =>
        !ring.has(entry) &&
        entry.state === 'ready' &&
        isModEnabled(entry.manifest) &&
        entry.manifest.after.some((each) => ring.has(findByKey(each)!)),
    )
    .map(({ manifest: { id, name } }) => ({ id, name }));
}

export const dependentNames = (using: readonly { name: string }[]) => using.map(({ name }) => `「${name}」`).join('、');

/**
 * Switches on what a plug-in needs, one after the other, and returns what couldn't be switched on. `switchOn` is given
 * the ids on the way from the first plug-in to this one, so that two that need each other don't wait for each other.
 */
export async function ensurePrerequisites(
  { manifest }: ModEntry,
  chain: ReadonlySet<string>,
  switchOn: (id: string, chain: ReadonlySet<string>) => Promise<unknown>,
): Promise<MissingDep[]> {
  const missing: MissingDep[] = [];
  for (const key of manifest.after) {
    const needed = findByKey(key);
    if (!needed) {
      missing.push({ id: key, reason: NOT_INSTALLED, fixable: false });
      continue;
    }
    const { id } = needed.manifest;
    if (chain.has(id)) continue;
    if (needed.state !== 'ready' || !isModEnabled(needed.manifest)) await switchOn(id, new Set([...chain, id]));
    const state = registry.get(id)?.state;
    if (state === 'ready') continue;
    const reason = state === 'error' ? FAILED : state === 'blocked' ? BLOCKED : UNUSABLE;
    missing.push({ id: key, reason, fixable: false });
  }
  return missing;
}
