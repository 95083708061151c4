/** Counts what would be gone for good once a backup has taken the place of everything. */
import type { DatabaseSync } from 'node:sqlite';
import { ACHIEVEMENTS_KEY } from '../../common/achievements.ts';
import { parseJson } from '../../common/json.ts';
import { type MemoryCore, MEMORY_KINDS, memoryCoreEntryId } from '../../common/memory.ts';
import type { Losses } from '../../common/protocol/backup.ts';
import { TASK_STORE_KEY, USER_PROFILE_KEY } from '../../common/protocol/store-keys.ts';
import { CARDS_KEY, CATEGORIES_KEY, CONVERSATIONS_KEY, FAVORITES_KEY } from '../../common/record-lists.ts';
import { SINGLE_KEYS } from '../../common/service-settings.ts';
import { openCore } from '../memory/core.ts';
import { Values } from '../store/values.ts';
import type { BackedUp } from './backed-up.ts';
import { keysOf } from './services.ts';

/** The parts whose records are counted one by one. */
const COUNTED = {
  conversations: CONVERSATIONS_KEY,
  characters: CARDS_KEY,
  favorites: FAVORITES_KEY,
  folders: CATEGORIES_KEY,
  tasks: TASK_STORE_KEY,
  achievements: `${ACHIEVEMENTS_KEY}/items`,
} as const;

/** Compares the user's data with a backup's database in today's form. An older backup has no memory. */
export function lossesBy(backup: DatabaseSync, hasMemory: boolean, { database, values, memory }: BackedUp): Losses {
  const [ours, theirs, theirValues] = [namesIn(database), namesIn(backup), new Values(backup)];
  const lacking = (part: string) => countLacking(theirs(part), ours(part));
  const kept = new Set(theirs(CONVERSATIONS_KEY));
  // The messages of a conversation that goes are gone without saying.
  const histories = ours(CONVERSATIONS_KEY).filter((name) => kept.has(name));
  return {
    ...Object.fromEntries(Object.entries(COUNTED).map(([name, part]) => [name, lacking(part)])),
    messages: histories.reduce((sum, name) => sum + lacking(`${CONVERSATIONS_KEY}/${name}/messages`), 0),
    // Without a memory in the backup, the one that is here stays.
    memoryEntries: hasMemory ? countLacking(memoriesIn(openCore(backup).read()), memoriesIn(memory.core.read())) : 0,
    profiles: hasProfile(values) && !hasProfile(theirValues) ? 1 : 0,
    keys: countLacking(keysIn(theirValues), keysIn(values)),
  };
}

function countLacking(theirs: readonly string[], ours: readonly string[]): number {
  const known = new Set(theirs);
  return new Set(ours.filter((each) => !known.has(each))).size;
}

/** Reads the names right below a part, without their long texts. */
function namesIn(database: DatabaseSync) {
  const names = database.prepare('SELECT name FROM store_parts WHERE above = ? AND value IS NOT NULL');
  return (part: string) => names.all(part).map(({ name }) => String(name));
}

const memoriesIn = (core: MemoryCore) =>
  MEMORY_KINDS.flatMap((kind) => core[kind].map((entry) => `${kind} ${memoryCoreEntryId(kind, entry)}`));

const hasProfile = (values: Values) =>
  Object.values(parseJson(values.texts([USER_PROFILE_KEY])[USER_PROFILE_KEY] ?? '') ?? {}).some(Boolean);

function keysIn(values: Values): string[] {
  const { named, ofProviders } = keysOf(values);
  return [...Object.keys(SINGLE_KEYS).flatMap((name) => named[name] ?? []), ...Object.values(ofProviders)];
}
