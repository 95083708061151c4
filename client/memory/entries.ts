/** What all code that reads the memory needs: its newest diary entries, and its texts shortened for a prompt. */
import type { DiaryEntry } from '../../common/memory.ts';
import { cutEnd, inOneLine } from '../base/text.ts';
import { state } from '../state/app-state.ts';
import { sortedByDay } from './days.ts';

/** The number of diary entries in a whole memory. */
export const MEMORY_DAYS = 7;

/** The newest diary entries, newest first. */
export const getRecentDiary = (count = MEMORY_DAYS, { diary } = state.memoryCore): DiaryEntry[] =>
  sortedByDay(diary, 'newest').slice(0, count);

/** A memory in one line, cut where it is too long. */
export const cleanMemoryPromptText = (text: string, maxChars = 360): string => cutEnd(inOneLine(text), maxChars);
