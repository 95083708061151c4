/**
 * Starts plug-ins and stops them. Even while one starts, the user's last wish counts, and that is the stored switch.
 */
import { withTimeout } from '../../../base/with-timeout.ts';
import { HAS_EMBEDDED_SERVER } from '../../../platform/edition.ts';
import { saveNow } from '../../../platform/store/index.ts';
import { createHostApi } from '../api/index.ts';
import { dispatch } from '../bus.ts';
import { noteRun } from '../callers.ts';
import { clearModFailure, noteStart, readSharedFailure } from '../failures.ts';
import { autoDisableBroken, guardModAsync, messageOf } from '../faults.ts';
import { isSamePackage, justForgotten, modsChanged, registry, type MissingDep, type ModEntry } from '../registry.ts';
import { keepApart, watchStart } from '../reload-loops.ts';
import { ModRun } from '../run.ts';
import { addStyleSheet } from '../style-sheets.ts';
import { forgetSwitch, isModEnabled, isOnHere, modsGloballyEnabled, setModEnabled } from '../switches.ts';
import {
  dependentNames,
  dependentsOf,
  ensurePrerequisites,
  findMissingDeps,
  partnersOf,
  refusalMessage,
} from './prerequisites.ts';
import { findFactory, forgetScripts, runEntryAgain, runScripts } from './scripts.ts';

const MOD_INIT_TIMEOUT_MS = 20_000;

const knownManifests = () => [...registry.values()].map(({ manifest }) => manifest);
const isWanted = (entry: ModEntry) => registry.get(entry.manifest.id) === entry && isOnHere(entry);

/** Starts or stops a plug-in as its switch and the plug-ins that it needs demand. One that runs goes on. */
export async function loadOne(entry: ModEntry, missing: readonly MissingDep[]) {
  if (entry.state === 'ready') return;
  if (!isWanted(entry)) return showOff(entry);
  if (missing.length > 0) return refuse(entry, missing);
  if (!modsGloballyEnabled()) return showOff(entry);
  await start(entry);
}

/** Shows a plug-in as off. One that has failed still says why. */
function showOff(entry: ModEntry) {
  if (entry.failedHere) return;
  const error = isModEnabled(entry.manifest) ? null : readSharedFailure(entry.manifest.id);
  stop(entry);
  if (error) Object.assign(entry, { state: 'error', error } satisfies Partial<ModEntry>);
}

function stop(entry: ModEntry) {
  withdraw(entry);
  Object.assign(entry, { state: 'disabled', error: null } satisfies Partial<ModEntry>);
}

function refuse(entry: ModEntry, missing: readonly MissingDep[]) {
  withdraw(entry);
  const error = refusalMessage(missing);
  Object.assign(entry, {
    state: 'blocked',
    error,
    missingDeps: [...missing],
  } satisfies Partial<ModEntry>);
  console.error(`[Mod:${entry.manifest.id}] ${error}`);
}

function withdraw(entry: ModEntry) {
  tellSwitch(entry, false);
  entry.run?.deactivate();
}

function tellSwitch({ manifest, api, run }: ModEntry, on: boolean) {
  if (!run?.isComplete || run.isToldOn === on) return;
  run.isToldOn = on;
  const call = () => typeof api?.setEnabled === 'function' && api.setEnabled(on);
  void guardModAsync(manifest.id, `插件 setEnabled(${on}) 回调`, call);
}

/** Starts a plug-in. Concurrent callers share one start. */
async function start(entry: ModEntry) {
  if (entry.state === 'ready') return;
  do {
    entry.state = 'pending';
    entry.loading ??= load(entry).finally(() => (entry.loading = undefined));
    await entry.loading;
    // The switch may have been off for a moment, which has ended the start.
  } while (isOff(entry) && isWanted(entry));
}

const isOff = ({ state }: ModEntry) => state === 'disabled';

async function load(entry: ModEntry) {
  // As long as the server takes the plug-in for switched off, none of its own pages and workers can run a script.
  if (!HAS_EMBEDDED_SERVER) await saveNow();
  await keepApart();
  if (!isWanted(entry)) return stop(entry);
  entry.manifest = entry.update ?? entry.manifest;
  entry.update = undefined;
  const { run, manifest } = entry;
  const canGoOn = run?.isComplete && !run.hasFailed && isSamePackage(run.manifest, manifest);
  if (!canGoOn && !(await runCode(entry))) return;
  if (!isWanted(entry)) return stop(entry);
  const missing = findMissingDeps(knownManifests()).get(manifest.id);
  if (missing) return refuse(entry, missing);

  // Marked as ready first, since the plug-in may switch itself off as soon as it is called.
  Object.assign(entry, { state: 'ready', error: null, missingDeps: undefined } satisfies Partial<ModEntry>);
  clearModFailure(manifest.id);
  entry.run!.activate();
  if (entry.state === 'ready') tellSwitch(entry, true);
}

