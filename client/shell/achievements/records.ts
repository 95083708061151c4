/** What the user has unlocked. An achievement stays unlocked, whatever is deleted later. */
import {
  ACHIEVEMENTS_KEY,
  type AchievementRecords,
  joinAchievements,
  readAchievements,
} from '../../../common/achievements.ts';
import { isRecord } from '../../base/json.ts';
import { port } from '../../base/port.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { whenLoaded } from '../../platform/store/index.ts';
import { readStored, writeStored } from '../../state/stored.ts';
import { type AchievementContext, DEFS } from './definitions.ts';
import { addMessages, countRecords, snapshotNow } from './progress.ts';

let unlocked: AchievementRecords = {};
/** Whether the server has answered. Before that nothing is written, since the page doesn't know what is stored. */
let isLoaded = false;

export const achievementsChanged = port<[]>('[成就] 页面没有更新:');

export async function followAchievements() {
  whenChangedElsewhere([ACHIEVEMENTS_KEY], takeFromElsewhere);
  await whenLoaded;
  isLoaded = true;
  refresh();
}

/** Joins the stored achievements with those that plug-ins have unlocked earlier. Returns how many there are. */
export function refresh(): number {
  if (isLoaded) changeRecords(joinAchievements(stored(), unlocked));
  return unlockedIds().length;
}

/**
 * Takes the stored achievements after a change on another device, which may have unlocked the same ones later. If some
 * are gone there, a backup has replaced them.
 */
function takeFromElsewhere() {
  if (!isLoaded) return;
  const theirs = stored();
  const known = Object.entries(unlocked).filter(([id]) => Object.hasOwn(theirs, id));
  changeRecords(joinAchievements(Object.fromEntries(known), theirs));
}

const stored = (): AchievementRecords =>
  readAchievements(readStored(ACHIEVEMENTS_KEY, isRecord, { absent: null, unreadable: null })?.items);

function changeRecords(records: AchievementRecords) {
  unlocked = records;
  if (isLoaded && unlockedIds().length > 0) writeStored(ACHIEVEMENTS_KEY, { version: 1, items: unlocked });
  achievementsChanged.call();
}

const unlockedIds = () => Object.keys(unlocked);

export const isUnlocked = (id: string): boolean => Object.hasOwn(unlocked, id);

/** All achievements, in the order in which they are shown. */
export const listAchievements = () =>
  DEFS.map((definition) => {
    const record = isUnlocked(definition.id) ? unlocked[definition.id] : undefined;
    return { ...definition, unlocked: record !== undefined, unlockedAt: '', detail: '', ...record };
  });

export type Achievement = ReturnType<typeof listAchievements>[number];

/** Unlocks an achievement. Returns whether this call did it. A later call may still complete the note. */
export function unlock(id: string, detail?: unknown): boolean {
  if (!DEFS.some((definition) => definition.id === id)) return false;
  const note = String(detail ?? '');
  const known = isUnlocked(id) ? unlocked[id] : undefined;
  if (!known || note)
    changeRecords({ ...unlocked, [id]: { unlockedAt: known?.unlockedAt ?? new Date().toISOString(), detail: note } });
  return !known;
}

/** Unlocks what the user has earned. Long histories may take seconds to arrive, and the rest doesn't wait for them. */
export async function evaluateSoon(): Promise<void> {
  const done = countRecords(unlockedIds());
  unlockEarned(done);
  await addMessages(done);
  unlockEarned(done);
}

/**
 * Unlocks what the user has earned at once, for plug-ins, which can't wait. Returns the ids of the new achievements.
 */
export const evaluate = (): string[] => unlockEarned(snapshotNow(unlockedIds()));

function unlockEarned(done: AchievementContext): string[] {
  const earned = DEFS.filter(({ id, check }) => !isUnlocked(id) && check?.(done)).map(({ id }) => id);
  const record = { unlockedAt: new Date().toISOString(), detail: '' };
  if (earned.length > 0) changeRecords({ ...unlocked, ...Object.fromEntries(earned.map((id) => [id, record])) });
  return earned;
}
