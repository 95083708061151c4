/** The memory as text for a prompt. Built synchronously, from what the prefetch has found. */
import type { RecallQuery } from '../chat/services.ts';

/** The whole memory, with so many of the newest diary entries. */
export function formatMemoryForPrompt(_days?: number): string {
  return '';
}

/** What matters for the user's words. */
export function formatRoleplayMemoryForPrompt(_query: RecallQuery): string {
  return '';
}

export interface RelatedMemory {
  date: string;
  content: string;
  /** The keyword by which it was found; empty when it was found otherwise. */
  matched_essence: string;
}

/** Diary entries about the same matter. */
export function getRelatedMemories(_query: RecallQuery): RelatedMemory[] {
  return [];
}
