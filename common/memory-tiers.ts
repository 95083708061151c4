/** How much room messages and memories take in the tiers of the memory, and which messages are in the hot one. */
import { cutEnd, inOneLine } from './text.ts';

const MAX_CHARS = 4000;

/** A message or a memory as its card shows it. */
export const tierText = (text: string): string => cutEnd(inOneLine(text), MAX_CHARS);

/** The size of what a card shows. White space doesn't count, so only a text that is cut has to be cleaned first. */
export const tierTokens = (text: string): number => estimateTokens(text.length > MAX_CHARS ? tierText(text) : text);

const WORDS = /[a-z\d]+/gi;
const WORDS_AND_SPACES = /[a-z\d\s]+/gi;
/** Hiragana, katakana and ideographs. */
const EAST_ASIAN = /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff]+/g;

/** The tokens that a model will roughly count: one for each ideograph, and one for every four letters or signs. */
export function estimateTokens(text: string): number {
  const signs = text.replace(WORDS_AND_SPACES, '');
  const others = signs.replace(EAST_ASIAN, '');
  const words = text.match(WORDS) ?? [];
  const ofWords = words.reduce((sum, word) => sum + Math.ceil(word.length / 4), 0);
  return signs.length - others.length + ofWords + Math.ceil(others.length / 4);
}

/** The size of a message; 0 if the user has never seen it. */
export function messageTokens({ role, hidden, text }: { role?: string; hidden?: boolean; text: string }): number {
  // Older versions called the persona by the providers' word.
  return !hidden && ['user', 'ai', 'assistant'].includes(role ?? '') ? tierTokens(text) : 0;
}

/**
 * Gives a function that tells of one message after another, the newest first, whether it is in the hot tier: the first
 * that isn't ends it. The newest always is, however long.
 */
export function hotTier(capacity: number): (tokens: number) => boolean {
  let used = 0;
  return (tokens) => {
    const isFirst = used === 0;
    used += tokens;
    return isFirst || used <= capacity;
  };
}
