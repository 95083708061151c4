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
import { inSlices } from '../../base/in-slices.ts';
import { inOneLine } from '../../base/text.ts';
import { uniqueBy } from '../../base/unique.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { changes } from '../../state/changes.ts';
import { historyEnd, loadHistoryEnd } from '../../state/conversation-records.ts';
import { timeOfMessage } from '../../state/message-time.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';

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

/** Makes the items of the memory. Entries with the same id are one item: the last counts. */
function readMemory(): CorpusItem[] {
  const { diary, plan, ...core } = state.memoryCore;
  const items: CorpusItem[] = [
    ...diary.map((entry) => ({
      ...memoryItem('diary', { ...entry, id: '' }, [entry.content, ...entry.essences].join(' ')),
      entry,
    })),
    ...TEXT_KINDS.flatMap((kind) => core[kind].map((text) => memoryItem(kind, text, text))),
    ...plan.map((entry) => memoryItem('plan', { ...entry, id: '' }, planText(entry))),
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

/** The newest messages of all conversations, newest first. Reads no more histories than it takes. */
export async function newestMessageItems(count: number): Promise<CorpusItem[]> {
  const byLastMessage = state.conversations
    .map((conversation) => ({ conversation, last: Math.max(0, ...historyEnd(conversation, 1).map(timeOfMessage)) }))
    .sort((one, other) => other.last - one.last);

  const said: Said[] = [];
  for await (const { conversation, last } of inSlices(byLastMessage)) {
    // All messages of the conversations that are left are older than those.
    if (said.filter(({ time }) => time > last).length >= count) break;
    for (const message of (await loadHistoryEnd(conversation, count)).toReversed())
      if (isSaid(message)) said.push({ message, conversation, time: timeOfMessage(message) });
  }

  said.sort((one, other) => other.time - one.time);
  const items: CorpusItem[] = [];
  for await (const { message, conversation } of inSlices(said.slice(0, count)))
    items.push(messageItem(message, conversation));
  // Imported messages may share an id.
  return uniqueBy(items, ({ id }) => id);
}

const isSaid = ({ hidden, role, text }: ChatMessage) => !hidden && role !== 'tool' && text.trim() !== '';

function messageItem({ id, role, text }: ChatMessage, conversation: Conversation): CorpusItem {
  const words = inOneLine(text);
  const isUser = role === 'user';
  const speaker = isUser ? '用户' : conversationBotName(conversation);
  return {
    id: `msg:${conversation.id}:${id}`,
    text: `${conversation.title ? `[${conversation.title}] ` : ''}${speaker}：${words}`,
    hash: memoryVectorHash(`${isUser ? 'user' : 'ai'}：${words}`),
    message: { conversationId: conversation.id, messageId: id },
  };
}
