/*
 * Drives the sidebar's list through the page elements and reads the result from its rows. The
 * first test starts the list and the later ones go on using it, so they can't run without it. They
 * replace the conversations in the shared state, announce or load them, and then poll, because
 * rows and previews may appear later than the change.
 */
import { expect, test, vi } from 'vitest';
import { CONVERSATIONS_KEY } from '../../../common/record-lists.ts';
import { cutHistory, parts } from '../../../test/memory-store.ts';
import { message } from '../../../test/messages.ts';
import { holdToolReply } from '../../chat/turn/tool-replies.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { loadConversations, saveConversations } from '../../state/conversations.ts';
import { elements } from '../../ui/elements.ts';
import { togglePin } from '../lifecycle/conversations.ts';
import { startFolderList } from './folder-list.ts';

vi.mock('../../base/layout.ts', () => ({ isNarrow: () => false }));

const list = elements.folderList!;
/**
 * Queries anew on each call, so that polling sees rows that have been added since.
 */
const rows = () => list.querySelectorAll<HTMLElement>('[data-conv-id]');
/**
 * `detail` is the browser's count of clicks in quick succession: 1 for a single click, 2 for the
 * second of a double click.
 */
const click = (target: Element, detail: number) =>
  target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }));
const row = (id: string) => list.querySelector<HTMLElement>(`[data-conv-id="${id}"]`);

test('many conversations come in slices, and each row stays the same element', async () => {
  state.conversations = Array.from({ length: 60 }, (_, at) => ({ id: `c${at}`, title: `第${at}段`, messages: [] }));
  state.currentConversationId = 'c50';
  startFolderList();
  // Directly after the start only some rows may exist; the others are awaited below.
  expect(rows().length).toBeLessThan(60);
  await expect.poll(() => rows().length).toBe(60);
  // Screen readers ignore a row without a cell, wherever it is.
  expect([...rows()].filter((each) => !each.querySelector('[role="gridcell"]'))).toEqual([]);
  // Tab leads to the open conversation, even though its row was drawn late.
  expect([...list.querySelectorAll<HTMLElement>('[tabindex="0"]')]).toEqual([row('c50')]);

  // The element itself is kept, to show that pinning moves it from the last place to the first. A
  // newly made row would fail the comparison and lose the focus.
  const last = row('c59')!;
  last.focus();
  togglePin('c59');
  await expect.poll(() => rows()[0]).toBe(last);
  expect(document.activeElement).toBe(last);

  const search = elements.sidebarSearchInput as HTMLInputElement;
  search.value = '第5';
  search.dispatchEvent(new Event('input'));
  // '第5' occurs in '第5段' and in '第50段' to '第59段', which makes eleven rows. They are sorted because
  // the pinned 'c59' comes first in the list.
  expect([...rows()].map(({ dataset }) => dataset.convId).toSorted()).toEqual([
    'c5',
    ...Array.from({ length: 10 }, (_, at) => `c5${at}`),
  ]);
});

test('a reply that the history doesn’t show yet isn’t read here either', async () => {
  const said = { id: 'said', role: 'user', text: '在吗', timestamp: '' } as const;
  const reply = { id: 'reply', role: 'ai', text: '我在。', timestamp: '' } as const;
  holdToolReply({ conversationId: 'c0', messageId: 'said' }, 'reply', false);
  state.conversations = [{ id: 'c0', title: '', messages: [said, reply] }];
  // The field still holds '第5' from the test before, which this conversation with an empty title
  // wouldn't match.
  (elements.sidebarSearchInput as HTMLInputElement).value = '';
  changes.conversations.call();
  await expect.poll(() => row('c0')?.querySelector('.conv-preview')?.textContent).toBe('在吗');
});

test('what was said last comes with the row, also from behind the steps of a task', async () => {
  // The only visible message comes first, so the preview has to look past two hidden ones to find
  // it.
  const said = [
    message('早', 'user'),
    message('结果', 'tool', { hidden: true }),
    message('步骤', 'tool', { hidden: true }),
  ];
  state.conversations = [
    { id: 'far', messages: said },
    { id: 'empty', messages: [] },
  ];
  saveConversations();
  state.conversations = [];
  cutHistory(`${CONVERSATIONS_KEY}/far/messages`, 0);
  const preview = (id: string) => row(id)?.querySelector('.conv-preview')?.textContent;
  const answer = Promise.withResolvers<void>();
  const load = parts.loadHistory;
  // The real loading still happens, but only after `answer` resolves, which gives time to check
  // the row in between.
  vi.spyOn(parts, 'loadHistory').mockImplementation((list) => answer.promise.then(() => load(list)));
  loadConversations();
  await expect.poll(() => preview('empty')).toBe('还没有消息');
  // While the history is on its way the preview stays blank. It must not claim that there are no
  // messages, as the row of the empty conversation rightly does.
  expect(preview('far')).toBe('');
  answer.resolve();
  await expect.poll(() => preview('far')).toBe('早');
  vi.restoreAllMocks();
});

test('a finger that taps a row twice opens it, and doesn’t press what shows in it from then on', async () => {
  state.conversations = [{ id: 'sea', title: '', messages: [] }];
  changes.conversations.call();
  await expect.poll(() => row('sea')?.querySelector('[data-action="star"]')).toBeTruthy();
  const star = () => row('sea')!.querySelector<HTMLElement>('[data-action="star"]')!;
  state.currentConversationId = null;
  click(row('sea')!.querySelector('.conv-time')!, 1);
  // The second tap lands on the star but counts as part of the double tap, so it must not star the
  // conversation. The separate click further down does.
  click(star(), 2);
  expect([state.currentConversationId, state.conversations[0]!.isStarred]).toEqual(['sea', undefined]);
  click(star(), 1);
  expect(state.conversations[0]!.isStarred).toBe(true);
});

test('a double click begins one conversation', () => {
  const before = state.conversations.length;
  // The second click carries a `detail` of 2 and must not create another conversation.
  for (const detail of [1, 2]) click(elements.newConversationBtn!, detail);
  expect(state.conversations.length - before).toBe(1);
});
