/** What plug-ins offer under a name to each other and to the host, such as "live2d". */
import { registry } from './registry.ts';
import type { ModRun } from './run.ts';

/** The offered objects by name, then by plug-in in the order in which they were offered. */
const services = new Map<string, Map<ModRun, object>>();

/** Offers something to others. Returns a function that takes it back. While the plug-in is off, nobody finds it. */
export function registerService(run: ModRun, name: unknown, api: object): () => void {
  const key = String(name ?? '').trim();
  if (!key) return () => {};
  const providers = services.get(key) ?? new Map<ModRun, object>();
  services.set(key, providers.set(run, api));
  return run.add({ dispose: () => void providers.delete(run) });
}

/** What plug-ins offer under this name. Of several objects, the first whose plug-in is ready. */
export function findService(name: string): object | null {
  for (const [run, api] of services.get(name.trim()) ?? []) {
    const entry = registry.get(run.manifest.id);
    if (entry?.run === run && entry.state === 'ready') return api;
  }
  return null;
}
