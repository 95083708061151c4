/** Looks up for the model what was really said, and what the diary says of it. */
import { type DiaryEntry, memoryCoreEntryId } from '../../../common/memory.ts';
import type { MemoryItemHit } from '../../../common/protocol/memory.ts';
import { bestMatches, type MessagePlace, type Span } from '../../../common/quotes.ts';
import { searchable } from '../../../common/search-terms.ts';
import { midnight } from '../../base/calendar.ts';
import { fullDate } from '../../base/days.ts';
import { pause } from '../../base/pause.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { uniqueBy } from '../../base/unique.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import type { RecallQuery } from '../../chat/services.ts';
import { saveNow } from '../../platform/store/index.ts';
import { state } from '../../state/app-state.ts';
import { lastMessage, loadHistoryUntil } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { type NamedTime, timeNamedIn } from '../day-hint.ts';
import { parseDiaryDate } from '../days.ts';
import { diaryEntriesOf, searchMemoryItems } from '../item-search.ts';
import { asToldTo, personaOf } from '../personas.ts';
import { forgottenBeside } from '../still-forgotten.ts';
import { recallMemoriesByVector, type RecallHit, rerankMemoryTexts } from '../vectors/recall.ts';
import { excerptOf, type Find, findSaid, sourceOf, withWhatFollowed } from './quotes.ts';
import { hasSubject, wordsOf } from './words.ts';

const VECTOR_TIMEOUT_MS = 8000;
/** How long the search waits for what the page is just saving. */
const SAVE_MS = 1000;
const VECTOR_HITS = 24;
const ITEM_HITS = 30;
const MAX_DIARY = 5;
const DIARY_CHARS = 120;

const NOTHING_ASKED = '回忆检索至少要给一个条件：query（关键词）、date（日期）或 conversation（对话标题关键词）。';
const NOTHING_FOUND =
  '没有检索到匹配的日记或原话。建议：换一个更独特的关键词（原话里确实出现过的词），或用 date 缩小范围。注意：从未整理过日记的早期对话只能靠关键词命中原话。';
const NOT_SEARCHED =
  '以前聊天的原话这次没能查成，所以不知道有没有说过。请如实告诉用户刚才没查成，可以过一会儿再试；不要说“没说过”，也不要编造。';
const CLOSING = '（以上是磁盘记录里的原文片段，回答时可摘录引用；未检索到的部分不要编造。）';

export interface RecallSearch {
  query?: string;
  date?: string;
  /** A part of the conversation's title. */
  conversation?: string;
}

/** What the model asks for. */
interface Asked {
  /** In the form of `searchable`. */
  words: string[];
  /** Whether the words tell of a subject, and not only of a time or a conversation. */
  hasSubject: boolean;
  /** The time in question, which comes first. */
  time: NamedTime | null;
  /** Whether the diary of any other time is of no interest. */
  isOnlyThen: boolean;
  /** In lower case. */
  title: string;
}

/** Searches for the model. `asking` is the conversation in which it asks. Rejects only when it is stopped. */
export async function runRecallSearch(
  search: RecallSearch,
  asking: Conversation | null,
  stopped?: AbortSignal,
): Promise<{ ok: boolean; text: string }> {
  const query: RecallQuery = { text: (search.query ?? '').trim(), conversation: asking };
  const asked = askedIn(search);
  if (!query.text && !asked.time && !asked.title) return { ok: false, text: NOTHING_ASKED };
  const [recalled, items] = await Promise.all([
    query.text ? recall(query) : null,
    query.text ? searchMemoryItems(query.text, { limit: ITEM_HITS, kind: 'diary' }) : null,
    // The server finds only what it has.
    Promise.race([saveNow(), pause(SAVE_MS)]),
  ]);
  // She has promised not to speak of it again, but the user may ask for it.
  const question = asking && lastMessage(asking, ({ role }) => role === 'user');
  const isForgotten = forgottenBeside(question?.text);
  const diary = findDiary(asked, recalled ?? [], items ?? []);
  const quoted = await quotesFor(asked, asking, recalled ?? [], diary, stopped);
  const found = (quoted ?? []).filter(({ message }) => !isForgotten(message.text));
  // A search by meaning has ranked the quotes already.
  const best = recalled || !query.text ? found : await reranked(query, found);
  const speaker = personaOf(asking);
  const told = diary.map((entry) => asToldTo(speaker, entry));
  const said = withWhatFollowed(best)
    .map((quote) => `- 「${sourceOf(quote, asking)}」${excerptOf(quote)}`)
    .filter((line) => !isForgotten(line));
  return { ok: quoted !== null, text: textOf(told, said, quoted !== null) };
}

function askedIn({ query = '', date = '', conversation = '' }: RecallSearch): Asked {
  const then = timeNamedIn(date);
  const named = timeNamedIn(query);
  // A mere 周三 may be the day of a habit.
  const mentioned = named && !/^[周星礼]/.test(named.words) ? named : null;
  const time = then ?? mentioned;
  const title = conversation.trim().toLowerCase();
  const rest = mentioned ? query.replace(mentioned.words, ' ') : query;
  const isAbout = hasSubject(rest) || !(time || title);
  // A date may also stand in what was said, as in "婚礼定在10月18日".
  const words = isAbout ? wordsOf(rest) : [...(mentioned?.words.match(/\d{1,2}月\d{1,2}/) ?? [])];
  return { words, hasSubject: isAbout, time, isOnlyThen: Boolean(then) || !isAbout, title };
}

