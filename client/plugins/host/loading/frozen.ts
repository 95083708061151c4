/**
 * A plug-in with an endless loop freezes the page whenever it starts, and no error tells of it. So this browser notes
 * which plug-ins are starting, with a time that a living page keeps renewing. An old note is that of a frozen page.
 */
import { isRecord } from '../../../base/json.ts';
import { readNote, writeNote } from '../browser-notes.ts';
import type { ModPackage } from '../registry.ts';

const NOTE_KEY = 'ostrel_mods_starting';
const RENEW_MS = 500;
/** A page that is only busy renews its note sooner. */
const FROZEN_MS = 3000;

const starting = new Set<ModPackage>();
let timer: ReturnType<typeof setInterval> | undefined;

const write = () => writeNote(NOTE_KEY, starting.size > 0 ? { at: Date.now(), packages: [...starting] } : null);

/** Returns a function to be called when the plug-in has started, or failed to. */
export function noteStart({ id, dir, version, installedAt }: ModPackage): () => void {
  const started = { id, dir, version, installedAt };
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

/** The packages at whose start an earlier page has frozen. They are named once. */
export function takeFrozen(): ModPackage[] {
  const note = readNote(NOTE_KEY);
  if (!isRecord(note) || !Array.isArray(note.packages) || Date.now() - Number(note.at) < FROZEN_MS) return [];
  writeNote(NOTE_KEY, null);
  return note.packages;
}

// The user may leave while plug-ins start.
addEventListener('pagehide', () => {
  starting.clear();
  write();
});
