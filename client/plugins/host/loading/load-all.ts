/** Finds out which plug-ins are installed, and loads those that are on. */
import { OstrelDiag } from '../../../../common/diagnostics.ts';
import type { ModManifest } from '../../../../common/plugins/manifest.ts';
import { shareNext } from '../../../base/share-next.ts';
import { RELOAD } from '../../../platform/edition.ts';
import { whenLoaded } from '../../../platform/store/index.ts';
import { clearModFailure, readModFailure, takeFrozen } from '../failures.ts';
import { autoDisableBroken, messageOf, showFailure } from '../faults.ts';
import { findModRoot } from '../paths.ts';
import {
  isSamePackage,
  justForgotten,
  modsChanged,
  nameOfMod,
  registry,
  type MissingDep,
  type ModEntry,
  type ModPackage,
} from '../registry.ts';
import { allStarted, takeReloading } from '../reload-loops.ts';
import { discover } from '../requests.ts';
import { loadOne } from './load.ts';
import { findMissingDeps, pullUpPrerequisites, sortByDependency, withoutRings } from './prerequisites.ts';
import { logLoadSummary } from './report.ts';

/**
 * Goes through all installed plug-ins, after an install or a switch on another device. A call during a pass leads to
 * one more pass.
 */
export const loadAll = shareNext(findAndLoad);

async function findAndLoad(): Promise<ModEntry[]> {
  // Plug-ins read their storage at once. On an empty store, they would write their defaults over what the user has.
  await whenLoaded;
  await findModRoot();
  justForgotten.clear();
  const manifests = (await discover()).filter(({ id }) => !justForgotten.has(id));
  const names = manifests.map(({ name }) => name).join('、');
  console.log(
    `[Mod] 【插件系统】（提供界面扩展与功能增强）开始加载 —— 清单里发现 ${manifests.length} 个插件${names && `：${names}`}`,
  );
  if (manifests.length === 0) {
    console.warn(`[Mod] ${OstrelDiag.problem(NO_PLUGINS)}`);
    return [];
  }
  manifests.forEach(takeManifest);
  for (const frozen of takeFrozen()) keepOff(frozen, '上次启动它时，页面停住不动了（多半是死循环）');
  const reloading = takeReloading();
  if (reloading) keepOff(reloading, '它启动以后，页面就自己重新载入，接连几次都是这样');
  pullUpPrerequisites(manifests);
  for (const [id, missing] of findMissingDeps(manifests)) reportMissing(id, missing);

  const entries: ModEntry[] = [];
  for (const { id } of inLoadOrder(manifests)) {
    // The plug-in may have been deleted during the pass.
    const entry = registry.get(id);
    if (!entry) continue;
    entry.missingDeps = findMissingDeps(manifests).get(id);
    try {
      await loadOne(entry, entry.missingDeps ?? []);
    } catch (error) {
      autoDisableBroken(entry, `加载过程中出现未预期的错误：${messageOf(error)}`);
      console.error(`[Mod:${id}] 加载时抛出异常（已隔离并停用，其余插件继续加载）`, error);
    }
    entries.push(entry);
  }
  allStarted();
  logLoadSummary(entries);
  modsChanged.call();
  return entries;
}

/** Switches off here what has made an earlier page unusable. */
function keepOff(plugin: ModPackage, reason: string) {
  const entry = registry.get(plugin.id);
  if (entry && entry.state !== 'ready' && isSamePackage(entry.manifest, plugin)) autoDisableBroken(entry, reason);
}

const NO_PLUGINS = {
  what: '没有发现任何插件',
  where: '/mods/index.json',
  why: '两种可能：① 你还没装插件（这是正常的，程序本体的文字聊天不受影响）；② 清单文件读不到（服务端没起来或返回了错误）。',
  how: `想加功能就到「设置 → 扩展 → 插件」上传扩展包；若你确信装过插件，请确认服务端窗口还开着，然后${RELOAD}。`,
};

/** Takes over a plug-in's manifest as it is installed now. A plug-in that runs stays as it is until its next start. */
function takeManifest(manifest: ModManifest) {
  const entry =
    registry.get(manifest.id) ?? ({ manifest, state: 'pending', error: null, api: null } satisfies ModEntry);
  registry.set(manifest.id, entry);
  const isNew = !isSamePackage(entry.manifest, manifest);
  if (entry.state === 'ready' || entry.loading) {
    entry.update = isNew ? manifest : undefined;
    return;
  }
  entry.manifest = manifest;
  entry.update = undefined;
  // What a blocked plug-in lacked may be there now.
  if (entry.state === 'blocked' || isNew) entry.state = 'pending';
  if (isNew) {
    entry.failedHere = false;
    clearModFailure(manifest.id);
  }
  const failure = readModFailure(manifest);
  if (failure) showFailure(entry, failure);
}

function reportMissing(id: string, missing: readonly MissingDep[]) {
  const why = `它依赖 ${missing.map((each) => `「${nameOfMod(each.id)}」${each.reason}`).join('、')}`;
  const how = missing.some(({ fixable }) => fixable)
    ? `到「设置 → 扩展 → 插件」把那个前置插件的开关打开，然后${RELOAD}。`
    : `先安装缺失的前置插件（到插件市场里找），再${RELOAD}。`;
  const what = `插件「${nameOfMod(id)}」的前置插件不可用，它不会被加载`;
  console.error(`[Mod] ${OstrelDiag.problem({ what, where: 'mods/', why, how })}`);
}

function inLoadOrder(manifests: ModManifest[]): readonly ModManifest[] {
  try {
    return sortByDependency(manifests);
  } catch (error) {
    console.error(`[Mod] ${messageOf(error)}，退化为按声明顺序加载`);
    return sortByDependency(withoutRings(manifests));
  }
}
