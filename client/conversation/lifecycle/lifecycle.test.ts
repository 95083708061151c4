/*
 * Checks what deleting, leaving, creating and filing conversations does to the shared state, the
 * values kept in the browser and the view. Each test starts from an emptied store and the same
 * conversations, folders and favourites, because the tests change those lists in place. Deletion
 * is tested on both sides of the page's start, since the memory hears of it only after `wholePage`
 * resolves.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyStore, values } from '../../../test/memory-store.ts';
import { provideMemory } from '../../../test/services.ts';
import { beginStart, wholePage } from '../../base/start.ts';
import { activeReplyAborts } from '../../chat/turn/turn.ts';
import { state } from '../../state/app-state.ts';
import type { Conversation, Favorite } from '../../state/records.ts';
import { enterPage, leaveConversation, switchConversation, view } from '../../state/view.ts';
import { createConversation, removeConversations } from './conversations.ts';
import { foldersOf, moveConversationsToCategory, removeCategory, UNFILED } from './folders.ts';

vi.mock('../../base/layout.ts', () => ({ isNarrow: () => false }));

const conversation = (id: string, categoryId: string | null = null): Conversation => ({ id, categoryId, messages: [] });
const favorite = (id: string, conversationId?: string): Favorite => ({
  id,
  type: conversationId ? 'message' : 'quote',
  text: '',
  conversationId,
});

beforeEach(() => {
  emptyStore();
  // Only 'a' lies in a folder that exists. The empty id of 'b' and the id 'gone' match no folder,
  // so both count as unfiled.
  state.conversations = [conversation('a', 'f'), conversation('b', ''), conversation('c', 'gone')];
  // 'f' stands second and has no order, which counts as 0, so it sorts before 'g' with 5.
  state.categories = [
    { id: 'g', name: '后', order: 5 },
    { id: 'f', name: '先' },
  ];
  state.favorites = [favorite('1', 'a'), favorite('2', 'b'), favorite('3')];
});

test('what belongs to a deleted conversation goes with it, without waiting for the memory', async () => {
  // This promise never settles, so the test would hang if the deletion waited for it.
  const { forgetConversations } = provideMemory({ forgetConversations: vi.fn(() => new Promise<void>(() => {})) });
  const [running, other] = [new AbortController(), new AbortController()];
  // The keys join a conversation and a message with a colon. 'ab' begins with 'a' too, so matching
  // without the colon would stop the wrong reply.
  activeReplyAborts.set('a:m', running).set('ab:m', other);
  switchConversation('a');
  enterPage('notes');

  removeConversations(new Set(['a']));
  expect(JSON.parse(values.get('ostrel_open_conversations')!)).toHaveLength(2);
  expect(state.favorites.map(({ id }) => id)).toEqual(['2', '3']);
  expect([running.signal.aborted, other.signal.aborted]).toEqual([true, false]);
  // The page over the conversation stays open.
  expect([state.currentConversationId, values.get('ostrel_open_current_conv'), view.page, view.chat]).toEqual([
    null,
    undefined,
    'notes',
    'home',
  ]);
  await wholePage();
  expect(forgetConversations).toHaveBeenCalledExactlyOnceWith(new Set(['a']));
});

test('the diary of a conversation goes with it, also when that is deleted before the memory has started', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  // The start stays pending, so the memory is provided only after the deletion. It must be looked
  // up when the page is whole, not when the conversation is deleted.
  void beginStart(() => promise);
  removeConversations(new Set(['a']));
  const { forgetConversations } = provideMemory({ forgetConversations: vi.fn(async () => {}) });
  resolve();
  await wholePage();
  expect(forgetConversations).toHaveBeenCalledExactlyOnceWith(new Set(['a']));
});

test('a conversation that is gone leaves the one open that another device has brought', () => {
  switchConversation('a');
  // The stored id now differs from the open one, so leaving 'a' must not remove it.
  values.set('ostrel_open_current_conv', 'b');
  leaveConversation();
  expect([state.currentConversationId, values.get('ostrel_open_current_conv')]).toEqual([null, 'b']);
});

test('every conversation lies in exactly one folder, also when its own is gone', () => {
  const shelves = () =>
    foldersOf(state.conversations).map(({ id, conversations }) => [id, ...conversations.map((one) => one.id)].join());
  expect(shelves()).toEqual([`${UNFILED},b,c`, 'f,a', 'g']);
  // 'nobody' matches no conversation and is passed over.
  moveConversationsToCategory(['b', 'c', 'nobody'], 'g');
  moveConversationsToCategory(['a'], UNFILED);
  expect(shelves()).toEqual([`${UNFILED},a`, 'f', 'g,b,c']);
  // The released conversations appear in the order of the whole list, not in the order of the
  // moves.
  removeCategory('g');
  expect(shelves()).toEqual([`${UNFILED},a,b,c`, 'f']);
});

test('a new conversation is the open one and waits on the home view for its first words', () => {
  switchConversation('a');
  const { id } = createConversation('f');
  expect([state.conversations[0]!.id, state.currentConversationId, values.get('ostrel_open_current_conv')]).toEqual([
    id,
    id,
    id,
  ]);
  expect([view.chat, state.conversations[0]!.categoryId]).toEqual(['home', 'f']);
});
