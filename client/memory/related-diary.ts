/** Finds diary entries about the subject of the user's words, in what the prefetch has found and by their keywords. */
import { inOneLine } from '../base/text.ts';
import { uniqueBy } from '../base/unique.ts';
import type { RecallQuery } from '../chat/services.ts';
import { state } from '../state/app-state.ts';
import { getRecentDiary } from './entries.ts';
import { diaryEntriesOf, getPrefetchedMemoryItemHits } from './item-search.ts';
import { getPrefetchedMemoryRecall } from './vectors/recall.ts';

const MAX_RELATED = 3;
/** Tells the contents of two entries apart. */
const KEY_LENGTH = 40;
const STOP_ESSENCES = new Set('我你他她它的了是和在有');

interface RelatedMemory {
  date: string;
  content: string;
  /** The keyword by which it was found; empty when it was found otherwise. */
  matched_essence: string;
}

/** At most one of a day, and one for each keyword. */
export function getRelatedMemories(query: RecallQuery): RelatedMemory[] {
  const found = [
    ...diaryEntriesOf(getPrefetchedMemoryItemHits(query) ?? []),
    ...(getPrefetchedMemoryRecall(query) ?? []).flatMap(({ item }) => item.entry ?? []),
  ].map(({ date, content }) => ({ date, content, matched_essence: '' }));
  const ofDays = uniqueBy(
    [...found, ...matchEssencesWithText(query.text)],
    ({ date, content }) => date || `:${content.slice(0, KEY_LENGTH)}`,
  );
  return uniqueBy(
    ofDays,
    ({ matched_essence, content }) => matched_essence.trim().toLowerCase() || `:${content.slice(0, KEY_LENGTH)}`,
  ).slice(0, MAX_RELATED);
}

/** Without the newest days: the whole memory shows them anyway. */
function matchEssencesWithText(text: string): RelatedMemory[] {
  const words = inOneLine(text).toLowerCase();
  const recent = new Set(getRecentDiary().map(({ date }) => date));
  return state.memoryCore.diary
    .filter(({ date }) => !recent.has(date))
    .flatMap(({ date, content, essences }) => {
      const matched = essences.find((essence) => {
        const word = essence.trim().toLowerCase();
        return words.includes(word) && isTelling(word);
      });
      return matched ? { date, content, matched_essence: matched } : [];
    });
}

/** Short Latin words are part of many others. */
const isTelling = (word: string) => !STOP_ESSENCES.has(word) && !/^[\0-\x7f]{0,2}$/.test(word);
