import type { DiaryEntry } from '../../../common/memory.ts';
import { parseDiaryDate, todayDateStr } from '../entries.ts';
import type { DiaryRow } from './answer.ts';
import { likeness, pairsOf, SAME_ENTRY, SAME_MATTER } from './likeness.ts';

/** The conversation that was summarised. */
export interface SummarySource {
  conversationId: string;
  conversationTitle: string;
  timestamp: string;
}

interface Diaries {
  now: readonly DiaryEntry[];
  /** The entries that the model saw when it tidied them. */
  shown: readonly DiaryEntry[];
  /** What the conversation has brought. */
  fresh: readonly DiaryRow[];
  /** What the model has made of both. */
  tidied: readonly DiaryRow[];
}

/** Only the entries of the days that the conversation tells of change. Others were shown lest they be told again. */
export function mergeDiary({ now, shown, fresh, tidied }: Diaries, source: SummarySource): DiaryEntry[] {
  const { conversationId } = source;
  const rows = fresh.map((row) => ({ ...row, date: row.date || todayDateStr(), conversationId }));
  const told = [...shown, ...rows].map((entry) => ({ entry, pairs: pairsOf(entry.content) }));
  const diary = [...now];
  for (const date of new Set(rows.map((row) => row.date))) {
    const isSame = (entry: Pick<DiaryEntry, 'date' | 'conversationId'>) =>
      entry.date === date && entry.conversationId === conversationId;
    // Models mix up dates and conversations, so a tidied row counts by what it tells.
    const isRetold = ({ content }: DiaryRow) =>
      told.every(({ entry, pairs }) => isSame(entry) || likeness(pairs, pairsOf(content)) < SAME_ENTRY);
    const at = diary.findLastIndex(isSame);
    const before = diary[at];
    const isAsShown = shown.findLast(isSame)?.content === before?.content;
    const entry = {
      ...before,
      ...joinRows(before ? [before] : [], isAsShown ? tidied.filter(isRetold) : [], rows.filter(isSame)),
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

/** A tidied text takes the place of what it still tells. Without one, the new rows follow what was there. */
function joinRows(before: readonly DiaryText[], tidied: readonly DiaryText[], fresh: readonly DiaryText[]): DiaryText {
  const text = tidied.map(({ content }) => content).join('；');
  const isTold = ({ content }: DiaryText) =>
    likeness(pairsOf(content), pairsOf(text)) >= SAME_MATTER && text.length * 2 >= content.length;
  const isTidy = before.every(isTold) && fresh.some(isTold);
  const rows = isTidy ? [{ content: text }, ...fresh.filter((row) => !isTold(row))] : [...before, ...fresh];
  return {
    content: rows.map(({ content }) => content).reduce(joinTexts),
    essences: [...new Set([...before, ...(isTidy ? tidied : []), ...fresh].flatMap(({ essences }) => essences))],
  };
}

function joinTexts(all: string, text: string): string {
  if (all.includes(text)) return all;
  return text.includes(all) ? text : `${all}；${text}`;
}
