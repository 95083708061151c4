/** Counts what the user has done. */
import { inSlices } from '../../base/in-slices.ts';
import { completeNow } from '../../platform/store/index.ts';
import { registry } from '../../plugins/host/registry.ts';
import { isOnHere } from '../../plugins/host/switches.ts';
import { state } from '../../state/app-state.ts';
import { eachMessage, historyArrived, messageCount } from '../../state/conversation-records.ts';
import type { Conversation } from '../../state/records.ts';
import type { AchievementContext } from './definitions.ts';

/** Adds the messages to `done`. Works in several tasks, so that the page can react in between. */
export async function addMessages(done: AchievementContext) {
  for (const conversation of [...state.conversations]) await historyArrived(conversation);
  for await (const _message of inSlices(countMessages(done)));
}

/** Counts records and messages at once, for a plug-in, which can't wait. */
export function snapshotNow(unlocked: readonly string[]): AchievementContext {
  completeNow();
  const done = countRecords(unlocked);
  for (const _message of countMessages(done));
  return done;
}

/** Counts everything but the messages. `unlocked` holds the ids of the achievements that the user has. */
export const countRecords = (unlocked: readonly string[]): AchievementContext => ({
  convCount: state.conversations.length,
  msgCount: 0,
  // Once the achievement is unlocked, no night needs to be searched for.
  talkedInDeepNight: unlocked.includes('midnight_talk'),
  keepsakeCount: countOf(() => state.favorites.length),
  diaryCount: countOf(() => state.memoryCore.diary.length),
  modCount: [...registry.values()].filter(isOnHere).length,
  unlockedCount: unlocked.length,
});

/** A count, or 0 if it fails: plug-ins write `state` too, and what one of them breaks costs no other achievement. */
function countOf(read: () => number): number {
  try {
    return read();
  } catch {
    return 0;
  }
}

/** Adds the messages to `done`. Yields after each message, so that the caller can pause. */
function* countMessages(done: AchievementContext) {
  for (const conversation of [...state.conversations]) {
    done.msgCount += countOf(() => messageCount(conversation));
    if (!done.talkedInDeepNight) done.talkedInDeepNight = yield* hasDeepNight(conversation);
  }
}

function* hasDeepNight(conversation: Conversation) {
  try {
    for (const { timestamp } of eachMessage(conversation)) {
      const hour = messageHour(timestamp);
      if (hour !== null && hour < 3) return true;
      yield;
    }
  } catch {
    // A plug-in may have broken the record.
  }
  return false;
}

/** The hour of "下午1:23:43", "2:05 am" or an ISO time, in local time; null when there is none. */
export function messageHour(timestamp: unknown): number | null {
  const text = String(timestamp ?? '');
  if (/^\d{4}-\d\d-\d\d/.test(text)) {
    const hour = new Date(text).getHours();
    return Number.isNaN(hour) ? null : hour;
  }
  const clock = /(?<!\d)(\d{1,2})\s*[:点]/.exec(text);
  if (!clock) return null;
  let hour = Number(clock[1]);
  if (/下午|晚上|pm/i.test(text) && hour < 12) hour += 12;
  else if (/凌晨|早上|上午|am/i.test(text) && hour === 12) hour = 0;
  return hour < 24 ? hour : null;
}
