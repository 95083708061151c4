/** Diary entries as cards, and one of them in full. */
import type { DiaryEntry } from '../../../common/memory.ts';
import { findConversation } from '../../state/app-state.ts';
import { elements } from '../../ui/elements.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, nothing, type TemplateResult } from '../../ui/template.ts';
import { diaryTime } from '../days.ts';

const CARD_ESSENCES = 6;

const panel = closablePanel(elements.diaryOverlay!, elements.diaryClose!);

/** The day of a diary entry, with the time of day where that is known. */
export function diaryDisplayDate(entry: DiaryEntry): string {
  const day = entry.date || '未标注日期';
  const time = diaryTime(entry);
  if (time === 0) return day;
  return `${day} · ${new Date(time).toLocaleTimeString('en-GB', { hour: '2-digit', minute: '2-digit' })}`;
}

/** The card of a diary entry. `groupTitle` stands for the title of a conversation that is gone. */
export const diaryCard = (entry: DiaryEntry, groupTitle: string): TemplateResult =>
  html`<button
    type="button"
    class="card diary-card"
    title="查看完整内容"
    @click=${() => openDiaryDetail(entry, groupTitle)}
  >
    <span class="card-head">${diaryDisplayDate(entry)}</span>
    <span class="memory-text">${entry.content}</span>
    ${chips(entry.essences.filter(Boolean).slice(0, CARD_ESSENCES))}
  </button>`;

export function openDiaryDetail(entry: DiaryEntry, fallbackTitle = '') {
  const { conversationId, conversationTitle, content, essences } = entry;
  const title = conversationId && (findConversation(conversationId)?.title || conversationTitle || fallbackTitle);
  elements.diaryMeta!.textContent = [title, diaryDisplayDate(entry)].filter(Boolean).join(' · ');
  draw(elements.diaryBody!, html`<div class="ruled">${content}</div>${chips(essences.filter(Boolean))}`);
  panel.open();
  elements.diaryBody!.scrollTop = 0;
}

const chips = (essences: readonly string[]) =>
  essences.length > 0
    ? html`<span class="card-foot">${essences.map((essence) => html`<span class="chip">${essence}</span>`)}</span>`
    : nothing;
