/** The memory in the prompt of a turn. Built synchronously, from what the prefetch has found. */
import type { DiaryEntry, MemoryKind, PlanEntry } from '../../../common/memory.ts';
import { uniqueBy } from '../../base/unique.ts';
import type { RecallQuery } from '../../chat/services.ts';
import { state } from '../../state/app-state.ts';
import { parseDiaryDate } from '../days.ts';
import { getRecentDiary } from '../entries.ts';
import { asToldTo, personaOf } from '../personas.ts';
import { getMemoryVectorScoreMap } from '../vectors/recall.ts';
import { isVital } from './about-user.ts';
import { choosePlans, comingPlans } from './plans.ts';
import { getRelatedMemories } from './related-diary.ts';
import { selectRoleplayMemoryItems } from './relevance.ts';
import { datedOr, numbered } from './rows.ts';

const BLOCK_CHARS = 4800;
/** The part of a full block that depends on the user's words. */
const CHOICE_CHARS = 1200;
const ITEM_CHARS = 260;
const DIARY_CHARS = 520;

/** More days than a block has room for. */
const MOST_DAYS = 200;
/** The newest days, which she knows however long her lists are. */
const LATEST_DAYS = 2;

/** The sections in their order. */
const HEADINGS: Readonly<Record<MemoryKind, string>> = {
  pivotal_memory: '## 关键记忆与关系变化',
  promise: '## 仍需记住的约定',
  preference: '## 用户资料、好恶与习惯',
  plan: '## 尚有效的计划',
  motivation: '## 长期目标与在意的事',
  diary: '## 与本轮相关或最近发生的经历',
};

interface Row {
  kind: MemoryKind;
  /** Rows of a section are printed in the order of their places. */
  place: number;
  text: string;
}

/** A list of the memory. */
interface List {
  /** What she should know of the user whatever they talk about. */
  vital: readonly Row[];
  /** All rows, the newest first, or the plan that is due next. */
  rows: readonly Row[];
  /** The rows that fit the user's words, best first. */
  choose(): readonly Row[];
}

/**
 * The whole memory, while there is room for it. Otherwise the block ends with what fits the user's words, and all
 * before that stays the same from turn to turn: providers charge less for a prompt that begins as the last one did.
 */
export function formatRoleplayMemoryForPrompt(query: RecallQuery): string {
  const speaker = personaOf(query.conversation);
  const rowOfDay = (entry: DiaryEntry): Row => ({
    kind: 'diary',
    place: parseDiaryDate(entry.date),
    text: datedOr('日期不详')(entry, DIARY_CHARS, 0),
  });
  const lists = listsFor(query);
  const days = getRecentDiary(MOST_DAYS).map((entry) => rowOfDay(asToldTo(speaker, entry)));
  const all = [...inTurn(lists.map(({ rows }) => rows)), ...days];
  const whole = written(all);
  if (whole.length <= BLOCK_CHARS) return whole;

  const always = [...lists.flatMap((list) => list.vital), ...days.slice(0, LATEST_DAYS)];
  const lasting = fitting([...always, ...all], BLOCK_CHARS - CHOICE_CHARS);
  const beginning = written(lasting);

  const daysThere = lasting.filter(({ kind }) => kind === 'diary').length;
  const chosen = [...lists.flatMap((list) => list.choose()), ...getRelatedMemories(query, daysThere).map(rowOfDay)];
  const others = distinct([...lasting, ...chosen, ...all]).slice(lasting.length);
  const end = written(fitting(others, BLOCK_CHARS - beginning.length - 1));
  return [beginning, end].filter(Boolean).join('\n');
}

/** The lists, first the one that matters most where room is short. */
function listsFor(query: RecallQuery): List[] {
  const scores = getMemoryVectorScoreMap(query);
  const listOf = (kind: Exclude<MemoryKind, 'plan' | 'diary'>, limit: number): List => {
    const entries = state.memoryCore[kind];
    const rows = entries.map((entry, place) => ({ kind, place, entry, text: numbered(entry, ITEM_CHARS, place) }));
    return {
      vital: rows.filter(({ entry }) => isVital(entry)),
      rows: rows.toReversed(),
      choose: () => selectRoleplayMemoryItems(rows, query.text, limit, ({ entry }) => entry, scores),
    };
  };
  const plans = comingPlans(state.memoryCore.plan);
  const planRow = (plan: PlanEntry): Row => ({
    kind: 'plan',
    place: plans.indexOf(plan),
    text: datedOr('时间待定')(plan, ITEM_CHARS, 0),
  });
  return [
    listOf('preference', 6),
    listOf('pivotal_memory', 4),
    listOf('promise', 4),
    { vital: [], rows: plans.map(planRow), choose: () => choosePlans(plans, query, 4, scores).map(planRow) },
    listOf('motivation', 3),
  ];
}

/** The first item of each list, then the second of each, and so on. */
const inTurn = <T>(lists: readonly (readonly T[])[]): T[] =>
  Array.from({ length: Math.max(...lists.map(({ length }) => length)) }, (_, at) =>
    lists.flatMap((list) => list.slice(at, at + 1)),
  ).flat();

/** The rows that say something, each of them once. */
const distinct = (rows: readonly Row[]) =>
  uniqueBy(
    rows.filter(({ text }) => text),
    ({ kind, text }) => `${kind} ${text}`,
  );

/** The rows that have room in `chars` characters. The first ones go first; one that is too long makes way for others. */
function fitting(rows: readonly Row[], chars: number): Row[] {
  const kinds = new Set<MemoryKind>();
  let length = -1;
  return distinct(rows).filter(({ kind, text }) => {
    const more = 1 + text.length + (kinds.has(kind) ? 0 : 1 + HEADINGS[kind].length);
    if (length + more > chars) return false;
    kinds.add(kind);
    length += more;
    return true;
  });
}

function written(rows: readonly Row[]): string {
  const sections = Object.entries(HEADINGS).map(([of, heading]) => {
    const own = distinct(rows).filter(({ kind }) => kind === of);
    return [heading, ...own.sort((one, other) => one.place - other.place).map(({ text }) => text)];
  });
  return sections
    .filter(({ length }) => length > 1)
    .flat()
    .join('\n');
}
