/** Looks up for the model what was really said, and what the diary says of it. */
import { type DiaryEntry, memoryCoreEntryId } from '../../../common/memory.ts';
import type { MemoryItemHit } from '../../../common/protocol/memory.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { uniqueBy } from '../../base/unique.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import type { RecallQuery } from '../../chat/services.ts';
import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { type DayHint, dayOrMonthOf, recallDiaryDateMatches } from '../day-hint.ts';
import { diaryEntriesOf, searchMemoryItems } from '../item-search.ts';
import { asToldTo, personaOf } from '../personas.ts';
import { recallMemoriesByVector, type RecallHit, rerankMemoryTexts } from '../vectors/recall.ts';
import { findQuotes, lastWords, type Quote } from './quotes.ts';
import { bestMatches, wordsOf } from './words.ts';

const VECTOR_TIMEOUT_MS = 8000;
const VECTOR_HITS = 24;
const ITEM_HITS = 30;
const MAX_DIARY = 5;
const DIARY_CHARS = 120;

const NOTHING_ASKED = '回忆检索至少要给一个条件：query（关键词）、date（日期）或 conversation（对话标题关键词）。';
const NOTHING_FOUND =
  '没有检索到匹配的日记或原话。建议：换一个更独特的关键词（原话里确实出现过的词），或用 date 缩小范围。注意：从未整理过日记的早期对话只能靠关键词命中原话。';
const CLOSING = '（以上是磁盘记录里的原文片段，回答时可摘录引用；未检索到的部分不要编造。）';

export interface RecallSearch {
  query?: string;
  date?: string;
  /** A part of the conversation's title. */
  conversation?: string;
}

/** What the model asks for, in lower case. */
interface Asked {
  words: string[];
  day: DayHint | null;
  title: string;
}

/** Searches for the model. `asking` is the conversation in which it asks. Never rejects. */
export async function runRecallSearch(
  { query: words = '', date = '', conversation: title = '' }: RecallSearch,
  asking: Conversation | null,
): Promise<{ ok: boolean; text: string }> {
  const query: RecallQuery = { text: words.trim(), conversation: asking };
  const asked: Asked = {
    words: wordsOf(words),
    day: dayOrMonthOf(date),
    title: title.trim().toLowerCase(),
  };
  if (!query.text && !asked.day && !asked.title) return { ok: false, text: NOTHING_ASKED };
  const [recalled, items] = query.text
    ? await Promise.all([recall(query), searchMemoryItems(query.text, { limit: ITEM_HITS, kind: 'diary' })])
    : [null, null];
  const diary = findDiary(asked, recalled ?? [], items ?? []);
  const quotes = await quotesFor(asked, asking, recalled ?? [], diary);
  // A search by meaning has ranked the quotes already.
  const best = recalled || !query.text ? quotes : await reranked(query, quotes);
  const speaker = personaOf(asking);
  const told = diary.map((entry) => asToldTo(speaker, entry));
  return { ok: true, text: textOf(told, best) };
}

const recall = (query: RecallQuery): Promise<RecallHit[] | null> =>
  unlessStopped(AbortSignal.timeout(VECTOR_TIMEOUT_MS), () =>
    recallMemoriesByVector(query, { topK: VECTOR_HITS }),
  ).catch(() => null);

/**
 * Finds diary entries, those with the words before those with their meaning. If the model names a day or a
 * conversation, all entries of that count as found.
 */
function findDiary({ words, day, title }: Asked, recalled: readonly RecallHit[], items: readonly MemoryItemHit[]) {
  const isAsked = ({ date, conversationTitle }: DiaryEntry) =>
    conversationTitle.toLowerCase().includes(title) && (!day || recallDiaryDateMatches(day, date));
  const newestFirst = state.memoryCore.diary.filter(isAsked).toReversed();
  const matches = newestFirst.map((entry) => {
    const text = [entry.content, ...entry.essences].join(' ').toLowerCase();
    return { item: entry, words: words.filter((word) => text.includes(word)) };
  });
  const found = [
    ...diaryEntriesOf(items),
    ...bestMatches(matches, matches.length).map(({ item }) => item),
    ...recalled.flatMap(({ item }) => item.entry ?? []),
    ...(day || title ? newestFirst : []),
  ];
  return uniqueBy(found.filter(isAsked), (entry) => memoryCoreEntryId('diary', entry)).slice(0, MAX_DIARY);
}

/** Quotes for the words that the model asks for, or else for the keywords of the diary entries found. */
async function quotesFor(
  { words, day, title }: Asked,
  asking: Conversation | null,
  recalled: readonly RecallHit[],
  diary: readonly DiaryEntry[],
): Promise<Quote[]> {
  const conversations = state.conversations
    .filter((conversation) => (conversation.title ?? '').toLowerCase().includes(title))
    .sort((one, other) => (other.updatedAt ?? '').localeCompare(one.updatedAt ?? ''));
  const essencesOf = (id: string) =>
    diary
      .filter(({ conversationId }) => conversationId === id)
      .flatMap(({ essences }) => essences.map((essence) => essence.trim().toLowerCase()))
      .filter(Boolean);
  const quotes = await findQuotes({
    conversations,
    asking,
    day,
    recalled: recalled.flatMap(({ item }) => item.message ?? []),
    wordsFor: ({ id }) => (words.length > 0 ? words : essencesOf(id)),
  });
  // Not every conversation has a diary.
  return quotes.length === 0 && words.length === 0 ? lastWords(conversations, asking, day) : quotes;
}

/** The quotes in the order of the rerank model. Those that it leaves out come last. */
async function reranked(query: RecallQuery, quotes: readonly Quote[]): Promise<readonly Quote[]> {
  const excerpts = quotes.map(({ excerpt }) => excerpt);
  const order = (await rerankMemoryTexts(query, excerpts)) ?? [];
  return [...new Set([...order.flatMap((index) => quotes[index] ?? []), ...quotes])];
}

function textOf(diary: readonly DiaryEntry[], quotes: readonly Quote[]): string {
  const entries = diary.map(({ date, conversationTitle, content }) => {
    const line = cutText(inOneLine(content), DIARY_CHARS);
    return `- ${date || '未标注日期'} · ${conversationTitle || '未知对话'}：${line}`;
  });
  const said = quotes.map(({ source, excerpt }) => `- 「${source}」${excerpt}`);
  const lines = [
    ...(entries.length > 0 ? ['## 命中的日记', ...entries] : []),
    ...(said.length > 0 ? ['## 找到的原话', ...said] : []),
  ];
  return lines.length > 0 ? [...lines.map(inOneLine), CLOSING].join('\n') : NOTHING_FOUND;
}
