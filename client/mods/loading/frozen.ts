/**
 * A plug-in with an endless loop freezes the page whenever it starts, and no error tells of it. So this browser notes
 * which plug-ins are starting, with a time that a living page keeps renewing. An old note is that of a frozen page.
 */
import { parseJson } from '../../base/json.ts';
import { Store } from '../../platform/store/index.ts';

const NOTE_KEY = 'ostrel_mods_starting';
const RENEW_MS = 500;
/** A page that is only busy renews its note sooner. */
const FROZEN_MS = 3000;

const starting = new Set<string>();
let timer: ReturnType<typeof setInterval> | undefined;

/** Without local storage, there are no notes. */
function write() {
  try {
    if (starting.size === 0) Store.rawStage.remove(NOTE_KEY);
    else Store.rawStage.set(NOTE_KEY, JSON.stringify({ at: Date.now(), ids: [...starting] }));
  } catch {
    clearInterval(timer);
  }
}

/** Returns a function to be called when the plug-in has started, or failed to. */
export function noteStart(id: string): () => void {
  starting.add(id);
  write();
  timer ??= setInterval(write, RENEW_MS);
  return () => {
    starting.delete(id);
    write();
    if (starting.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/** The plug-ins at whose start an earlier page has frozen. They are named once. */
export function takeFrozen(): string[] {
  try {
    const { at, ids } = parseJson(Store.rawStage.get(NOTE_KEY) ?? '') ?? {};
    if (!Array.isArray(ids) || Date.now() - at < FROZEN_MS) return [];
    Store.rawStage.remove(NOTE_KEY);
    return ids;
  } catch {
    return [];
  }
}

// The user may leave while plug-ins start.
addEventListener('pagehide', () => {
  starting.clear();
  write();
});
