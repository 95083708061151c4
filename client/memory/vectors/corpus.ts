/** What can be found by its meaning: memories and messages, as short texts. */
import type { MemoryKind } from '../../../common/memory.ts';

export interface CorpusItem {
  id: string;
  kind: MemoryKind | 'msg';
  /** What is embedded. */
  text: string;
  /** Tells whether a stored vector still belongs to the text. */
  hash: string;
  /** Diary and messages: the conversation, and its title then. */
  convId?: string;
  title?: string;
  /** Diary and plans: the day. Messages: the time of day. */
  date?: string;
  /** Diary: the entry as it stands. */
  content?: string;
  /** Messages: who said it. */
  role?: 'user' | 'ai';
}
