/** Counts what the user has done. */
import { isInDeepNight } from '../../../common/message-hour.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { TalkCounts } from '../../../common/protocol/talks.ts';
import { inSlices } from '../../base/in-slices.ts';
import { parseJson } from '../../base/json.ts';
import { askServer, askServerNow } from '../../platform/server/ask.ts';
import { registry } from '../../plugins/host/registry.ts';
import { isOnHere } from '../../plugins/host/switches.ts';
import { state } from '../../state/app-state.ts';
import { eachMessage, messageCount } from '../../state/conversation-records.ts';
import type { Conversation } from '../../state/records.ts';
import type { AchievementContext } from './definitions.ts';

/**
 * Adds the messages to `done`. The server counts them, since a page has only some. Without it, the page goes by its own, in
 * several tasks, so that it can react in between.
 */
export async function addMessages(done: AchievementContext) {
  const counts = await askServer<TalkCounts>(routeFor(done)).catch(() => null);
  if (counts?.ok) addCounts(done, counts);
  else for await (const _message of inSlices(countMessages(done)));
}

/** Counts records and messages at once, for a plug-in, which can't wait. */
export function snapshotNow(unlocked: readonly string[]): AchievementContext {
  const done = countRecords(unlocked);
  // The page stands still for it, so nothing is counted in vain.
  if (OF_MESSAGES.every((id) => unlocked.includes(id))) return done;
  const counts = parseJson(askServerNow(routeFor(done))?.text ?? '') as TalkCounts | null;
  if (counts?.ok) addCounts(done, counts);
  else for (const _message of countMessages(done));
  return done;
}

/** The achievements that depend on messages. */
const OF_MESSAGES = ['long_journey', 'midnight_talk'];

const routeFor = (done: AchievementContext) => `${ROUTES.talkCounts}${done.talkedInDeepNight ? '' : '?night'}`;

function addCounts(done: AchievementContext, { messages, inDeepNight }: TalkCounts) {
  done.msgCount += messages;
  done.talkedInDeepNight ||= inDeepNight;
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
      if (isInDeepNight(timestamp)) return true;
      yield;
    }
  } catch {
    // A plug-in may have broken the record.
  }
  return false;
}
