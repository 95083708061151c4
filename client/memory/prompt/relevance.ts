/**
 * Ranks memories by the user's own words. The persona's replies don't count: a wrong memory would confirm itself once
 * she has mentioned it.
 */
import { MEMORY_RECALL_STOP_TERMS } from '../../../common/memory.ts';
import { timeAskedIn } from '../day-hint.ts';
import { memoryVectorTextKey } from '../vectors/recall.ts';

/** As many keywords as some 130 characters have: in a long message, the question often comes last. */
const MAX_KEYWORDS = 400;
const MAX_TERM_LENGTH = 4;
/**
 * A similarity of 0.01 outweighs half a dozen keywords. A memory of the day that the user names counts as fully
 * similar.
 */
const VECTOR_WEIGHT = 10_000;

/** The words of the text: Latin ones, and of Chinese all runs of two to four characters, the longest first. */
export function buildMemoryRecallKeywords(text: string): string[] {
  const words = text.toLowerCase();
  const keywords = new Set(words.match(/[a-z\d][a-z\d_-]{2,}/g));
  for (const [run] of words.matchAll(/[\u3400-\u9fff]{2,}/g)) {
    for (let length = Math.min(MAX_TERM_LENGTH, run.length); length >= 2; length -= 1) {
      for (let start = 0; start + length <= run.length; start += 1) {
        const term = run.slice(start, start + length);
        if (!MEMORY_RECALL_STOP_TERMS.has(term)) keywords.add(term);
        if (keywords.size >= MAX_KEYWORDS) return [...keywords];
      }
    }
  }
  return [...keywords];
}

export function scoreRoleplayMemoryText(text: string, keywords: readonly string[]): number {
  const words = text.toLowerCase();
  return keywords
    .filter((keyword) => words.includes(keyword))
    .reduce((score, { length }) => score + Math.min(MAX_TERM_LENGTH, length) ** 2, 0);
}

/**
 * The memories that fit the user's words, best first, and of equal ones the newest, which stands last in the memory.
 * `vectorScores` are by `memoryVectorTextKey`.
 */
export function selectRoleplayMemoryItems<T>(
  items: readonly T[],
  userText: string,
  limit: number,
  textOf: (item: T) => string,
  vectorScores: ReadonlyMap<string, number> | null,
): T[] {
  const keywords = buildMemoryRecallKeywords(userText);
  const time = timeAskedIn(userText);
  const meaningOf = (text: string) => (time?.includes(text) ? 1 : (vectorScores?.get(memoryVectorTextKey(text)) ?? 0));
  const scoreOf = (text: string) => meaningOf(text) * VECTOR_WEIGHT + scoreRoleplayMemoryText(text, keywords);
  return items
    .toReversed()
    .map((item) => ({ item, score: scoreOf(textOf(item)) }))
    .sort((one, other) => other.score - one.score)
    .slice(0, limit)
    .map(({ item }) => item);
}
