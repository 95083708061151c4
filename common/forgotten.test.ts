import { expect, test } from 'vitest';
import { finderOf, forgottenAt, withoutNamed } from './forgotten.ts';
import { memoryBaseOf, mergeMemoryCore } from './memory-merge.ts';
import { type DiaryEntry, emptyMemoryCore, type MemoryCore } from './memory.ts';

const forgotten = forgottenAt(['陆明', 'Tom'], 5);
const names = (text: string) => finderOf(forgotten)(text).length > 0;
const day = (content: string, essences: string[] = []): DiaryEntry => ({
  date: '8月1日',
  content,
  essences,
  conversationId: 'c',
  conversationTitle: '',
  timestamp: '',
});

test.each([
  ['早上陆明来了，她哭了。中午我们吃了面！', '中午我们吃了面！'],
  ['我们看了海；她说起陆明；', '我们看了海'],
  ['她说：“陆明又来了。”我抱住了她。', '我抱住了她。'],
  ['她见了tom。我们买了tomato。', '我们买了tomato。'],
  ['她想忘了陆明', undefined],
])('of the day "%s" stays "%s"', (content, left) => {
  expect(withoutNamed(day(content, ['陆明的信', '面']), names)).toEqual(left ? day(left, ['面']) : null);
});

const memory = (lists: Partial<MemoryCore>): MemoryCore => ({ ...emptyMemoryCore(), ...lists });
const BEFORE = memory({ preference: ['用户养猫', '用户的前任是陆明'], diary: [day('早上陆明来了。中午我们吃了面。')] });
const AFTER = memory({ preference: ['用户养猫'], diary: [day('中午我们吃了面。')], forgotten: { ...forgotten } });

test('a device that hasn’t heard of the wish doesn’t bring back what was forgotten', () => {
  const offline = memory({
    preference: ['用户养猫', '用户和陆明分手了', '用户爱喝茶'],
    plan: [{ date: '周五', content: '用户去见陆明' }],
    diary: [day('早上陆明来了。中午我们吃了面。晚上我们看了海。')],
  });
  const merged = { ...AFTER, preference: ['用户养猫', '用户爱喝茶'], diary: [day('中午我们吃了面。晚上我们看了海。')] };
  expect(mergeMemoryCore(memoryBaseOf(BEFORE), offline, AFTER)).toEqual(merged);
  // The wish was said on the device that was offline.
  expect(mergeMemoryCore(memoryBaseOf(BEFORE), AFTER, offline)).toEqual(merged);
  // A backup from before the wish.
  expect(mergeMemoryCore(new Map(), BEFORE, AFTER)).toEqual(AFTER);
  expect(JSON.stringify(merged)).not.toContain('陆明');
});

test('an old wish that arrives late deletes nothing of whom a later day names', () => {
  const again = { ...day('她和陆明订婚了。'), date: '2026年12月20日' };
  const now = memory({ preference: ['用户的未婚夫是陆明'], diary: [again] });
  // The wish was noted on an old phone, and lies in a backup.
  for (const [mine, theirs] of [
    [AFTER, now],
    [now, AFTER],
  ] as const)
    expect(mergeMemoryCore(memoryBaseOf(BEFORE), mine, theirs)).toMatchObject({
      preference: expect.arrayContaining(now.preference),
      diary: expect.arrayContaining([again]),
    });
});

test('a page that is still open doesn’t undo a restored backup from before the wish', () => {
  expect(mergeMemoryCore(memoryBaseOf(AFTER), AFTER, BEFORE)).toEqual(BEFORE);
});

test('what is known again stays so, and the wishes of two devices are joined', () => {
  const again = { ...AFTER, preference: ['用户和陆明和好了'] };
  expect(mergeMemoryCore(new Map(), emptyMemoryCore(), again)).toEqual(again);
  const elsewhere = memory({ forgotten: { ...forgottenAt(['考研'], 7) } });
  expect(mergeMemoryCore(new Map(), elsewhere, again).forgotten).toEqual({ ...forgotten, ...elsewhere.forgotten });
});
