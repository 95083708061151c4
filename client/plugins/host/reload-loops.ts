/**
 * A plug-in that loads the page anew, or leads it elsewhere, whenever it starts would lock the user out. So each tab counts
 * the pages that a script has left soon after a plug-in had started. At the third, whoever is to blame stays off. Where
 * nothing shows which plug-in that is, the third page starts them late and far apart, and it is the one that has started
 * last. If that page is left before the first one starts, it is none of them.
 */
import { isRecord, parseJson } from '../../base/json.ts';
import { pause } from '../../base/pause.ts';
import { addressOpening } from '../../ui/open-address.ts';
import { findCaller } from './callers.ts';
import { type ModPackage, packageOf } from './registry.ts';

const KEY = 'ostrel_mods_left';
const LIMIT = 3;
/** The time after a plug-in's start in which it is held responsible. */
const SOON_MS = 8000;

interface Departure {
  plugin: ModPackage;
  /** Whether the plug-in's code was seen to do it. */
  isCertain: boolean;
}

interface Note extends Departure {
  /** How many pages in a row were left like this. */
  count: number;
}

/** The plug-in that has started last, and until when it is held responsible. */
let latest: { plugin: ModPackage; until: number } | null = null;
/** What is making the browser leave the page; null while nothing does. */
let departure: Departure | null = null;
/** Whether the program itself leads elsewhere, as after an import or with a new password. */
let isOurs = false;
/** The tab's note. A plug-in may empty the tab's storage before it leaves the page. */
let note = readNote();

/** Returns a function to be called when the plug-in has started, or failed to. */
export function watchStart(plugin: ModPackage): () => void {
  const start = { plugin: packageOf(plugin), until: Infinity };
  latest = start;
  return () => void (start.until = Date.now() + SOON_MS);
}

/** The plug-in that keeps the page from staying open; null when there is none. */
export function takeReloading(): ModPackage | null {
  if (!note || note.count < LIMIT) return null;
  const { plugin } = note;
  writeNote(null);
  return plugin;
}

/** To be awaited before a start: on the page that is to show who is to blame, it comes long enough after the last one. */
export async function keepApart() {
  if (note?.count === LIMIT - 1 && !note.isCertain) await pause(latest ? latest.until - Date.now() : SOON_MS);
}

/** To be called when all plug-ins have started. If the page then stays open, the count begins anew. */
export const allStarted = () => void setTimeout(() => writeNote(null), SOON_MS);

addressOpening.add(() => {
  isOurs = true;
  departure = null;
});

function noteLeaving() {
  if (isOurs || !latest || Date.now() > latest.until) return;
  const caller = findCaller()?.run.manifest;
  departure = { plugin: caller ? packageOf(caller) : latest.plugin, isCertain: caller !== undefined };
}

// Browsers tell of this event when a script or a page's own refresh leads away, not when the user does so by the browser's
// buttons or keys. Older ones don't know it; there, the user is known by a press a moment before.
if ('navigation' in window)
  window.navigation.addEventListener('navigate', ({ userInitiated, destination, downloadRequest }) => {
    if (!userInitiated && !destination.sameDocument && downloadRequest === null) noteLeaving();
  });
else
  addEventListener('pagehide', () => {
    if (!navigator.userActivation.isActive) noteLeaving();
  });

addEventListener('pagehide', () => {
  if (departure) writeNote({ ...departure, count: (note?.count ?? 0) + 1 });
});

function readNote(): Note | null {
  try {
    const stored = parseJson(sessionStorage.getItem(KEY) ?? '');
    return isRecord(stored) && isRecord(stored.plugin) ? (stored as unknown as Note) : null;
  } catch {
    return null;
  }
}

function writeNote(next: Note | null) {
  note = next;
  try {
    if (note) sessionStorage.setItem(KEY, JSON.stringify(note));
    else sessionStorage.removeItem(KEY);
  } catch {
    // Without the tab's storage, nothing is counted.
  }
}
