/*
 * Runs the home list against a real DOM and the shared state, and checks what it draws. Before
 * each test, three conversations and two folders are put into the state, and a change is announced
 * so that the list redraws on the next frame. The tests then act through input events, clicks or
 * the functions that other code calls, and read sections, rows and the selection bar back from the
 * page. The list is started once, so what a test folds or opens stays for those after it.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { Conversation } from '../../state/records.ts';
import { enterPage, leavePage, showInitialState } from '../../state/view.ts';
import { openLayers } from '../../ui/layers.ts';
import { togglePin } from '../lifecycle/conversations.ts';
import { moveConversationsToCategory } from '../lifecycle/folders.ts';
import { startHomeList } from './home-list.ts';
import { select, toggleSelected } from './selection.ts';

// The list draws only while the page is narrow, so the layout has to say so.
vi.mock('../../base/layout.ts', () => ({ isNarrow: () => true }));
vi.stubGlobal('matchMedia', () => ({ matches: true }));

const list = document.getElementById('mobileConvList')!;
const search = document.getElementById('mobileConvSearch') as HTMLInputElement;
const row = (id: string) => list.querySelector<HTMLElement>(`[data-conv-id="${id}"]`)!;
const header = (name: string) =>
  [...list.querySelectorAll<HTMLElement>('.mm-sec-head')].find(({ textContent }) => textContent.includes(name))!;
const isFolded = (name: string) => header(name).getAttribute('aria-expanded') === 'false';
/** Each section with its titles. */
const sections = () =>
  [...list.querySelectorAll('.mm-sec')].map((section) =>
    [...section.querySelectorAll('strong')].map(({ textContent }) => textContent).join(),
  );
/**
 * Changes are drawn with a frame's delay, so tests wait for one before they read rows.
 */
const drawn = () => new Promise((done) => requestAnimationFrame(done));

const conversation = (id: string, title: string, rest: Partial<Conversation> = {}): Conversation => ({
  id,
  title,
  messages: [],
  ...rest,
});

beforeAll(() => {
  startHomeList();
  showInitialState();
});
beforeEach(async () => {
  // These cover a pinned conversation that also has a folder, one without a title whose folder
  // does not exist, and a plain one in a folder.
  state.conversations = [
    conversation('sea', '雾港 Two', { isPinned: true, categoryId: 'trips' }),
    conversation('rain', '', { categoryId: 'gone' }),
    conversation('hill', '山间', { categoryId: 'trips' }),
  ];
  // The order numbers run against the array order: 旅途 has to come before 工作.
  state.categories = [
    { id: 'work', name: '工作', order: 2 },
    { id: 'trips', name: '旅途', order: 1 },
  ];
  search.value = '';
  changes.conversations.call();
  await drawn();
});

// The words are trimmed and matched without regard to case, so " TWO " finds "雾港 Two". 旅途 is only
// a folder's name and finds nothing.
test.each([
  ['', ['置顶,雾港 Two', '未分类,新对话', '旅途,山间', '工作']],
  [' TWO ', ['置顶,雾港 Two']],
  ['旅途', []],
])('a search for "%s" goes by titles alone, and every conversation is in one section', (words, found) => {
  search.value = words;
  search.dispatchEvent(new Event('input'));
  expect([sections(), list.textContent.includes('没有找到')]).toEqual([found, found.length === 0]);
});

test('a row stays the same element in whatever section it comes', async () => {
  const before = row('hill');
  before.focus();
  togglePin('hill');
  await drawn();
  expect([sections()[0], row('hill'), document.activeElement]).toEqual(['置顶,雾港 Two,山间', before, before]);
});

test('a folded folder unfolds when a conversation is moved there', async () => {
  header('旅途').click();
  expect(isFolded('旅途')).toBe(true);
  // An ordinary redraw must leave the fold alone; only the move below opens it.
  changes.conversations.call();
  await drawn();
  expect(isFolded('旅途')).toBe(true);
  moveConversationsToCategory(['rain'], 'trips');
  await drawn();
  expect(isFolded('旅途')).toBe(false);
});

test('multi-select ends without its last conversation, whoever removes that, and with the home view', async () => {
  const isOpen = () => openLayers().some(({ element }) => element.id === 'mmConvSelBar');
  const counted = () => document.getElementById('mmConvSelBar')!.textContent;
  select('hill');
  await drawn();
  row('rain').click();
  expect([isOpen(), counted()]).toEqual([true, expect.stringContaining('已选 2 项')]);
  // The conversation goes without the selection being told; the change call alone has to bring the
  // count from 2 to 1.
  state.conversations = state.conversations.filter(({ id }) => id !== 'hill');
  changes.conversations.call();
  expect([isOpen(), counted()]).toEqual([true, expect.stringContaining('已选 1 项')]);
  toggleSelected('rain');
  expect(isOpen()).toBe(false);

  select('sea');
  enterPage('notes');
  expect(isOpen()).toBe(false);
  // Coming back home must not bring the ended selection back.
  leavePage();
  expect(isOpen()).toBe(false);
});
