/** Merges the diary, in which a conversation has one entry a day. */
import { joinTexts } from '../../../common/memory-merge.ts';
import type { DiaryEntry } from '../../../common/memory.ts';
import { parseDiaryDate, sortedByDay, todayDateStr } from '../days.ts';
import type { DiaryPersona } from '../personas.ts';
import type { DiaryRow } from './answer.ts';

/** The conversation that was summarised. */
export interface SummarySource extends DiaryPersona {
  conversationId: string;
  conversationTitle: string;
  timestamp: string;
  /** The days on which something was said, oldest first, each with the time of its last message. */
  said: ReadonlyMap<string, number>;
}

interface Diaries {
  now: readonly DiaryEntry[];
  /** The entries that the model saw when it tidied them. */
  shown: readonly DiaryEntry[];
  /** What the model has noted down of the conversation. */
  fresh: readonly DiaryRow[];
  /** What the model has made of both, the entries shown and the new ones. */
  tidied: readonly DiaryRow[];
}

/** Two tellings of the same share more of their pairs of characters than this, those of two days less. */
const SAME_STORY = 0.25;

/**
 * What the diary doesn't tell yet, by the days on which it was said: each summary reads many messages once more, and
 * some models write down the day on which something happened.
 */
export function untoldRows(
  rows: readonly DiaryRow[],
  diary: readonly DiaryEntry[],
  { said, conversationId }: Pick<SummarySource, 'said' | 'conversationId'>,
): DiaryRow[] {
  const days = [...said.keys()];
  const dayOf = (date: string) => {
    const saidThen = date && days.find((day) => parseDiaryDate(day) >= parseDiaryDate(date));
    return saidThen || days.at(-1) || date;
  };
  const isTold = ({ date, content }: DiaryRow) =>
    diary.some(
      (entry) =>
        entry.conversationId === conversationId &&
        entry.date === date &&
        (entry.toldUntil ?? 0) >= (said.get(date) ?? Infinity) &&
        tellsAny([entry], content),
    );
  return rows.map((row) => ({ ...row, date: dayOf(row.date) })).filter((row) => !isTold(row));
}

/**
 * Gives each day of which the conversation tells an entry, or adds to the day's entry. No other entry changes: the
 * model was shown some only lest it tell them again.
 */
export function mergeDiary({ now, shown, fresh, tidied }: Diaries, source: SummarySource): DiaryEntry[] {
  const { conversationId, cardId, persona, said } = source;
  const rows = fresh.map((row) => ({ ...row, date: row.date || todayDateStr(), conversationId }));
  const told = [...rows, ...shown];
  const diary = [...now];
  for (const date of new Set(rows.map((row) => row.date))) {
    const isSame = (entry: Pick<DiaryEntry, 'date' | 'conversationId'>) =>
      entry.date === date && entry.conversationId === conversationId;
    const at = diary.findLastIndex(isSame);
    const before = diary[at];
    // Another device may have changed the entry since the model read it.
    const isAsShown = shown.findLast(isSame)?.content === before?.content;
    // Models mix up dates and conversations, so a tidied row belongs to the entries that it tells.
    const [own, elsewhere] = [told.filter(isSame), told.filter((row) => !isSame(row))];
    const retold = isAsShown ? tidied.filter(({ content }) => tellsAny(own, content)) : [];
    const isMixed = retold.some(({ content }) => tellsAny(elsewhere, content));
    const entry = {
      ...(before ?? { cardId, persona }),
      ...joinRows([...(before ? [before] : []), ...rows.filter(isSame)], isMixed ? [] : retold),
      date,
      conversationId,
      conversationTitle: before?.conversationTitle || source.conversationTitle,
      timestamp: before?.timestamp || source.timestamp,
      ...(said.has(date) && { toldUntil: said.get(date) }),
    };
    if (before) diary[at] = entry;
    else diary.push(entry);
  }
  return sortedByDay(diary, 'oldest');
}

type DiaryText = Pick<DiaryEntry, 'content' | 'essences'>;

/** Whether a text tells one of the rows. */
const tellsAny = (rows: readonly DiaryText[], text: string): boolean =>
  rows.some(({ content }) => likeness(pairsOf(content), pairsOf(text)) > SAME_STORY);

/**
 * The least part of an entry's own pairs in a text that still tells it: other words for the same keep a sixth or more,
 * a text that leaves it out next to nothing.
 */
const RETOLD = 0.1;

/** Replaces the rows by the tidied text if that still tells each of them. Else they follow one another. */
function joinRows(rows: readonly DiaryText[], tidied: readonly DiaryText[]): DiaryText {
  const text = tidied.map(({ content }) => content).reduce(joinTexts, '');
  const own = ownPairs(rows.map(({ content }) => content));
  const isTold = ({ content }: DiaryText) =>
    text.length * 2 >= content.length && likeness(own(content), pairsOf(text)) >= RETOLD;
  const isTidy = rows.every(isTold);
  return {
    content: isTidy ? text : rows.map(({ content }) => content).reduce(joinTexts),
    essences: [...new Set([...rows, ...(isTidy ? tidied : [])].flatMap(({ essences }) => essences))],
  };
}

/** A text's pairs of characters, by which texts are compared: Chinese has no blanks between words. */
const pairsOf = (text: string): ReadonlySet<string> =>
  new Set(Array.from({ length: Math.max(0, text.length - 1) }, (_, at) => text.slice(at, at + 2)));

/** The share of the shorter text's pairs that the longer one has too, from 0 to 1; 1 if a text has no pairs. */
function likeness(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  const [few, many] = one.size < other.size ? [one, other] : [other, one];
  if (few.size === 0) return 1;
  let shared = 0;
  for (const pair of few) if (many.has(pair)) shared += 1;
  return shared / few.size;
}

/** Gives the pairs of a text that no other of the texts has: "用户喜欢" doesn't tell what the user likes. */
function ownPairs(texts: readonly string[]): (text: string) => ReadonlySet<string> {
  const [known, shared] = [new Set<string>(), new Set<string>()];
  for (const text of texts) for (const pair of pairsOf(text)) (known.has(pair) ? shared : known).add(pair);
  return (text) => new Set([...pairsOf(text)].filter((pair) => !shared.has(pair)));
}
