/** Finds diary entries about the user's words: by the day, in what the prefetch has found, and by keywords. */
import { uniqueBy } from '../base/unique.ts';
import type { RecallQuery } from '../chat/services.ts';
import { state } from '../state/app-state.ts';
import { recallDateHintOf, recallDiaryDateMatches } from './day-hint.ts';
import { getRecentDiary } from './entries.ts';
import { getPrefetchedMemoryItemHits, memoryItemsDiaryLookup } from './item-search.ts';
import { getPrefetchedMemoryRecall } from './vectors/recall.ts';

const MAX_RELATED = 3;
/** Tells the contents of two entries apart. */
const KEY_LENGTH = 40;
const STOP_ESSENCES = new Set('我你他她它的了是和在有');

export interface RelatedMemory {
  date: string;
  content: string;
  /** The keyword by which it was found; empty when it was found otherwise. */
  matched_essence: string;
}

/** At most one of a day, and one for each keyword. */
export function getRelatedMemories(query: RecallQuery): RelatedMemory[] {
  const diary = memoryItemsDiaryLookup();
  const day = recallDateHintOf(query.text);
  const candidates: RelatedMemory[] = [
    ...(day ? state.memoryCore.diary.filter(({ date }) => recallDiaryDateMatches(day, date)) : []),
    // A hit without its entry is a deleted memory.
    ...(getPrefetchedMemoryItemHits(query) ?? []).flatMap(({ id }) => diary.get(id) ?? []),
    ...(getPrefetchedMemoryRecall(query) ?? [])
      .filter(({ item }) => item.kind === 'diary')
      .map(({ item }) => ({ date: item.date ?? '', content: item.content ?? item.text })),
  ].map(({ date, content }) => ({ date, content, matched_essence: '' }));
  const ofDays = uniqueBy(
    [...candidates, ...matchEssencesWithText(query.text)],
    ({ date, content }) => date || `:${content.slice(0, KEY_LENGTH)}`,
  );
  return uniqueBy(
    ofDays,
    ({ matched_essence, content }) => matched_essence.trim().toLowerCase() || `:${content.slice(0, KEY_LENGTH)}`,
  ).slice(0, MAX_RELATED);
}

/** Without the newest days: the whole memory shows them anyway. */
export function matchEssencesWithText(text: string): RelatedMemory[] {
  const words = text.toLowerCase().replace(/\s+/g, ' ');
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
