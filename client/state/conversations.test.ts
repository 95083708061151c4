import { beforeEach, expect, test, vi } from 'vitest';
import { changeElsewhere, emptyStore, values, written } from '../../test/memory-store.ts';
import { startMultiDeviceSync } from '../platform/multi-device-sync.ts';
import { state } from './app-state.ts';
import { holdMessage, loadConversations, loadFavorites, saveConversations } from './conversations.ts';
import type { ChatMessage, Conversation } from './records.ts';

vi.mock('../platform/store/index.ts', () => import('../../test/memory-store.ts'));

const KEYS = {
  conversations: 'ostrel_open_conversations',
  categories: 'ostrel_open_categories',
  favorites: 'ostrel_open_favorites',
};

startMultiDeviceSync();

const message = (id: string): ChatMessage => ({ id, role: 'user', text: id, timestamp: '12:00' });
const conversation = (id: string, messageIds: string[], more: Partial<Conversation> = {}): Conversation => ({
  id,
  messages: messageIds.map(message),
  ...more,
});

beforeEach(() => {
  Object.assign(state, { conversations: [], categories: [], favorites: [], currentConversationId: null });
  emptyStore();
});

test('a running turn keeps its records when another device changes the list', () => {
  state.conversations = [conversation('old', ['a']), conversation('turn', ['a', 'b'], { isPinned: true })];
  const inTurn = state.conversations[1]!;
  const question = message('question');
  const answer = message('answer');
  inTurn.messages.push(question, answer);
  const releases = [answer, question].map((held) => holdMessage('turn', held));

  changeElsewhere(KEYS.conversations, [conversation('turn', ['a', 'b', 'theirs'], { title: 'new' }), conversation('other', [])]);
  expect(state.conversations.map(({ id }) => id)).toEqual(['turn', 'other']);
  expect(state.conversations[0]).toBe(inTurn);
  expect(inTurn).toEqual({ ...conversation('turn', ['a', 'b', 'question', 'answer', 'theirs']), title: 'new' });

  // Also when the message itself has come back from the store.
  changeElsewhere(KEYS.conversations, state.conversations);
  expect(inTurn.messages[2]).toBe(question);

  // Not what the user took out here.
  inTurn.messages = inTurn.messages.filter((other) => other !== answer);
  changeElsewhere(KEYS.conversations, [conversation('turn', ['b'])]);
  expect(inTurn.messages.map(({ id }) => id)).toEqual(['b', 'question']);

  for (const release of releases) release();
  changeElsewhere(KEYS.conversations, [conversation('turn', ['b'])]);
  expect(inTurn.messages.map(({ id }) => id)).toEqual(['b']);
});

test('a conversation that was deleted elsewhere is gone, whatever a turn holds', () => {
  state.conversations = [conversation('turn', ['question'])];
  const release = holdMessage('turn', state.conversations[0]!.messages[0]!);
  changeElsewhere(KEYS.conversations, []);
  expect(state.conversations).toEqual([]);
  release();
});

test('the last open conversation comes back at the start, and no other device moves the user out of it', () => {
  emptyStore({ [KEYS.conversations]: [conversation('a', []), conversation('b', [])], ostrel_open_current_conv: 'b' });
  loadConversations();
  expect(state.currentConversationId).toBe('b');

  values.set('ostrel_open_current_conv', 'a');
  changeElsewhere(KEYS.categories, [{ id: 'folder' }]);
  expect(state).toMatchObject({ currentConversationId: 'b', categories: [{ id: 'folder' }] });

  values.set('ostrel_open_current_conv', 'gone');
  loadConversations();
  expect(state.currentConversationId).toBe('b');
});

test.each([
  ['absent', undefined, [0, 0, 0]],
  ['no JSON', '[{', [1, 1, 0]],
  ['no list', '{}', [1, 1, 0]],
])('a stored list that is %s', (_, text, left) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  state.conversations = [conversation('a', [])];
  state.categories = [{ id: 'folder' }];
  state.favorites = [{ id: 'f', type: 'message', text: 'a' }];
  if (text) for (const key of Object.values(KEYS)) values.set(key, text);
  loadConversations();
  loadFavorites();
  expect([state.conversations, state.categories, state.favorites].map(({ length }) => length)).toEqual(left);
});

test('screens find nothing but records, and every conversation with a list of messages', () => {
  const { text: content, id, ...older } = message('b_0');
  const list = [null, 'text', { id: 'a' }, { id: 'b', messages: [null, { ...older, content }] }];
  emptyStore(Object.fromEntries(Object.values(KEYS).map((key) => [key, list])));
  loadConversations();
  loadFavorites();
  expect(state.conversations).toMatchObject([conversation('a', []), { id: 'b', messages: [{ id, text: content }] }]);
  expect([state.categories, state.favorites]).toEqual([list.slice(2), list.slice(2)]);
});

test('pictures in full size are never stored, and an unchanged list is not written again', () => {
  const stored = { ...message('m'), imageDataUrl: 'small' };
  state.conversations = [{ id: 'a', messages: [{ ...stored, imageRequestDataUrl: 'large' }] }];
  saveConversations();
  expect(JSON.parse(values.get(KEYS.conversations)!)).toEqual([{ id: 'a', messages: [stored] }]);
  loadConversations();
  saveConversations();
  expect(written).toEqual([KEYS.conversations]);
});
