/**
 * Finds memories that share words with a message. One pass over thousands of texts takes a few milliseconds, so there
 * is no index, which would have to be kept up and rescued. All limits are estimates that did well in `bench/remembering.ts`.
 */
import { MEMORY_KINDS, type MemoryCore, memoryCoreEntryId, type MemoryEntry, planText } from '../../common/memory.ts';
import type { MemoryItemHit } from '../../common/protocol/memory.ts';
import { isLatin, latinIn, searchable, termsOf } from '../../common/search-terms.ts';

/** The longest message that is searched for: a longer one is a pasted text, and doesn't ask for a memory. */
const MESSAGE_LIMIT = 1000;

/** The number of memories from which counts tell how rare a term is. */
const FEW_MEMORIES = 100;

/** How much a memory has to share with the message. Of many memories, more share something by chance. */
const leastScore = (memories: number) => Math.max(1.5, 0.45 * Math.log(memories));

/** Memories that share less than this part of what the best one does are about something else. */
const LEAST_OF_BEST = 0.5;

interface Text {
  hit: MemoryItemHit;
  text: string;
  /** The Latin words and numbers of a text. */
  words: readonly string[];
}

/** Opens the search. `read` returns the same memory until it has changed. */
export function openSearch(read: () => MemoryCore) {
  let known: MemoryCore | undefined;
  let texts: readonly Text[] = [];

  /** The memories that share words with a message, the best first. */
  return function search(message: string, limit: number, kind = ''): MemoryItemHit[] {
    const core = read();
    if (core !== known) [known, texts] = [core, textsOf(core)];
    const end = message.trim().slice(-MESSAGE_LIMIT);
    const scores = new Map<Text, number>();
    for (const part of [end, ...questionAtTheEnd(end)])
      for (const [text, score] of scoresOf(termsOf(part), texts))
        scores.set(text, Math.max(score, scores.get(text) ?? 0));
    const hits = [...scores].filter(([{ hit }]) => !kind || hit.kind === kind).toSorted(([, a], [, b]) => b - a);
    const least = (hits[0]?.[1] ?? 0) * LEAST_OF_BEST;
    return hits
      .filter(([, score]) => score >= least)
      .slice(0, limit)
      .map(([{ hit }]) => hit);
  };
}

/** The question with which a message ends: after a long story, the story's words would drown it. */
const questionAtTheEnd = (message: string) => message.match(/(?<=[。！？!?\n])[^。！？!?\n]+[？?]$/) ?? [];

function textsOf(core: MemoryCore): Text[] {
  const textOf = (entry: MemoryEntry) => {
    if (typeof entry === 'string') return { content: entry };
    if (!('essences' in entry)) return { content: planText(entry) };
    return { content: entry.content, scopeId: entry.conversationId ?? '', more: entry.essences.join(' ') };
  };
  return MEMORY_KINDS.flatMap((kind) =>
    core[kind].map((entry: MemoryEntry) => {
      const { content, scopeId = '', more = '' } = textOf(entry);
      const text = searchable(`${content} ${more}`);
      return { hit: { id: memoryCoreEntryId(kind, entry), kind, content, scopeId }, text, words: latinIn(text) };
    }),
  );
}

/**
 * How much each text has in common with the terms: the rarer a term, the more it tells. What any text would share with
 * so many terms by chance is taken off, and texts with nothing more than that are left out.
 */
function scoresOf(terms: readonly string[], texts: readonly Text[]): Map<Text, number> {
  const found = new Map<Text, ReadonlySet<string>>();
  const counts = new Map(terms.map((term) => [term, 0]));
  const findTerms = finderOf(counts);
  let length = 0;
  for (const each of texts) {
    const shared = findTerms(each);
    for (const term of shared) counts.set(term, counts.get(term)! + 1);
    if (shared.size > 0) found.set(each, shared);
    length += each.text.length / texts.length;
  }
  const chanceOf = (term: string) => (counts.get(term)! + 1) / (texts.length + FEW_MEMORIES);
  const weights = new Map(terms.map((term) => [term, -Math.log(chanceOf(term))]));
  // If there is only one term, any text that has it is found.
  const least = terms.length > 1 ? leastScore(texts.length) : 0;
  const byChance = sum(terms.map((term) => chanceOf(term) * weights.get(term)!));
  const scores = Array.from(found, ([each, shared]): [Text, number] => {
    const excess = Math.max(1, each.text.length / length);
    const common = sum([...shared].map((term) => weights.get(term)! - Math.log(excess)));
    return [each, common - byChance * excess - Math.log(terms.length)];
  });
  return new Map(scores.filter(([, score]) => score >= least));
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);

/**
 * Gives a function that finds these terms in a text, going through it once however many they are. Chinese ones are all
 * pairs, or all single characters.
 */
function finderOf(terms: ReadonlyMap<string, unknown>) {
  const begins = new Uint8Array(0x10000);
  for (const term of terms.keys()) if (!isLatin(term)) begins[term.charCodeAt(0)] = 1;
  const width = [...terms.keys()].some((term) => term.length === 1) ? 1 : 2;
  return ({ text, words }: Text): ReadonlySet<string> => {
    const found = new Set(words.filter((word) => terms.has(word)));
    for (let at = 0; at < text.length; at++) {
      if (begins[text.charCodeAt(at)] === 0) continue;
      const term = text.slice(at, at + width);
      if (terms.has(term)) found.add(term);
    }
    return found;
  };
}
