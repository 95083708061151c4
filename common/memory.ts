/** The persona's memory as page and server exchange it: its entries and their ids. */
import { fnv1a } from './fnv1a.ts';
import { isRecord } from './json.ts';

/** What happened on one day of a conversation, in the persona's words. */
export interface DiaryEntry {
  /** The entry's id, given by the server. */
  id?: string;
  /** The day, as 2026年8月11日. */
  date: string;
  content: string;
  /** Keywords by which the entry is found. */
  essences: string[];
  conversationId: string | null;
  /** The conversation's title at that time. */
  conversationTitle: string;
  /** When the entry was written, in ISO 8601; may be empty. */
  timestamp: string;
  /** The time of the last message that the entry tells of, in milliseconds. Missing where that isn't known. */
  toldUntil?: number;
  /** The persona who wrote the entry, by her card and the name that she had then. Older entries don't have them. */
  cardId?: string;
  persona?: string;
}

export interface PlanEntry {
  id?: string;
  /** When the plan is due, in any words: a date, a time, "待定"; may be empty. */
  date: string;
  content: string;
}

/** All that the persona remembers. A stored memory may have other members, which are kept. */
export interface MemoryCore {
  diary: DiaryEntry[];
  /** What the user and the persona have promised each other. */
  promise: string[];
  /** What the user has said of themselves. */
  preference: string[];
  plan: PlanEntry[];
  /** Long-term goals, and what the user cares about. */
  motivation: string[];
  /** What has changed the relationship. */
  pivotal_memory: string[];
  /**
   * How much speaks against an entry, by the hash of its text: it grows with each tidied list in a row that lacks it.
   * Forgotten entries stay here, so that an old conversation doesn't bring them back.
   */
  leftOut?: Record<string, number>;
  /** What the user wants forgotten (`forgotten.ts`). */
  forgotten?: Record<string, number>;
}

export type MemoryKind = Exclude<keyof MemoryCore, 'leftOut' | 'forgotten'>;
export type MemoryEntry = MemoryCore[MemoryKind][number];

export const emptyMemoryCore = (): MemoryCore => ({
  diary: [],
  promise: [],
  preference: [],
  plan: [],
  motivation: [],
  pivotal_memory: [],
});

export const MEMORY_KINDS = Object.keys(emptyMemoryCore()) as MemoryKind[];

export const isMemoryKind = (member: string): member is MemoryKind => (MEMORY_KINDS as string[]).includes(member);

/** The kinds whose entries are plain texts. */
export const TEXT_KINDS = ['promise', 'preference', 'motivation', 'pivotal_memory'] as const;

/** Makes a memory of whatever was stored or sent. All code may rely on the types of its entries. */
export function normalizeMemoryCoreShape(core: unknown): MemoryCore {
  const known: Record<string, unknown> = isRecord(core) ? core : {};
  const list = (member: MemoryKind) => (Array.isArray(known[member]) ? (known[member] as unknown[]) : []);
  const normal: MemoryCore = {
    ...emptyMemoryCore(),
    ...known,
    diary: list('diary').filter(isRecord).map(diaryEntryFrom),
    plan: list('plan').filter(isRecord).map(planEntryFrom),
  };
  for (const kind of TEXT_KINDS)
    normal[kind] = list(kind).filter((text): text is string => typeof text === 'string' && text !== '');
  // Older versions kept a list of texts.
  for (const member of ['leftOut', 'forgotten'] as const)
    if (member in known) normal[member] = isRecord(known[member]) ? numbersOf(known[member]) : {};
  return normal;
}

const numbersOf = (record: Record<string, unknown>): Record<string, number> =>
  Object.fromEntries(Object.entries(record).filter((row): row is [string, number] => typeof row[1] === 'number'));

const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');

const ownId = (id: unknown) => (typeof id === 'string' && id ? { id } : {});

function diaryEntryFrom({ id, ...entry }: Record<string, unknown>): DiaryEntry {
  return {
    ...ownId(id),
    ...entry,
    date: textOf(entry.date),
    content: textOf(entry.content),
    essences: Array.isArray(entry.essences) ? entry.essences.map(textOf) : [],
    conversationId: textOf(entry.conversationId) || null,
    conversationTitle: textOf(entry.conversationTitle),
    timestamp: textOf(entry.timestamp),
    ...('toldUntil' in entry && !isTime(entry.toldUntil) && { toldUntil: 0 }),
  };
}

const isTime = (value: unknown) => typeof value === 'number' && value >= 0 && !Number.isNaN(new Date(value).getTime());

const planEntryFrom = ({ id, ...entry }: Record<string, unknown>): PlanEntry => ({
  ...ownId(id),
  ...entry,
  date: textOf(entry.date),
  content: textOf(entry.content),
});

export const memoryCoreIsEmpty = (core: MemoryCore): boolean => MEMORY_KINDS.every((kind) => core[kind].length === 0);

/** What all entries say. */
export const memoryContents = (core: MemoryCore): string[] =>
  MEMORY_KINDS.flatMap((kind) =>
    core[kind].map((entry: MemoryEntry) => (typeof entry === 'string' ? entry : entry.content)),
  );

/** The hash in the ids of memories and of their vectors. */
export const memoryVectorHash = (text = ''): string => fnv1a(text).toString(16);

/** A plan in one line. */
export const planText = ({ date, content }: PlanEntry): string => [date, content].filter(Boolean).join(' · ');

/** An entry's own id, or the one that the server will give it. */
export function memoryCoreEntryId(kind: MemoryKind, entry: MemoryEntry): string {
  if (typeof entry === 'string') return `${kind}:${memoryVectorHash(entry)}`;
  if (entry.id) return entry.id;
  return 'essences' in entry
    ? `diary:${entry.conversationId ?? ''}|${entry.date}`
    : `plan:${memoryVectorHash(planText(entry))}`;
}

/** Words that stand in every conversation, and tell nothing of its subject. */
export const MEMORY_RECALL_STOP_TERMS: ReadonlySet<string> = new Set(
  (
    '今天 现在 这个 那个 什么 怎么 为什么 可以 觉得 一下 我们 你们 他们 自己 时候 ' +
    '因为 所以 然后 但是 如果 已经 没有 不是 还有 还是 真的 可能 应该 知道 想要'
  ).split(' '),
);
