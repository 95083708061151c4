/**
 * Finds diary entries that belong to the user's words: by the day that these name, by the prefetched hits, and by
 * keywords.
 */
import type { DiaryEntry } from '../../../common/memory.ts';
import { inOneLine } from '../../base/text.ts';
import { uniqueBy } from '../../base/unique.ts';
import type { RecallQuery } from '../../chat/services.ts';
import { state } from '../../state/app-state.ts';
import { timeAskedIn } from '../day-hint.ts';
import { getRecentDiary, MEMORY_DAYS } from '../entries.ts';
import { diaryEntriesOf, getPrefetchedMemoryItemHits } from '../item-search.ts';
import { asToldTo, personaOf } from '../personas.ts';
import { getPrefetchedMemoryRecall } from '../vectors/recall.ts';

const MAX_RELATED = 3;
/** Two entries are the same if their contents begin with the same characters, as many as this. */
const KEY_LENGTH = 40;
const STOP_ESSENCES = new Set('我你他她它的了是和在有');

interface RelatedMemory extends DiaryEntry {
  /** The keyword that the user's words contain; empty when the entry was found in another way. */
  matched_essence: string;
}

/**
 * Related diary entries, at most one of a day and one for each keyword. The newest `recentEntries` are left out: the
 * prompt has them anyway.
 */
export function getRelatedMemories(query: RecallQuery, recentEntries = MEMORY_DAYS): RelatedMemory[] {
  const speaker = personaOf(query.conversation);
  const recent = new Set(getRecentDiary(recentEntries).map(({ content }) => content));
  const hits = [
    ...diaryEntriesOf(getPrefetchedMemoryItemHits(query) ?? []),
    ...(getPrefetchedMemoryRecall(query) ?? []).flatMap(({ item }) => item.entry ?? []),
  ];
  const found = [...hits.map(withoutEssence), ...matchEssencesWithText(query.text)];
  // All entries of the time that the user names are related, those about the subject first.
  const time = timeAskedIn(query.text);
  const ofThen = [...found, ...state.memoryCore.diary.toReversed()].filter(({ date }) => time?.includes(date));
  const ofDays = uniqueBy(
    [...ofThen.map(withoutEssence), ...found].filter(({ content }) => !recent.has(content)),
    ({ date, content }) => date || `:${content.slice(0, KEY_LENGTH)}`,
  );
  return uniqueBy(
    ofDays,
    ({ matched_essence, content }) => matched_essence.trim().toLowerCase() || `:${content.slice(0, KEY_LENGTH)}`,
  )
    .slice(0, MAX_RELATED)
    .map((entry) => asToldTo(speaker, entry));
}

const withoutEssence = (entry: DiaryEntry): RelatedMemory => ({ ...entry, matched_essence: '' });

/** The diary entries of which the text contains a keyword, newest first. */
function matchEssencesWithText(text: string): RelatedMemory[] {
  const words = inOneLine(text).toLowerCase();
  return state.memoryCore.diary.toReversed().flatMap((entry) => {
    const matched = entry.essences.find((essence) => {
      const word = essence.trim().toLowerCase();
      return words.includes(word) && isTelling(word);
    });
    return matched ? { ...entry, matched_essence: matched } : [];
  });
}

/** Whether a keyword says enough. Short Latin words are part of many others. */
const isTelling = (word: string) => !STOP_ESSENCES.has(word) && !/^[\0-\x7f]{0,2}$/.test(word);
