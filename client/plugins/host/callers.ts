/**
 * Tells which plug-in's code asks for a global name. A plug-in uses those names in its factory as well as after a pause or
 * from a module, so the addresses in the call stack tell. Code from `eval` or a `blob:` address has none in the plug-in's
 * folder: it counts as the plug-in's that is starting, if that is a single one.
 */
import { modBase } from './paths.ts';
import type { ModRun } from './run.ts';

declare global {
  interface ErrorConstructor {
    stackTraceLimit: number;
  }
}

/** The latest run of the code in each folder. The code of a deleted plug-in stays in the page. */
const runs = new Map<string, ModRun>();

/** The runs whose scripts or factory haven't ended. */
const starting = new Set<ModRun>();

/** Notes that a plug-in starts. Returns a function to be called when it has started, or failed to. */
export function noteRun(run: ModRun): () => void {
  runs.set(run.manifest.dir, run);
  starting.add(run);
  return () => void starting.delete(run);
}

interface Caller {
  run: ModRun;
  /** The address of the script, without a query. */
  script: string;
}

/** The plug-in whose code is the innermost on the stack; null when there is none. */
export function findCaller(): Caller | null {
  const stack = wholeStack();
  let caller: Caller | null = null;
  let first = Infinity;
  for (const [dir, run] of runs) {
    const base = new URL(modBase(dir), location.href).href;
    const at = stack.indexOf(base);
    if (at < 0 || at > first) continue;
    first = at;
    caller = { run, script: base + /^[^?#:\s)]*/.exec(stack.slice(at + base.length))![0] };
  }
  return caller;
}

/** The call stack without the limit that browsers, or a plug-in, set to it. */
function wholeStack(): string {
  const { stackTraceLimit } = Error;
  Error.stackTraceLimit = Infinity;
  const { stack = '' } = new Error();
  Error.stackTraceLimit = stackTraceLimit;
  return stack;
}

/** A property of the global object that is another one for each plug-in. `make` is given null for all other code. */
export function forCallers<Api>(make: (run: ModRun | null) => Api): PropertyDescriptor {
  const general = make(null);
  const made = new WeakMap<ModRun, Api>();
  return {
    configurable: true,
    enumerable: true,
    get() {
      const run = findCaller()?.run ?? (starting.size === 1 ? [...starting][0] : null);
      if (!run) return general;
      if (!made.has(run)) made.set(run, make(run));
      return made.get(run);
    },
    // Some scripts write `window.X = window.X || {}`, which would give others what belongs to them.
    set() {},
  };
}
