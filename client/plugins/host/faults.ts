/**
 * Plug-ins run in the page like its own code, so nothing but care keeps their errors apart: every call into a
 * plug-in goes through these guards. One that keeps failing is switched off here, and everything else goes on.
 */
import { thrownMessage } from '../../base/errors/thrown.ts';
import { writeModFailure } from './failures.ts';
import { modsChanged, registry, type ModEntry } from './registry.ts';

/** The number of errors after which a running plug-in is switched off. */
export const MOD_FAULT_LIMIT = 5;

interface FaultOptions {
  /** Whether an error counts against the plug-in. False where it may as well be the host's. */
  count?: boolean;
}

/** The longest message that is stored and shown, in characters. */
const LONGEST_MESSAGE = 1000;

export const messageOf = (error: unknown): string => thrownMessage(error).slice(0, LONGEST_MESSAGE);

function reportModFault(modId: string, where: string, error: unknown, { count = true }: FaultOptions = {}) {
  const entry = registry.get(modId);
  if (count && entry) {
    entry.faultCount = (entry.faultCount ?? 0) + 1;
    // Switched off later, since an endless recursion leaves no stack for it now.
    if (entry.faultCount >= MOD_FAULT_LIMIT) queueMicrotask(() => disableFaulty(entry, where, error));
  }
  console.error(`[Mod:${modId}] ${where} 失败（已隔离，不影响宿主）`, error);
}

function disableFaulty(entry: ModEntry, where: string, error: unknown) {
  if (entry.state !== 'ready') return;
  autoDisableBroken(entry, `运行期连续出错 ${entry.faultCount} 次（最近一次：${where}）：${messageOf(error)}`);
  console.error(`[Mod:${entry.manifest.id}] 运行期错误过多，已自动停用；其余插件与宿主继续运行`);
}

/** Calls into a plug-in, and returns `fallback` when that fails. `where` names the call for the log. */
export function guardMod<Result, Fallback>(
  modId: string,
  where: string,
  call: () => Result,
  fallback: Fallback,
  options?: FaultOptions,
): Result | Fallback {
  try {
    return call();
  } catch (error) {
    reportModFault(modId, where, error, options);
    return fallback;
  }
}

/** As `guardMod`, but also for calls that return a promise. */
export function guardModAsync(modId: string, where: string, call: () => unknown, fallback?: unknown): unknown {
  const result = guardMod(modId, where, call, fallback);
  if (typeof (result as PromiseLike<unknown> | undefined)?.then !== 'function') return result;
  return Promise.resolve(result).catch((error) => {
    reportModFault(modId, where, error);
    return fallback;
  });
}

/** Switches a plug-in off in this browser, where it has failed, and keeps the reason. */
export function autoDisableBroken(entry: ModEntry, error: string) {
  showFailure(entry, error);
  if (entry.run) entry.run.hasFailed = true;
  entry.run?.deactivate();
  writeModFailure(entry.manifest, error);
  modsChanged.call();
}

/** Marks a plug-in as failed in this browser. */
export const showFailure = (entry: ModEntry, error: string) =>
  void Object.assign(entry, { state: 'error', error, failedHere: true } satisfies Partial<ModEntry>);
