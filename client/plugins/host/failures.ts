/** Which plug-ins have failed in this browser, and which have frozen the page. Without local storage, each page begins anew. */
import { isRecord, parseJson } from '../../base/json.ts';
import { Store } from '../../platform/store/index.ts';
import { isSamePackage, type ModPackage, packageOf } from './registry.ts';

const MOD_FAILED_KEY_PREFIX = 'ostrel_plugin_failed_';

interface ModFailureRecord extends ModPackage {
  /** The time of the failure, in milliseconds since 1970. */
  at: number;
  error: string;
}

/**
 * Why this package stays off in this browser. Other devices never learn of it: one on which the plug-in works, or is
 * needed, would switch it on again.
 */
export function readModFailure(plugin: ModPackage): string | null {
  const record = asRecord(readNote(MOD_FAILED_KEY_PREFIX + plugin.id));
  return record && isSamePackage(record, plugin) ? record.error : null;
}

export const writeModFailure = (plugin: ModPackage, error: string) =>
  writeNote(MOD_FAILED_KEY_PREFIX + plugin.id, {
    ...packageOf(plugin),
    at: Date.now(),
    error,
  } satisfies ModFailureRecord);

/** Earlier versions of this program have switched a plug-in off on all devices, and stored there why. */
export const readSharedFailure = (id: string): string | null =>
  asRecord(parseJson(Store.getItem(MOD_FAILED_KEY_PREFIX + id) ?? ''))?.error ?? null;

const asRecord = (stored: unknown) =>
  isRecord(stored) && stored.error ? (stored as unknown as ModFailureRecord) : null;

/** Forgets the plug-in's failure, also what earlier versions have stored for all devices. */
export function clearModFailure(id: string) {
  const key = MOD_FAILED_KEY_PREFIX + id;
  if (Store.getItem(key) !== null) Store.removeItem(key);
  writeNote(key, null);
}

/**
 * A plug-in with an endless loop freezes the page whenever it starts, and no error tells of it. So this browser notes
 * which plug-ins are starting, with a time that a living page keeps renewing. An old note is that of a frozen page.
 */
const NOTE_KEY = 'ostrel_mods_starting';
const RENEW_MS = 500;
/** The age at which a note means a frozen page. One that is only busy renews its note sooner. */
const FROZEN_MS = 3000;

const starting = new Set<ModPackage>();
let timer: ReturnType<typeof setInterval> | undefined;

const write = () => writeNote(NOTE_KEY, starting.size > 0 ? { at: Date.now(), packages: [...starting] } : null);

/** Notes that a plug-in starts. Returns a function to be called when it has started, or failed to. */
export function noteStart(plugin: ModPackage): () => void {
  const started = packageOf(plugin);
  starting.add(started);
  write();
  timer ??= setInterval(write, RENEW_MS);
  return () => {
    starting.delete(started);
    write();
    if (starting.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/** The packages at whose start an earlier page has frozen. Only the first caller gets them. */
export function takeFrozen(): ModPackage[] {
  const note = readNote(NOTE_KEY);
  if (!isRecord(note) || !Array.isArray(note.packages) || Date.now() - Number(note.at) < FROZEN_MS) return [];
  writeNote(NOTE_KEY, null);
  return note.packages;
}

// Leaving the page while plug-ins start must not look like a frozen page.
addEventListener('pagehide', () => {
  starting.clear();
  write();
});

/** What this browser has noted; null without local storage. */
function readNote(key: string): unknown {
  try {
    return parseJson(Store.rawStage.get(key) ?? '');
  } catch {
    return null;
  }
}

/** Writes a note in this browser; null removes it. */
function writeNote(key: string, note: object | null) {
  try {
    if (note) Store.rawStage.set(key, JSON.stringify(note));
    else Store.rawStage.remove(key);
  } catch {
    // Without local storage, the next page finds no note.
  }
}
