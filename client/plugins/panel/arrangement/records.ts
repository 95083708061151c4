/**
 * How the user has arranged the plug-in list: in groups, and in an order of their own. Plug-ins and groups that are gone
 * may still be named here; they are skipped, so that a plug-in finds its old place when it is installed again.
 */
import { isRecord } from '../../../base/json.ts';
import { Store } from '../../../platform/store/index.ts';
import { readStored, writeStored } from '../../../state/stored.ts';

export interface ModGroup {
  id: string;
  name: string;
  collapsed?: boolean;
  fixed?: boolean;
}

/** A place of the top level, which plug-ins without a group share with the groups. */
interface TopOrderEntry {
  t: 'mod' | 'group';
  id: string;
}

const GROUPS_KEY = 'ostrel_mods_groups';
const GROUP_OF_KEY = 'ostrel_mods_group_of';
const ORDER_KEY = 'ostrel_mods_order';
const TOP_ORDER_KEY = 'ostrel_mods_top_order';
export const ARRANGEMENT_KEYS = [GROUPS_KEY, GROUP_OF_KEY, ORDER_KEY, TOP_ORDER_KEY];

/** A group that is never shown. It is stored with the others to keep its name from being taken. */
const UNGROUPED: ModGroup = { id: '__ungrouped__', name: '未分类', collapsed: false, fixed: true };

const isList = (value: unknown): value is unknown[] => Array.isArray(value);
const readList = (key: string): unknown[] => readStored(key, isList, { absent: [], unreadable: [] });

function save(key: string, value: unknown) {
  writeStored(key, value);
  Store._flush();
}

const isGroup = (entry: unknown): entry is ModGroup => isRecord(entry) && Boolean(entry.id);
const isTopEntry = (entry: unknown): entry is TopOrderEntry => isRecord(entry) && Boolean(entry.t && entry.id);

const readAllGroups = () => readList(GROUPS_KEY).filter(isGroup);
export const readGroups = () => readAllGroups().filter(({ id }) => id !== UNGROUPED.id);
const readTopOrder = () => readList(TOP_ORDER_KEY).filter(isTopEntry);
const readGroupOf = (): Record<string, unknown> => readStored(GROUP_OF_KEY, isRecord, { absent: {}, unreadable: {} });

export const saveTopOrder = (entries: readonly TopOrderEntry[]) => save(TOP_ORDER_KEY, entries);
export const saveModOrder = (ids: readonly string[]) => save(ORDER_KEY, ids);

/** Puts a new group first. False when there is already one with this name. */
export function createGroup(name: string): boolean {
  const groups = readAllGroups();
  if (!groups.some(({ id }) => id === UNGROUPED.id)) groups.unshift(UNGROUPED);
  if (groups.some((group) => group.name === name)) return false;
  const id = `g${Date.now().toString(36)}`;
  save(GROUPS_KEY, [...groups, { id, name, collapsed: false }]);
  saveTopOrder([{ t: 'group', id }, ...readTopOrder()]);
  return true;
}

export function changeGroup(id: string, change: Partial<ModGroup>) {
  const groups = readGroups();
  if (!groups.some((group) => group.id === id)) return;
  save(
    GROUPS_KEY,
    groups.map((group) => (group.id === id ? { ...group, ...change } : group)),
  );
}

export function removeGroup(id: string) {
  save(
    GROUPS_KEY,
    readGroups().filter((group) => group.id !== id),
  );
  saveTopOrder(readTopOrder().filter((entry) => entry.t !== 'group' || entry.id !== id));
}

/** Moves a plug-in into a group. Without one, the plug-in stands on the top level. */
export function moveToGroup(modId: string, groupId: string | undefined) {
  const { [modId]: _, ...others } = readGroupOf();
  save(GROUP_OF_KEY, groupId ? { ...others, [modId]: groupId } : others);
}

/** The plug-ins of each group, and those of no group under undefined, each in the user's order. */
export function modsByGroup<Mod extends { id: string }>(mods: readonly Mod[]): Map<string | undefined, Mod[]> {
  const groupOf = readGroupOf();
  const order = readList(ORDER_KEY);
  const rank = ({ id }: Mod) => (order.includes(id) ? order.indexOf(id) : order.length);
  const groups = new Map<string | undefined, Mod[]>(readGroups().map(({ id }) => [id, []]));
  groups.set(undefined, []);
  for (const mod of mods) (groups.get(groupOf[mod.id] as string) ?? groups.get(undefined)!).push(mod);
  for (const [id, members] of groups) if (id) members.sort((a, b) => rank(a) - rank(b));
  return groups;
}

/** The order of the top level: as stored, followed by what is new. */
export function computeTopOrder(loose: readonly { id: string }[], groups: readonly ModGroup[]): TopOrderEntry[] {
  const stored = readTopOrder();
  const all: TopOrderEntry[] = [
    ...loose.map(({ id }) => ({ t: 'mod' as const, id })),
    ...groups.map(({ id }) => ({ t: 'group' as const, id })),
  ];
  return [...stored, ...all.filter(({ t, id }) => !stored.some((entry) => entry.t === t && entry.id === id))];
}
