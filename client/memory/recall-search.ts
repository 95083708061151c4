/** Looks up for the model what was really said. */
import type { Conversation } from '../state/records.ts';

export interface RecallSearch {
  query?: string;
  date?: string;
  /** Part of a conversation's title. */
  conversation?: string;
}

/** `asking`: the conversation in which the model searches. Never rejects. */
export async function runRecallSearch(
  _search: RecallSearch,
  _asking: Conversation | null,
): Promise<{ ok: boolean; text: string }> {
  return { ok: false, text: '' };
}
