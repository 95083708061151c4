/** Diary entries as cards, and one of them in full. */
import type { DiaryEntry } from '../../../common/memory.ts';
import { html, type TemplateResult } from '../../ui/template.ts';

/** `groupTitle` stands for the title of a conversation that is gone. */
export const diaryCard = (_entry: DiaryEntry, _groupTitle: string): TemplateResult => html``;

export function openDiaryDetail(_entry: DiaryEntry, _fallbackTitle = '') {}
