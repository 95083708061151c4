/*
 * Covers how a diary entry is dated, shown as a card and shown in full. The dates are checked on
 * `diaryDisplayDate` directly; the other tests go through the real overlay elements and read back
 * its heading and body.
 */
import { expect, test } from 'vitest';
import type { DiaryEntry } from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { elements } from '../../ui/elements.ts';
import { draw } from '../../ui/template.ts';
import { diaryCard, diaryDisplayDate, openDiaryDetail } from './diary.ts';

const entry = (known: Partial<DiaryEntry>): DiaryEntry => ({
  date: '2025年3月5日',
  content: '',
  essences: [],
  conversationId: null,
  conversationTitle: '',
  timestamp: '',
  ...known,
});

/**
 * Built from local time, as the display uses local time too. The expected 14:05 therefore holds in
 * whatever time zone the tests run.
 */
const AT_TWO = new Date(2025, 2, 5, 14, 5).toISOString();

// `toldUntil` wins over `timestamp`: the entry written on the 6th shows 14:05, the time until
// which it tells. A timestamp without a time of day, or with an impossible one, leaves the day
// alone.
test.each([
  [{ timestamp: AT_TWO }, '2025年3月5日 · 14:05'],
  [{ timestamp: new Date(2025, 2, 5, 0, 7).toISOString() }, '2025年3月5日 · 00:07'],
  [{}, '2025年3月5日'],
  // Written the day after.
  [{ timestamp: '2025-03-06T09:30:00Z', toldUntil: Date.parse(AT_TWO) }, '2025年3月5日 · 14:05'],
  [{ timestamp: '2025年3月5日' }, '2025年3月5日'],
  [{ timestamp: '2025-03-05' }, '2025年3月5日'],
  [{ timestamp: '2025-03-05T99:99' }, '2025年3月5日'],
  [{ date: '' }, '未标注日期'],
])('%o is dated %s', (known, date) => {
  expect(diaryDisplayDate(entry(known))).toBe(date);
});

test('a card shows six keywords and opens the entry, which shows all of it as text', () => {
  // The string is spread into seven single characters. That makes nine keywords and an empty one:
  // the card stops at six, the full entry shows all nine.
  const essences = ['灯塔', '', ...'一二三四五六七', '<i>书</i>'];
  const content = '<b>雾</b>\n\n  散了';
  const box = document.createElement('div');
  draw(box, diaryCard(entry({ content, essences, conversationId: 'gone' }), '雾港'));
  expect(box.querySelectorAll('.chip')).toHaveLength(6);
  expect(box.querySelector('b')).toBeNull();

  box.querySelector('button')!.click();
  expect(elements.diaryOverlay!.classList).not.toContain('hidden');
  // No conversation has the id `gone` and the entry stores no title, so the title of the group
  // that the card was given steps in.
  expect(elements.diaryMeta!.textContent).toBe('雾港 · 2025年3月5日');
  expect(elements.diaryBody!.firstElementChild!.textContent).toBe(content);
  expect([...elements.diaryBody!.querySelectorAll('.chip')].map((chip) => chip.textContent)).toEqual(
    essences.filter(Boolean),
  );
});

test.each([
  [
    'the title that its conversation has now',
    { conversationId: 'c', conversationTitle: '旧名' },
    '新名 · 2025年3月5日',
  ],
  ['the title of that time', { conversationId: 'gone', conversationTitle: '旧名' }, '旧名 · 2025年3月5日'],
  ['no title', { conversationId: 'gone' }, '2025年3月5日'],
  ['no title without a conversation', { conversationTitle: '旧名' }, '2025年3月5日'],
])('an entry in full names %s', (_, known, meta) => {
  // Only `c` exists, so an entry of `gone` has to fall back on its stored title. Without a
  // conversation id, even a stored title is ignored.
  state.conversations = [{ id: 'c', title: '新名', messages: [] }];
  openDiaryDetail(entry(known));
  expect(elements.diaryMeta!.textContent).toBe(meta);
});
