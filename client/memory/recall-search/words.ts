/** Finds texts by the words of a query, however a model has put them. */
import { isLatin, isTelling, searchable, termsOf } from '../../../common/search-terms.ts';

/** Texts that say less than this part of what the best one does are about something else. */
const LEAST_OF_BEST = 0.5;

/** Words that say what a model wants to know, and hardly ever stand in what was said about it. */
const ASKING = /^(?:用户|原因|理由|原话|说过|提到|提过|聊过|关于|内容|细节|聊天|对话|[聊说讲做])$/;

/** Whether a query has a subject. "聊了什么" has none. */
export const hasSubject = (query: string): boolean => termsOf(query).some((word) => !ASKING.test(word));

/**
 * The `searchable` words of a query: as they are written, and the parts of each, since models glue several together, as
 * in "离开上海公司 原因".
 */
export function wordsOf(query: string): string[] {
  const written = searchable(query).match(/\S+/g) ?? [];
  const words = new Set([...written.filter(isTelling), ...termsOf(query)]);
  const telling = [...words].filter((word) => !ASKING.test(word));
  return [telling, [...words], written].find(({ length }) => length > 0) ?? [];
}

/** How many characters may stand between those of a verb and its object. */
const BETWEEN = 4;

/** Whether a text has a word of two characters in parts, as 熬小米粥 has 熬粥 and 吵了一架 has 吵架. */
export function hasInParts(text: string, word: string): boolean {
  if (word.length !== 2 || isLatin(word)) return false;
  const [first, second] = [word[0]!, word[1]!];
  for (let at = text.indexOf(first); at >= 0; at = text.indexOf(first, at + 1))
    if (text.slice(at + 1, at + 2 + BETWEEN).includes(second)) return true;
  return false;
}

export interface Match<T> {
  item: T;
  /** The words that the text has. */
  words: readonly string[];
}

/**
 * The matches that say most of the words, best first, each with its rarest word in front. `texts` is the number of all
 * texts that were searched.
 */
export function bestMatches<T>(matches: readonly Match<T>[], texts: number): Match<T>[] {
  const counts = new Map<string, number>();
  for (const word of matches.flatMap(({ words }) => words)) counts.set(word, (counts.get(word) ?? 0) + 1);
  // The rarer a word, the more it tells.
  const weightOf = (word: string) => Math.log(1 + texts / counts.get(word)!);
  const scored = matches
    .map(({ item, words }) => ({
      item,
      words: words.toSorted((one, other) => counts.get(one)! - counts.get(other)!),
      score: words.reduce((score, word) => score + weightOf(word), 0),
    }))
    .sort((one, other) => other.score - one.score);
  return scored.filter(({ score }) => score > 0 && score >= scored[0]!.score * LEAST_OF_BEST);
}
