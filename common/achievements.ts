import { isRecord, textOf } from './json.ts';

export const ACHIEVEMENTS_KEY = 'ostrel_achievements';

/** An unlocked achievement. */
interface AchievementRecord {
  /** The time in UTC, as ISO 8601. */
  unlockedAt: string;
  /** What was noted down for the user when it was unlocked. */
  detail: string;
}

export type AchievementRecords = Readonly<Record<string, AchievementRecord>>;

/** The achievements in a stored value: older versions, plug-ins and damage may have left something else there. */
export function readAchievements(items: unknown): AchievementRecords {
  if (!isRecord(items)) return {};
  const records = Object.entries(items).filter((entry): entry is [string, Record<string, unknown>] =>
    isRecord(entry[1]),
  );
  return Object.fromEntries(
    records.map(([id, { unlockedAt, detail }]) => [id, { unlockedAt: textOf(unlockedAt), detail: textOf(detail) }]),
  );
}

/** Joins what two devices have unlocked, at the earlier time. Where both have noted something down, `other` counts. */
export function joinAchievements(one: AchievementRecords, other: AchievementRecords): AchievementRecords {
  const joined = new Map(Object.entries(one));
  for (const [id, record] of Object.entries(other)) {
    const known = joined.get(id);
    joined.set(id, known ? joinRecords(known, record) : record);
  }
  return Object.fromEntries(joined);
}

function joinRecords(one: AchievementRecord, other: AchievementRecord): AchievementRecord {
  const times = [one.unlockedAt, other.unlockedAt].filter(Boolean).toSorted();
  return { unlockedAt: times[0] ?? '', detail: other.detail || one.detail };
}
