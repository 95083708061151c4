import { cleanMemoryPromptText } from '../entries.ts';

const MAX_CHARS = 4000;

/** A message or a memory as its card shows it. */
export const tierText = (text: string): string => cleanMemoryPromptText(text, MAX_CHARS);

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
