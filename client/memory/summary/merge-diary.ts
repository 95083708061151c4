/** Merges the diary, in which a conversation has one entry a day. */
import type { DiaryEntry } from '../../../common/memory.ts';
import { parseDiaryDate, todayDateStr } from '../entries.ts';
import type { DiaryRow } from './answer.ts';
import { likeness, ownPairs, pairsOf } from './likeness.ts';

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
  const told = [...rows, ...shown];
  const diary = [...now];
  for (const date of new Set(rows.map((row) => row.date))) {
    const isSame = (entry: Pick<DiaryEntry, 'date' | 'conversationId'>) =>
      entry.date === date && entry.conversationId === conversationId;
    // Models mix up dates and conversations, so a tidied row belongs to the entry that it is most like.
    const isRetold = ({ content }: DiaryRow) => isSame(mostLike(content, told));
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

function mostLike<Row extends DiaryText>(text: string, rows: readonly Row[]): Row {
  const pairs = pairsOf(text);
  const scores = rows.map(({ content }) => likeness(pairsOf(content), pairs));
  return rows[scores.indexOf(Math.max(...scores))]!;
}

type DiaryText = Pick<DiaryEntry, 'content' | 'essences'>;

/** Of what only one text tells, other words for it keep a sixth or more, and a text that leaves it out next to nothing. */
const RETOLD = 0.1;

/** A tidied text takes the place of what it still tells. Without one, the new rows follow what was there. */
function joinRows(before: readonly DiaryText[], tidied: readonly DiaryText[], fresh: readonly DiaryText[]): DiaryText {
  const text = tidied.map(({ content }) => content).reduce(joinTexts, '');
  const own = ownPairs([...before, ...fresh].map(({ content }) => content));
  const isTold = ({ content }: DiaryText) =>
    text.length * 2 >= content.length && likeness(own(content), pairsOf(text)) >= RETOLD;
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
