/** Runs plug-ins' scripts in the page, and takes what they register. */
import type { ModManifest } from '../../../../common/plugins/manifest.ts';
import { pause } from '../../../base/pause.ts';
import { withTimeout } from '../../../base/with-timeout.ts';
import { RELOAD } from '../../../platform/edition.ts';
import { modBase, resolveModAsset } from '../paths.ts';
import { registrations, registry, regNameOfDir, type ModFactory } from '../registry.ts';
import type { ModRun } from '../run.ts';

const SCRIPT_LOAD_TIMEOUT_MS = 15_000;
/** Pauses before a script is tried again: a virus scanner may hold a file for a moment, and a connection may break. */
const SCRIPT_RETRY_DELAYS = [400, 1200];

/** The addresses of the scripts that have run, so that none runs twice. */
const loadedScripts = new Set<string>();
/**
 * The addresses of all scripts that ever ran in this page: what they declared at their top level can't be declared
 * again.
 */
const everLoaded = new Set<string>();
/** The folder of the plug-in that a script may register. */
const dirOfScript = new WeakMap<Element, string>();

const entryUrl = (manifest: ModManifest) => resolveModAsset(manifest, manifest.entry, 'scripts');

/** Registers a plug-in's factory. Plug-ins' scripts call this while they run. */
export function register(name: unknown, factory: unknown) {
  const regName = String(name ?? '').trim();
  // The script itself tells its plug-in: one that arrives late must not register for the plug-in that is loading by
  // then.
  const dir = document.currentScript && dirOfScript.get(document.currentScript);
  if (!dir) return console.error(`[Mod] register() 只能在插件脚本加载期间调用，本次被忽略：${regName}`);
  if (!regName || typeof factory !== 'function')
    return console.error(`[Mod:${dir}] register(id, factory) 需要名字与函数，本次被忽略`);
  const owner = registry.get(regName)?.manifest.dir ?? registrations.get(regName)?.dir ?? dir;
  if (owner !== dir)
    return console.error(
      `[Mod:${dir}] 注册名「${regName}」已属于目录 ${owner}，本次注册被拒绝（一个插件不能替另一个插件登记）`,
    );
  registrations.delete(regName);
  registrations.set(regName, { factory: factory as ModFactory, dir });
}

/** What a plug-in's scripts have registered; null when they registered nothing. */
export function findFactory({ id, dir }: ModManifest): { regName: string; factory: ModFactory } | null {
  const own = registrations.get(id);
  if (own?.dir === dir) return { regName: id, factory: own.factory };
  if (own) console.error(`[Mod:${id}] 注册名「${id}」来自另一个目录（${own.dir}），已拒绝执行`);
  const regName = regNameOfDir(dir);
  if (regName === undefined) return null;
  console.warn(
    `[Mod:${id}] 清单 id 与注册名不一致（${id} ≠ ${regName}），已按注册名加载（建议在 manifest.json 里显式写 "id": "${regName}"）`,
  );
  return { regName, factory: registrations.get(regName)!.factory };
}

let lastScripts: Promise<unknown> = Promise.resolve();

/**
 * Runs a plug-in's scripts that haven't run yet, one plug-in at a time. Fails when a script can't be loaded, or fails
 * and registers nothing.
 */
export function runScripts({ manifest, signal }: ModRun): Promise<void> {
  const running = lastScripts.then(() => runInOrder(manifest));
  lastScripts = running
    .catch(() => {})
    // The plug-in was deleted meanwhile. The next package may have the same addresses.
    .then(() => signal.aborted && forgetScripts(manifest));
  return running;
}

async function runInOrder(manifest: ModManifest) {
  const { dir, entry, scripts } = manifest;
  let failure: unknown;
  // The entry script comes last: it puts together what the others define.
  for (const path of [...scripts.filter((script) => script !== entry), entry]) {
    const src = resolveModAsset(manifest, path, 'scripts');
    if (!src) throw new Error(`脚本路径不合法（必须是本插件目录内的相对路径）：${path}`);
    const thrown = loadedScripts.has(src) ? undefined : await injectScript(src, dir);
    failure ??= thrown;
  }
  if (failure !== undefined && regNameOfDir(dir) === undefined) throw failure;
}

/** Runs a script, and completes with what it threw while it ran. */
async function injectScript(src: string, dir: string): Promise<unknown> {
  for (const [attempt, delay] of [...SCRIPT_RETRY_DELAYS, null].entries()) {
    const address = attempt === 0 ? src : `${src}${src.includes('?') ? '&' : '?'}retry=${attempt + 1}`;
    const outcome = await runScript(address, src, dir);
    if (outcome !== NOT_LOADED) {
      const isAgain = everLoaded.has(src);
      loadedScripts.add(src);
      // A script with a syntax error has declared nothing.
      if (!(outcome instanceof SyntaxError)) everLoaded.add(src);
      return isAgain && outcome instanceof SyntaxError
        ? new Error(`这个插件以前的代码还在页面里。请${RELOAD}，再打开它`, { cause: outcome })
        : outcome;
    }
    if (delay === null) break;
    console.warn(
      `[Mod] 脚本加载失败，${delay}ms 后重试（第 ${attempt + 2}/${SCRIPT_RETRY_DELAYS.length + 1} 次）：${src}`,
    );
    await pause(delay);
  }
  throw new Error(`脚本加载失败：${src}`);
}

const NOT_LOADED = Symbol('not loaded');

async function runScript(address: string, src: string, dir: string): Promise<unknown> {
  const script = document.createElement('script');
  script.src = address;
  script.dataset.modScript = '1';
  dirOfScript.set(script, dir);
  let thrown: unknown;
  const listen = (event: ErrorEvent) => {
    if (document.currentScript === script) thrown ??= event.error ?? new Error(event.message);
  };
  addEventListener('error', listen);
  let hasRun = false;
  try {
    const outcome = new Promise<boolean>((resolve) => {
      script.addEventListener('load', () => resolve(true));
      script.addEventListener('error', () => resolve(false));
      document.head.append(script);
    });
    // Without a limit, one file that never answers would keep all other plug-ins waiting.
    const message = `脚本加载超时（${SCRIPT_LOAD_TIMEOUT_MS / 1000} 秒）：${src}`;
    hasRun = await withTimeout(outcome, SCRIPT_LOAD_TIMEOUT_MS, message);
    return hasRun ? thrown : NOT_LOADED;
  } finally {
    removeEventListener('error', listen);
    dirOfScript.delete(script);
    if (!hasRun) script.remove();
  }
}

/** Lets the entry script of a plug-in that has failed run and register again. */
export function runEntryAgain(manifest: ModManifest) {
  loadedScripts.delete(entryUrl(manifest) ?? '');
}

/** Forgets the scripts of a package that is replaced or deleted, so that they run again if it comes back. */
export function forgetScripts({ dir }: ModManifest) {
  for (const src of loadedScripts) if (src.startsWith(modBase(dir))) loadedScripts.delete(src);
  for (const [name, registration] of registrations) if (registration.dir === dir) registrations.delete(name);
}

/** Whether the next start of a plug-in runs this script. Browsers run each module only once in a page. */
export function willRunAgain(script: string): boolean {
  const isIn = (sources: Set<string>) =>
    [...sources].some((src) => new URL(src.replace(/[?#].*/s, ''), location.href).href === script);
  return isIn(everLoaded) && !isIn(loadedScripts);
}
