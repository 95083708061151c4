/**
 * Lays what a model has noted down into the memory. Models forget, repeat themselves and mix things up, so only what
 * they were shown can vanish, and no list by one bad answer.
 */
import { type DiaryEntry, type MemoryCore, type PlanEntry, planText, TEXT_KINDS } from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { saveMemoryCore } from '../core.ts';
import { parseDiaryDate, todayDateStr } from '../entries.ts';
import type { DiaryRow, Summary } from './answer.ts';

/** The conversation that was summarised. */
export interface SummarySource {
  conversationId: string;
  conversationTitle: string;
  timestamp: string;
}

export interface Notes {
  /** Null when the conversation was deleted meanwhile: it gets no diary. */
  source: SummarySource | null;
  /** What the conversation has brought. */
  fresh: Summary;
  /** The memory that the model was shown beside it. */
  shown: MemoryCore;
  /** What the model has made of both; null when that failed. */
  tidied: Summary | null;
}

/** So many entries may come of one answer. */
const CAPS = { promise: 60, preference: 100, motivation: 60, pivotal_memory: 60, plan: 80 };

export function saveMemoryCoreFromSummary(notes: Notes) {
  const { fresh, shown, tidied } = notes;
  const core = { ...state.memoryCore };
  for (const kind of TEXT_KINDS) {
    const lists = { now: core[kind], shown: shown[kind], fresh: fresh[kind], tidied: tidied?.[kind] };
    core[kind] = mergeList({ ...lists, cap: CAPS[kind], textOf: (text) => text });
  }
  const plans = { now: core.plan, shown: shown.plan, fresh: fresh.plan, tidied: tidied?.plan };
  core.plan = mergeList({ ...plans, cap: CAPS.plan, textOf: planText, isOver });
  core.diary = mergeDiary(core.diary, notes);
  state.memoryCore = core;
  void saveMemoryCore();
}

function isOver({ date }: PlanEntry): boolean {
  const day = parseDiaryDate(date);
  return day > 0 && day < parseDiaryDate(todayDateStr());
}

interface Lists<Entry> {
  now: readonly Entry[];
  shown: readonly Entry[];
  fresh?: readonly Entry[];
  tidied?: readonly Entry[];
  cap: number;
  textOf(entry: Entry): string;
  /** Nobody misses such an entry. */
  isOver?(entry: Entry): boolean;
}

/** What the last tidied lists lacked without a reason. It goes when the next ones lack it too. */
const leftOut = new Set<string>();

function mergeList<Entry>({ now, shown, fresh = [], tidied, cap, textOf, isOver = () => false }: Lists<Entry>) {
  const keyOf = (entry: Entry) =>
    textOf(entry)
      .replace(/\s|[。.！!]+$/g, '')
      .toLowerCase();
  const isIn = (entries: readonly Entry[]) => {
    const keys = new Set(entries.map(keyOf));
    return (entry: Entry) => keys.has(keyOf(entry));
  };
  const unique = (entries: readonly Entry[]) => {
    const known = new Set<string>();
    return entries.filter((entry) => !known.has(keyOf(entry)) && known.add(keyOf(entry)));
  };
  const added = fresh.slice(0, cap);
  const all = unique([...now, ...added]);
  if (!tidied) return all;

  const [wasGiven, isKept, isNew] = [isIn([...shown, ...added]), isIn(tidied), isIn(added)];
  const reworded = tidied.filter((entry) => !wasGiven(entry));
  const isReworded = (entry: Entry) => reworded.some((other) => likeness(textOf(entry), textOf(other)) >= SAME_ENTRY);
  const given = all.filter((entry) => wasGiven(entry) && !isOver(entry));
  const isForgetful = given.length > 1 && (tidied.every(isNew) || tidied.length * 2 < Math.min(given.length, cap));

  const stays = (entry: Entry) => {
    const key = keyOf(entry);
    const wasLeftOut = leftOut.delete(key);
    if (isKept(entry) || !wasGiven(entry)) return true;
    if (isOver(entry) || isReworded(entry)) return false;
    if (isForgetful) return true;
    if (!wasLeftOut) leftOut.add(key);
    return !wasLeftOut;
  };
  return unique([...all.filter(stays), ...reworded.slice(0, cap)]);
}

/** Other entries than those that the conversation tells of stay as they are: they were shown lest they be told again. */
function mergeDiary(now: readonly DiaryEntry[], { source, fresh, shown, tidied }: Notes): DiaryEntry[] {
  const diary = [...now];
  if (!source || !fresh.diary) return diary;
  const { conversationId } = source;
  const rows = fresh.diary.map((row) => ({ ...row, date: row.date || todayDateStr(), conversationId }));
  const told = [...shown.diary, ...rows];
  for (const date of new Set(rows.map((row) => row.date))) {
    const isSame = (entry: Pick<DiaryEntry, 'date' | 'conversationId'>) =>
      entry.date === date && entry.conversationId === conversationId;
    // Models mix up dates and conversations, so a tidied row counts by what it tells.
    const isRetold = (row: DiaryRow) =>
      told.every((entry) => isSame(entry) || likeness(entry.content, row.content) < SAME_ENTRY);
    const at = diary.findLastIndex(isSame);
    const before = diary[at];
    const isAsShown = shown.diary.findLast(isSame)?.content === before?.content;
    const entry = {
      ...before,
      ...joinRows(before, isAsShown ? (tidied?.diary ?? []).filter(isRetold) : [], rows.filter(isSame)),
      date,
      conversationId,
      conversationTitle: before?.conversationTitle || source.conversationTitle,
      timestamp: before?.timestamp || source.timestamp,
    };
    if (before) diary[at] = entry;
    else diary.push(entry);
  }
  return diary
    .map((entry) => ({ entry, day: parseDiaryDate(entry.date) }))
    .sort((one, other) => one.day - other.day)
    .map(({ entry }) => entry);
}

type DiaryText = Pick<DiaryEntry, 'content' | 'essences'>;

/** The entry of a day: tidied where that still tells what it told before, else with the new rows behind it. */
function joinRows(before: DiaryText | undefined, tidied: readonly DiaryText[], fresh: readonly DiaryText[]): DiaryText {
  const text = tidied.map(({ content }) => content).join('；');
  const isTold = ({ content }: DiaryText) =>
    likeness(content, text) >= SAME_MATTER && text.length * 2 >= content.length;
  const known = before ? [before] : [];
  const rows =
    tidied.length > 0 && known.every(isTold) && fresh.some(isTold)
      ? [...tidied, ...fresh.filter((row) => !isTold(row))]
      : [...known, ...fresh];
  return {
    content: rows.map(({ content }) => content).reduce(joinTexts),
    essences: [...new Set(rows.flatMap(({ essences }) => essences))],
  };
}

function joinTexts(all: string, text: string): string {
  if (all.includes(text)) return all;
  return text.includes(all) ? text : `${all}；${text}`;
}

// Two texts in other words about one matter share a third or more of their pairs, texts about different matters a tenth.
const SAME_MATTER = 0.25;
const SAME_ENTRY = 0.5;

/** The share of the shorter text's pairs of characters that the longer one has too, from 0 to 1. */
function likeness(one: string, other: string): number {
  const pairsOf = (text: string) => new Set(Array.from(text.slice(1), (character, at) => text[at] + character));
  const [few, many] = [pairsOf(one), pairsOf(other)].sort((a, b) => a.size - b.size) as [Set<string>, Set<string>];
  return few.size === 0 ? 0 : [...few].filter((pair) => many.has(pair)).length / few.size;
}
