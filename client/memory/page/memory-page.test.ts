/*
 * Runs the whole memory page against the real DOM, with only the diary's cards and detail panel
 * replaced. Each test starts from the same small store: two conversations with three messages, one
 * diary entry for each, and one promise that belongs to none. The tests change `state`, call the
 * matching change signal and read the page back. Counts that depend on the messages arrive later,
 * so tests wait for them with `counted` before they look at the hot tier.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../../common/memory.ts';
import { CONVERSATIONS_KEY } from '../../../common/record-lists.ts';
import { cutHistory, emptyStore } from '../../../test/memory-store.ts';
import { message } from '../../../test/messages.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { loadConversations, saveConversations } from '../../state/conversations.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { enterPage, leavePage } from '../../state/view.ts';
import { byId } from '../../ui/elements.ts';
import { rememberMemoryConv } from '../tiers/config.ts';
import { openDiaryDetail } from './diary.ts';
import { startMemoryPage } from './index.ts';

// The spy lets a test see which entry a click opens. The bare card adds nothing but the content,
// which keeps the expected text of the diary view short.
vi.mock('./diary.ts', async () => {
  const { html } = await import('../../ui/template.ts');
  return { openDiaryDetail: vi.fn(), diaryCard: ({ content }: { content: string }) => html`<p>${content}</p>` };
});
const count = () => byId('memoryCount').textContent;
const counted = (text: string) => expect.poll(count).toBe(text);
const heads = () => [...document.querySelectorAll<HTMLElement>('#memoryBody .fold-head')];
const headTexts = () => heads().map((head) => head.textContent.replace(/\s+/g, ' ').trim());
const open = () => heads().map((head) => head.matches('[aria-expanded=true]'));
const cards = () => [...document.querySelectorAll<HTMLElement>('#memoryBody .card')];

const entry = (content: string, conversationId: string) => ({
  date: '2026年8月11日',
  content,
  essences: ['海'],
  conversationId,
  conversationTitle: '旧题',
  timestamp: '2026-08-11T12:00:00.000Z',
});

// Done once for all tests, as every call would add the listeners and subscriptions again.
beforeAll(() => {
  state.settings = freshSettings();
  startMemoryPage();
});

// An open memory page would go on counting after the tests' DOM is gone.
afterAll(leavePage);

beforeEach(async () => {
  // Entering resets the tiers only if the page was closed before.
  leavePage();
  emptyStore();
  state.settings.autoMemory = true;
  state.memoryCore = { ...emptyMemoryCore(), diary: [entry('看海', 'a'), entry('看山', 'b')], promise: ['看雪'] };
  state.conversations = [
    { id: 'a', title: '海边', botName: '小海', messages: [message('去哪', 'user'), message('<b>海边</b>', 'ai')] },
    { id: 'b', title: '山里', messages: [message('走吧', 'user')] },
  ];
  rememberMemoryConv('a');
  // The chosen tab outlives a test, because it is kept in a variable of the page's module. As the
  // page is closed here, the click only sets it and draws nothing.
  byId('memoryViewTiers').click();
  enterPage('memory');
});

test('the page shows the chosen conversation and what holds for all, and counts the rest after that', async () => {
  // Read before anything is awaited, so the counts are still placeholders.
  expect(count()).toBe('… / … 条记忆');
  expect(headTexts().slice(1)).toEqual([
    '🌤️温区 · 压缩记忆1 条 · 2 / 25万 tokens',
    '🌤️温区 · 压缩记忆1 条 · 2 / 25万 tokens',
  ]);
  // Shown are two messages, one diary entry and one promise of `a`, which makes 4. The message and
  // the diary entry of `b` bring the total to 6.
  await counted('4 / 6 条记忆');
  expect(headTexts()[0]).toBe('🔥热区 · 完整原文2 条 · 8 / 55万 tokens');
  state.settings.autoMemory = false;
  changes.settings.call();
  expect(headTexts()[1]).toBe('❄️冷区 · 长期归档1 条 · 2 tokens（向量库归档）');
});

test('the server counts the messages that the page doesn’t have', async () => {
  leavePage();
  const long = { id: 'b', title: '山里', messages: ['走吧', '好', '到了'].map((text) => message(text, 'user')) };
  state.conversations = [state.conversations[0]!, long];
  saveConversations();
  state.conversations = [];
  // The conversations are saved, the stored history of `b` is cut, and all is loaded again. From
  // then on the page itself no longer has all three messages of `b`.
  cutHistory(`${CONVERSATIONS_KEY}/b/messages`, 0);
  loadConversations();
  const answer = vi.fn(async () => Response.json({ ok: true, counts: { a: 1, b: 3 } }));
  // Only the first request fails; the later ones get the counts.
  answer.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  vi.stubGlobal('fetch', answer);
  enterPage('memory');
  await expect.poll(() => answer.mock.calls.length).toBe(1);
  changes.conversations.call();
  // Five messages, two diary entries and one promise make 8. The two messages of `a` come from the
  // page: the server's 1 for `a` would give 7.
  await counted('4 / 8 条记忆');
  changes.conversations.call();
  await counted('4 / 8 条记忆');
  // One failed request and one that succeeded. The last change asked for nothing, as the counts
  // were known by then.
  expect(answer).toHaveBeenCalledTimes(2);
  vi.unstubAllGlobals();
});

test('a tier opens in all groups at once, and stays open while the memory changes', async () => {
  await counted('4 / 6 条记忆');
  expect([open(), cards().length]).toEqual([[false, false, false], 0]);
  // The second and third headings are both of the warm tier, so one click opens the two of them
  // and shows two cards.
  heads()[1]!.click();
  expect([open(), cards().length]).toEqual([[false, true, true], 2]);
  const [first] = cards();
  first!.focus();
  state.memoryCore.diary = [...state.memoryCore.diary, { ...entry('看湖', 'a'), date: '2026年9月1日', timestamp: '' }];
  changes.memory.call();
  expect(cards().map((card) => card.querySelector('.memory-text')!.textContent)).toEqual(['看湖', '看海', '看雪']);
  // The focused card is still the same element, although the newer entry now stands before it.
  // Rebuilding the cards would have lost the focus.
  expect(document.activeElement).toBe(first);

  first!.click();
  // The entry handed over has an empty `timestamp` and a `toldUntil` of 0, unlike the one in the
  // store.
  expect(openDiaryDetail).toHaveBeenCalledWith({ ...entry('看海', 'a'), timestamp: '', toldUntil: 0 });
  leavePage();
  enterPage('memory');
  expect(open()).toEqual([false, false, false]);
});

test('messages stand there word for word, under the names of those who said them', async () => {
  await counted('4 / 6 条记忆');
  heads()[0]!.click();
  const said = cards().map((card) =>
    ['.memory-kind', '.memory-text'].map((part) => card.querySelector(part)!.textContent),
  );
  expect(said).toEqual([
    ['用户', '去哪'],
    ['小海', '<b>海边</b>'],
  ]);
});

test('the diary is that of the chosen conversation', () => {
  byId('memoryViewDiary').click();
  // The diary view counts without waiting, so no polling is needed. The heading is the present
  // title 海边, not the stored 旧题.
  expect([count(), byId('memoryBody').textContent.replace(/\s+/g, '')]).toEqual(['1 / 2 篇日记', '海边1条看海']);
  expect([byId('memoryViewTiers').ariaSelected, byId('memoryViewDiary').ariaSelected]).toEqual(['false', 'true']);
  state.memoryCore.diary = [];
  changes.memory.call();
  expect(byId('memoryEmpty').textContent).toContain('这段对话还没有日记。');
  expect(byId('memoryEmpty').matches('.hidden')).toBe(false);
});

test('without any conversation, the memories of deleted ones remain', async () => {
  state.conversations = [];
  changes.conversations.call();
  // Two diary entries and the promise remain, all of them warm. There are no messages left for the
  // hot tier.
  await counted('3 条记忆 · 🔥0 🌤️3 ❄️0');
  byId('memoryViewDiary').click();
  // Both entries store the same title but have different conversation ids, so they stay two
  // groups.
  expect(byId('memoryBody').textContent.replace(/\s+/g, '')).toBe('旧题1条看海旧题1条看山');
  // No change signal is needed here, as the click on the tab refreshes the view.
  state.memoryCore = emptyMemoryCore();
  byId('memoryViewTiers').click();
  await counted('0 条记忆 · 🔥0 🌤️0 ❄️0');
  expect(byId('memoryEmpty').textContent).toContain('还没有可分层的记忆，先和欧丝翠聊一段旅途吧。');
});
