/** The diary of the chosen conversation, or of all deleted ones when none is left to choose. */
import { type DiaryEntry, memoryCoreEntryId } from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { conversationTitle } from '../../state/conversation-records.ts';
import type { Conversation } from '../../state/records.ts';
import { html, repeat } from '../../ui/template.ts';
import { diaryTimestamp } from '../tiers/memory-tiers.ts';
import { cardList } from './card-list.ts';
import { diaryCard } from './diary.ts';

/** Automatic memories are off at first, and whoever waits for a diary would wait in vain. */
const OFF_HINT = '想让她自己记，先到「设置 → 能力」打开「记忆日记」。';

/**
 * One section of the page. `id` is the id of the conversation, or an empty string for the entries
 * that have none.
 */
interface DiaryGroup {
  id: string;
  title: string;
  entries: DiaryEntry[];
}

/**
 * `refresh` sets both variables and `content` only reads them, so `refresh` has to run first
 * whenever the memory or the choice changes.
 */
let chosen: Conversation | null = null;
let groups: DiaryGroup[] = [];

/**
 * Filtering makes a new array, so sorting leaves the order in `state.memoryCore.diary` alone. As
 * the entries are sorted before they are grouped, the groups stand in the order of their newest
 * entries: a (5th), b (4th), a (3rd) become a with two entries, then b with one.
 */
function refresh(conversation: Conversation | null) {
  chosen = conversation;
  const entries = state.memoryCore.diary
    .filter(({ conversationId }) => !chosen || conversationId === chosen.id)
    .sort((one, other) => diaryTimestamp(other) - diaryTimestamp(one));
  groups = [];
  for (const entry of entries) {
    const id = entry.conversationId ?? '';
    const group = groups.find((known) => known.id === id);
    if (group) group.entries.push(entry);
    else groups.push({ id, title: titleOf(entry), entries: [entry] });
  }
}

/**
 * Called for the first entry of a group only. Without a chosen conversation, the newest entry thus
 * names the whole group.
 */
function titleOf({ conversationId, conversationTitle: titleThen }: DiaryEntry): string {
  if (chosen) return conversationTitle(chosen);
  return titleThen || (conversationId ? '已删除的对话' : '未归属的片段');
}

/**
 * Can be called repeatedly after one `refresh`. The `entries` arrays stay the same until the next
 * one, which lets `cardList` skip the cards it has drawn.
 */
function content() {
  const all = state.memoryCore.diary.length;
  const shown = groups.reduce((sum, { entries }) => sum + entries.length, 0);
  return {
    count: chosen ? `${shown} / ${all} 篇日记` : `${all} 篇日记`,
    emptyIcon: html`<span class="glyph glyph-diary">📖</span>`,
    emptyText: describeEmpty(),
    isEmpty: shown === 0,
    groups: repeat(
      groups,
      ({ id }) => id,
      ({ id, title, entries }) =>
        html`<section class="memory-group">
          <div class="memory-group-head">
            <h3 class="t-title truncate">${title}</h3>
            <span class="chip tier-warm">${entries.length} 条</span>
          </div>
          ${cardList(`diary/${id}`, entries, idOf, (entry) => diaryCard(entry, title))}
        </section>`,
    ),
  };
}

/**
 * Worked out even when there are entries; the page then hides it. When the chosen conversation has
 * no diary, it isn't in `withDiary`, so `other` is a different one.
 */
function describeEmpty(): string {
  const none = chosen ? '这段对话还没有日记。' : '还没有日记，和欧丝翠聊天或整理记忆后会出现在这里。';
  const withDiary = new Set(state.memoryCore.diary.map(({ conversationId }) => conversationId));
  const other = state.conversations.find(({ id }) => withDiary.has(id));
  if (other) return `${none}「${conversationTitle(other)}」有，点上面的对话名换过去看。`;
  return state.settings.autoMemory ? none : none + OFF_HINT;
}

const idOf = (entry: DiaryEntry) => memoryCoreEntryId('diary', entry);

export const diaryView = { refresh, content };
