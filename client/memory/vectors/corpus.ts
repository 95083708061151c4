/** What can be found by its meaning: memories and messages, as short texts. */
import {
  type DiaryEntry,
  memoryCoreEntryId,
  type MemoryEntry,
  type MemoryKind,
  memoryVectorHash,
  planText,
  TEXT_KINDS,
} from '../../../common/memory.ts';
import { parseIsoTime, timeOfMessage } from '../../../common/message-time.ts';
import { inSlices } from '../../base/in-slices.ts';
import { inOneLine } from '../../base/text.ts';
import { uniqueBy } from '../../base/unique.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { changes } from '../../state/changes.ts';
import { hasEarlier, historyEnd, loadHistoryEnd, messageCount } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { sortedByDay } from '../days.ts';

export interface CorpusItem {
  id: string;
  /** The text that is embedded. */
  text: string;
  /**
   * Tells whether a stored vector still belongs to the text. A message's hash is made of its own words and role: a
   * renamed conversation or persona isn't worth the price of new vectors.
   */
  hash: string;
  /** The diary entry that the text is from. */
  entry?: DiaryEntry;
  /** The message that the text is from. */
  message?: { conversationId: string; messageId: string };
}

let current: readonly CorpusItem[] | null = null;
changes.memory.add(() => void (current = null));

/**
 * The items of the whole memory, kept until it changes: each turn needs them several times, and hashing thousands takes
 * noticeably long.
 */
export const memoryItems = (): readonly CorpusItem[] => (current ??= readMemory());

/**
 * Makes the items of the memory. The oldest days come last: where not all have room, they are left out. Entries with the
 * same id are one item: the last counts.
 */
function readMemory(): CorpusItem[] {
  const { diary, plan, ...core } = state.memoryCore;
  const items: CorpusItem[] = [
    ...TEXT_KINDS.flatMap((kind) => core[kind].map((text) => memoryItem(kind, text, text))),
    ...plan.map((entry) => memoryItem('plan', { ...entry, id: '' }, planText(entry))),
    ...sortedByDay(diary, 'newest').map((entry) => ({
      ...memoryItem('diary', { ...entry, id: '' }, [entry.content, ...entry.essences].join(' ')),
      entry,
    })),
  ];
  return [...new Map(items.filter(({ text }) => text).map((item) => [item.id, item])).values()];
}

function memoryItem(kind: MemoryKind, entry: MemoryEntry, words: string): CorpusItem {
  const text = inOneLine(words);
  return { id: memoryCoreEntryId(kind, entry), text, hash: memoryVectorHash(text) };
}

interface Said {
  message: ChatMessage;
  conversation: Conversation;
  time: number;
}

/** What is read of a conversation, from its end. */
interface Reading {
  conversation: Conversation;
  /** How many of its messages are read. */
  count: number;
  said: readonly Said[];
  /** The other messages are no newer than this; -1 when there are none. */
  until: number;
}

/** How much further a conversation is read each time. Most are shorter. */
const STEP = 300;

/**
 * The newest messages of all conversations, newest first. Reads no more histories than it takes. `isWhole` is false when
 * the server has failed to give them.
 */
export async function newestMessageItems(count: number): Promise<{ items: CorpusItem[]; isWhole: boolean }> {
  const readings = state.conversations.map(unread);
  for (;;) {
    const newest = readings
      .flatMap(({ said }) => said)
      .sort((one, other) => other.time - one.time)
      .slice(0, count);
    const since = newest.length < count ? -1 : (newest.at(-1)?.time ?? Infinity);
    const next = readings.filter(({ until }) => until > since).sort((one, other) => other.until - one.until);
    if (next.length === 0) {
      const isWhole = readings.every(({ conversation, until }) => until >= 0 || !hasEarlier(conversation));
      return { items: await itemsOf(newest), isWhole };
    }
    const missing = count - newest.length;
    const together = missing > 0 ? Math.ceil(missing / STEP) : next.length;
    await Promise.all(next.slice(0, together).map((reading) => readOn(reading, count)));
  }
}

function unread(conversation: Conversation): Reading {
  const [last] = historyEnd(conversation, 1);
  const until = last ? timeOfMessage(last) : parseIsoTime(conversation.updatedAt ?? '');
  return { conversation, count: 0, said: [], until };
}

/** Reads a conversation further, at once up to `most` messages if they are here. */
async function readOn(reading: Reading, most: number) {
  const { conversation } = reading;
  const count = Math.max(reading.count + STEP, Math.min(most, messageCount(conversation)));
  const messages = await loadHistoryEnd(conversation, count);
  const all = messages.map((message) => ({ message, conversation, time: timeOfMessage(message) }));
  const until = messages.length < count ? -1 : (all.find(({ time }) => time > 0)?.time ?? 0);
  Object.assign(reading, { count, said: all.filter(({ message }) => isSaid(message)).reverse(), until });
}

async function itemsOf(said: readonly Said[]): Promise<CorpusItem[]> {
  const items: CorpusItem[] = [];
  for await (const { message, conversation } of inSlices(said)) items.push(messageItem(message, conversation));
  // Imported messages may share an id.
  return uniqueBy(items, ({ id }) => id);
}

/** How the id of a message's item begins. */
const MESSAGE = 'msg:';
export const isOfMessage = (id: string) => id.startsWith(MESSAGE);

const isSaid = ({ hidden, role, text }: ChatMessage) => !hidden && role !== 'tool' && text.trim() !== '';

function messageItem({ id, role, text }: ChatMessage, conversation: Conversation): CorpusItem {
  const words = inOneLine(text);
  const isUser = role === 'user';
  const speaker = isUser ? '用户' : conversationBotName(conversation);
  return {
    id: `${MESSAGE}${conversation.id}:${id}`,
    text: `${conversation.title ? `[${conversation.title}] ` : ''}${speaker}：${words}`,
    hash: memoryVectorHash(`${isUser ? 'user' : 'ai'}：${words}`),
    message: { conversationId: conversation.id, messageId: id },
  };
}
