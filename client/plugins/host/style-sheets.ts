import { resolveModAsset } from './paths.ts';
import type { ModRun } from './run.ts';

/** Adds a style sheet from the plug-in's folder, for as long as the plug-in is on. Null for a path that leads elsewhere. */
export function addStyleSheet(run: ModRun, path: unknown, kind: string): HTMLLinkElement | null {
  const href = String(path ?? '').trim() && resolveModAsset(run.manifest, path, kind);
  if (!href || run.signal.aborted) return null;
  const { id } = run.manifest;
  const elementId = `mod-style-${id}-${href.replace(/[^\w.-]/g, '_')}`;
  // Two addresses can share an element's id, which has no letters but those of ASCII.
  const known = [...document.head.querySelectorAll('link')].find(
    (link) => link.dataset.mod === id && link.getAttribute('href') === href,
  );
  const link = known ?? document.createElement('link');
  Object.assign(link, { id: elementId, rel: 'stylesheet', href });
  link.dataset.mod = id;
  if (!known) document.head.append(link);
  link.disabled = !run.isActive;
  run.add({
    activate: () => void (link.disabled = false),
    deactivate: () => void (link.disabled = true),
    dispose: () => link.remove(),
  });
  return link;
}
