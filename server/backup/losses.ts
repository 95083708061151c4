/** Counts what would be gone for good once a backup has taken the place of everything. */
import { ACHIEVEMENTS_KEY } from '../../common/achievements.ts';
import { type MemoryCore, MEMORY_KINDS, memoryCoreEntryId } from '../../common/memory.ts';
import type { Losses } from '../../common/protocol/backup.ts';
import { TASK_STORE_KEY } from '../../common/protocol/store-keys.ts';
import { CARDS_KEY, CATEGORIES_KEY, CONVERSATIONS_KEY, FAVORITES_KEY } from '../../common/record-lists.ts';
import { openCore } from '../memory/core.ts';
import { openRows, type PartRows } from '../store/rows.ts';
import { Values } from '../store/values.ts';
import type { BackedUp } from './backed-up.ts';
import { keysOf } from './services.ts';
import type { Staged } from './staged.ts';

/** The parts whose records are counted one by one. */
const COUNTED = {
  conversations: CONVERSATIONS_KEY,
  characters: CARDS_KEY,
  favorites: FAVORITES_KEY,
  folders: CATEGORIES_KEY,
  tasks: TASK_STORE_KEY,
  achievements: `${ACHIEVEMENTS_KEY}/items`,
} as const;

export function lossesBy(staged: Staged, hasMemory: boolean, { database, values, memory }: BackedUp): Losses {
  const [ours, theirs] = [openRows(database), staged.values.rows];
  const lists = Object.entries(COUNTED).map(([name, part]) => [name, lackingIn(theirs, ours, part).length]);
  const histories = ours.children(CONVERSATIONS_KEY).map(([id]) => `${CONVERSATIONS_KEY}/${id}`);
  // The messages of a whole conversation go without saying.
  const kept = histories.filter((conversation) => typeof theirs.find(conversation)?.value === 'string');
  return {
    ...Object.fromEntries(lists),
    messages: kept.reduce((sum, each) => sum + lackingIn(theirs, ours, `${each}/messages`).length, 0),
    // An older backup says nothing of the memory, which then stays.
    memoryEntries: hasMemory ? memoriesLackingIn(openCore(staged.database).read(), memory.core.read()) : 0,
    profiles: hasProfile(ours) && !hasProfile(theirs) ? 1 : 0,
    keys: keysLackingIn(new Values(staged.database), values),
  };
}

function lackingIn(theirs: PartRows, ours: PartRows, part: string): string[] {
  const known = new Set(theirs.children(part).map(([name]) => name));
  return ours.children(part).flatMap(([name]) => (known.has(name) ? [] : [name]));
}

function memoriesLackingIn(theirs: MemoryCore, ours: MemoryCore): number {
  const lacking = MEMORY_KINDS.map((kind) => {
    const known = new Set(theirs[kind].map((entry) => memoryCoreEntryId(kind, entry)));
    return ours[kind].filter((entry) => !known.has(memoryCoreEntryId(kind, entry))).length;
  });
  return lacking.reduce((sum, count) => sum + count, 0);
}

const hasProfile = (rows: PartRows) => rows.children('ostrel_user_profile').some(([, text]) => text.length > 2);

function keysLackingIn(theirs: Values, ours: Values): number {
  const [known, own] = [keysOf(theirs), keysOf(ours)];
  const lacking = (kind: keyof typeof own) => Object.keys(own[kind]).filter((name) => !known[kind][name]);
  return lacking('ofProviders').length + lacking('named').filter((name) => name !== 'chatProviderKeys').length;
}
