/** The warm and the cold tier: the newest memories that fit a budget, and all others. */
import { tierTokens } from '../../../common/memory-tiers.ts';
import {
  type DiaryEntry,
  type MemoryCore,
  memoryCoreEntryId,
  type MemoryKind,
  planText,
  TEXT_KINDS,
} from '../../../common/memory.ts';
import { conversationTitle } from '../../state/conversation-records.ts';
import type { Conversation } from '../../state/records.ts';
import { diaryTime, parseDiaryDate } from '../days.ts';
import { cleanMemoryPromptText } from '../entries.ts';

const MAX_PLAN_CHARS = 1000;
const MAX_DATE_CHARS = 40;
const MAX_ESSENCES = 6;

export interface MemoryTierEntry {
  id: string;
  kind: MemoryKind;
  /** The whole diary entry, which the card opens. */
  diary?: DiaryEntry;
  /** The conversation; empty for a memory that belongs to none. */
  convId: string;
  text: string;
  essences: readonly string[];
  date: string;
  /** When the entry was written, in milliseconds; 0 for all but diary entries. */
  ts: number;
  tokens: number;
}

/** A part of one tier. */
export interface MemoryTierSlice<Item> {
  items: readonly Item[];
  tokens: number;
}

export interface MemoryTierGroup {
  id: string;
  title: string;
  warm: MemoryTierSlice<MemoryTierEntry>;
  cold: MemoryTierSlice<MemoryTierEntry>;
}

export interface MemoryTierView {
  /** The memories of the chosen conversation, and those that belong to none. */
  groups: readonly MemoryTierGroup[];
  /** The number of memories of all conversations. */
  counts: { warm: number; cold: number };
}

export function buildMemoryTiers(core: MemoryCore, warmTokens: number, chosen: Conversation | null): MemoryTierView {
  const warm: MemoryTierEntry[] = [];
  const cold: MemoryTierEntry[] = [];
  let room = warmTokens;
  for (const entry of collectMemoryEntries(core).sort((one, other) => other.ts - one.ts)) {
    const fits = entry.tokens <= room;
    (fits ? warm : cold).push(entry);
    if (fits) room -= entry.tokens;
  }
  const group = (id: string, title: string, isOwn: (entry: MemoryTierEntry) => boolean) => ({
    id,
    title,
    warm: sliceOf(warm.filter(isOwn)),
    cold: sliceOf(cold.filter(isOwn)),
  });
  const global = group('__global__', '全局记忆', ({ convId }) => convId === '');
  return {
    groups: chosen
      ? [group(chosen.id, conversationTitle(chosen), ({ convId }) => convId === chosen.id), global]
      : // Only when there is no conversation at all.
        [global, group('__orphan__', '已删除的对话', ({ convId }) => convId !== '')],
    counts: { warm: warm.length, cold: cold.length },
  };
}

const sliceOf = (items: MemoryTierEntry[]) => ({ items, tokens: items.reduce((sum, { tokens }) => sum + tokens, 0) });

export function collectMemoryEntries(core: MemoryCore): MemoryTierEntry[] {
  const diary = core.diary.map((entry) => ({
    ...globalEntry('diary', memoryCoreEntryId('diary', entry), entry.content),
    diary: entry,
    convId: entry.conversationId ?? '',
    essences: entry.essences.filter(Boolean).slice(0, MAX_ESSENCES),
    date: entry.date,
    ts: diaryTimestamp(entry),
  }));
  const texts = TEXT_KINDS.flatMap((kind) =>
    core[kind].map((text) => globalEntry(kind, memoryCoreEntryId(kind, text), text)),
  );
  const plans = core.plan.map((entry) => {
    const content = cleanMemoryPromptText(entry.content, MAX_PLAN_CHARS);
    const date = cleanMemoryPromptText(entry.date, MAX_DATE_CHARS);
    return { ...globalEntry('plan', memoryCoreEntryId('plan', entry), content && planText({ date, content })), date };
  });
  return [...diary, ...texts, ...plans].filter(({ tokens }) => tokens > 0);
}

const globalEntry = (kind: MemoryKind, id: string, text: string): MemoryTierEntry => ({
  id,
  kind,
  text,
  tokens: tierTokens(text),
  convId: '',
  essences: [],
  date: '',
  ts: 0,
});

/** The time of a diary entry, or else its day; 0 when it tells neither. */
export const diaryTimestamp = (entry: DiaryEntry): number => diaryTime(entry) || parseDiaryDate(entry.date);