/** Runs the plug-in's scripts and its factory. False when the plug-in has failed, or nobody wants it any more. */
async function runCode(entry: ModEntry): Promise<boolean> {
  const { manifest, run: earlier } = entry;
  if (earlier && !isSamePackage(earlier.manifest, manifest)) forgetScripts(earlier.manifest);
  else if (earlier?.hasFailed) runEntryAgain(manifest);
  const run = new ModRun(manifest);
  const noteEnds = [noteRun(run), noteStart(manifest), watchStart(manifest)];
  earlier?.dispose(run);
  Object.assign(entry, {
    run,
    api: null,
    regName: undefined,
    faultCount: 0,
  } satisfies Partial<ModEntry>);
  try {
    for (const path of manifest.styles)
      if (!addStyleSheet(run, path, 'styles'))
        throw new Error(`manifest.styles 里有不合法的路径（必须是本插件目录内的相对路径）：${path}`);
    await runScripts(run);
    if (!isWanted(entry)) {
      stop(entry);
      return false;
    }
    const found = findFactory(manifest);
    if (found) {
      entry.regName = found.regName;
      const result = Promise.resolve().then(() => found.factory(createHostApi(run, found.regName)));
      const message = `初始化超时（${MOD_INIT_TIMEOUT_MS / 1000} 秒没有返回结果，插件可能卡在某个 await 上）`;
      entry.api = ((await withTimeout(result, MOD_INIT_TIMEOUT_MS, message)) ?? null) as ModEntry['api'];
    }
    run.isComplete = true;
    return true;
  } catch (error) {
    // A plug-in that was deleted meanwhile leaves nothing behind.
    if (run.signal.aborted) return false;
    autoDisableBroken(entry, messageOf(error));
    console.error(`[Mod:${manifest.id}] 加载失败（已自动停用，不影响其他插件）`, error);
    return false;
  } finally {
    for (const noteEnd of noteEnds) noteEnd();
  }
}

/**
 * Turns a plug-in's switch. False when the plug-in is unknown, when others need it, or when it can't have what it
 * needs. True doesn't mean that the plug-in works: its entry says what became of it.
 */
export async function setEnabled(
  id: string,
  on: boolean,
  chain: ReadonlySet<string> = new Set([id]),
): Promise<boolean> {
  const entry = registry.get(id);
  if (!entry) return false;
  const isDone = on ? await enable(entry, chain) : disable(entry);
  modsChanged.call();
  return isDone;
}

function disable(entry: ModEntry): boolean {
  const { id } = entry.manifest;
  const using = dependentsOf(id);
  if (using.length > 0) {
    const names = dependentNames(using);
    console.error(`[Mod:${id}] 拒绝停用：${names} 正在使用这个插件。如需关闭，请先关闭 ${names}。`);
    return false;
  }
  for (const each of [entry, ...partnersOf(id)]) switchOff(each);
  return true;
}

function switchOff(entry: ModEntry) {
  const { id } = entry.manifest;
  setModEnabled(id, false);
  clearModFailure(id);
  entry.failedHere = false;
  stop(entry);
  dispatch('mod-changed', { id, enabled: false });
}

async function enable(entry: ModEntry, chain: ReadonlySet<string>): Promise<boolean> {
  const { id } = entry.manifest;
  if (!modsGloballyEnabled()) return false;
  const wasOn = isModEnabled(entry.manifest);
  setModEnabled(id, true);
  clearModFailure(id);
  entry.failedHere = false;
  // Two plug-ins that need each other would otherwise be refused for the state in which the other one was.
  if (entry.state !== 'ready')
    Object.assign(entry, { state: 'pending', error: null, missingDeps: undefined } satisfies Partial<ModEntry>);
  modsChanged.call();
  const missing = await ensurePrerequisites(entry, chain, (needed, way) => setEnabled(needed, true, way));
  // Meanwhile, the plug-in was switched off again or deleted.
  if (!isWanted(entry)) return true;
  if (missing.length > 0) {
    // A plug-in that was on stays on for other devices: there, it may have all that it needs.
    if (!wasOn) {
      setModEnabled(id, false);
      for (const partner of partnersOf(id)) if (!chain.has(partner.manifest.id)) switchOff(partner);
    }
    refuse(entry, missing);
  } else {
    await start(entry);
  }
  dispatch('mod-changed', { id, enabled: isModEnabled(entry.manifest) });
  if (entry.state === 'ready') void startWaiting();
  return missing.length === 0;
}

/** Starts the plug-ins that are on and were only waiting for others that run by now. */
async function startWaiting() {
  const missing = findMissingDeps(knownManifests());
  for (const entry of registry.values())
    if (entry.state === 'blocked' && isWanted(entry) && !missing.has(entry.manifest.id))
      await setEnabled(entry.manifest.id, true);
}

/** Removes all traces of a deleted plug-in but its stored data. Its code goes with the next reload. */
export function forgetMod(id: string) {
  forgetSwitch(id);
  justForgotten.add(id);
  const entry = registry.get(id);
  for (const partner of partnersOf(id)) switchOff(partner);
  registry.delete(id);
  if (!entry) return;
  const { run } = entry;
  run?.dispose();
  if (run) forgetScripts(run.manifest);
  modsChanged.call();
}