const recall = (query: RecallQuery): Promise<RecallHit[] | null> =>
  unlessStopped(AbortSignal.timeout(VECTOR_TIMEOUT_MS), () =>
    recallMemoriesByVector(query, { topK: VECTOR_HITS }),
  ).catch(() => null);

/**
 * Finds diary entries, those with the words before those with their meaning. If the model names a time or a
 * conversation, all entries of that count as found.
 */
function findDiary(
  { words, time, isOnlyThen, title }: Asked,
  recalled: readonly RecallHit[],
  items: readonly MemoryItemHit[],
) {
  const isOfThen = ({ date }: DiaryEntry) => !time || time.includes(date);
  const isAsked = (entry: DiaryEntry) =>
    entry.conversationTitle.toLowerCase().includes(title) && (!isOnlyThen || isOfThen(entry));
  const newestFirst = state.memoryCore.diary.filter(isAsked).toReversed();
  const matches = newestFirst.map((entry) => {
    const text = searchable([entry.content, ...entry.essences].join(' '));
    return { item: entry, words: words.filter((word) => text.includes(word)) };
  });
  const found = [
    ...diaryEntriesOf(items),
    ...bestMatches(matches, matches.length).map(({ item }) => item),
    ...recalled.flatMap(({ item }) => item.entry ?? []),
    ...(time || title ? newestFirst.filter(isOfThen) : []),
  ].filter(isAsked);
  const ofThenFirst = [...found.filter(isOfThen), ...found];
  return uniqueBy(ofThenFirst, (entry) => memoryCoreEntryId('diary', entry)).slice(0, MAX_DIARY);
}

/** Finds quotes for the words that the model asks for, or else for the keywords of the diary entries found. */
async function quotesFor(
  { words, hasSubject, time, title }: Asked,
  asking: Conversation | null,
  recalled: readonly RecallHit[],
  diary: readonly DiaryEntry[],
  stopped?: AbortSignal,
): Promise<Find[] | null> {
  const conversations = state.conversations
    .filter((conversation) => (conversation.title ?? '').toLowerCase().includes(title))
    .sort((one, other) => (other.updatedAt ?? '').localeCompare(one.updatedAt ?? ''));
  const essencesOf = (id: string) =>
    diary
      .filter(({ conversationId }) => conversationId === id)
      .flatMap(({ essences }) => essences.map((essence) => searchable(essence.trim())))
      .filter(Boolean);
  const search = {
    conversations: conversations.map(({ id }) => id),
    words,
    wordsIn: diary.flatMap(({ conversationId: id }) => (id ? { conversationId: id, words: essencesOf(id) } : [])),
    recalled: recalled.flatMap(({ item }) => item.message ?? []),
    time: time?.spans ?? null,
    inParts: diary.length === 0,
    // Not every conversation has a diary.
    beginnings: hasSubject ? diary.flatMap(beginningOf) : null,
    question: asking && (await questionIn(asking)),
  };
  return findSaid(search, stopped);
}

/** The day of which an entry tells. */
function beginningOf({ conversationId, date }: DiaryEntry) {
  const day = new Date(parseDiaryDate(date));
  const time: Span = [day.getTime(), midnight(day, 1).getTime()];
  return conversationId && fullDate(day) === date ? [{ conversationId, time }] : [];
}

async function questionIn(asking: Conversation): Promise<MessagePlace | null> {
  const isOfUser = ({ role }: ChatMessage) => role === 'user';
  const messages = await loadHistoryUntil(asking, (loaded) => loaded.some(isOfUser));
  const messageId = messages.findLast(isOfUser)?.id;
  return messageId ? { conversationId: asking.id, messageId } : null;
}

/** The quotes in the order of the rerank model. Those that it leaves out come last. */
async function reranked(query: RecallQuery, quotes: readonly Find[]): Promise<readonly Find[]> {
  const order = (await rerankMemoryTexts(query, quotes.map(excerptOf))) ?? [];
  return [...new Set([...order.flatMap((index) => quotes[index] ?? []), ...quotes])];
}

function textOf(diary: readonly DiaryEntry[], said: readonly string[], isSearched: boolean): string {
  const entries = diary.map(({ date, conversationTitle, content }) => {
    const line = cutText(inOneLine(content), DIARY_CHARS);
    return `- ${date || '未标注日期'} · ${conversationTitle || '未知对话'}：${line}`;
  });
  const lines = [
    ...(entries.length > 0 ? ['## 命中的日记', ...entries] : []),
    ...(said.length > 0 ? ['## 找到的原话', ...said] : []),
  ];
  const found = lines.length > 0 ? [...lines.map(inOneLine), CLOSING] : [];
  if (!isSearched) return [...found, NOT_SEARCHED].join('\n');
  return found.join('\n') || NOTHING_FOUND;
}
