/*
 * Checks how conversations, folders and favourites get from `state` to the store and back, with an
 * in-memory store underneath. A test either saves through `state` and loads again, or lays out the
 * stored data directly with `emptyStore` and `putPart`. Afterwards `values` shows the stored text
 * by key, and `written` the keys that a save has touched. Several tests empty
 * `state.conversations` before they load, because `readList` hands the conversations in memory to
 * the reader, and what they hold could hide what was really read.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { changeElsewhere, cutHistory, emptyStore, parts, putPart, values, written } from '../../test/memory-store.ts';
import { generateId } from '../base/ids.ts';
import { PICTURE_NOTE } from '../../common/pictures-in-text.ts';
import { state } from './app-state.ts';
import { historyEnd, lastMessage, loadHistory, messagesHere } from './conversation-records.ts';
import { lastOpenConversation, loadConversations, loadFavorites, saveConversations } from './conversations.ts';
import type { ChatMessage, Conversation } from './records.ts';
import { keepUnsent, unsentIn } from './unsent.ts';
import { setCurrentConversation, showConversationList } from './view.ts';

const KEYS = {
  conversations: 'ostrel_open_conversations',
  categories: 'ostrel_open_categories',
  favorites: 'ostrel_open_favorites',
};

/**
 * The text repeats the id, so a list of ids can stand for a whole history: `['a',
 * 'b'].map(message)` is what a history of a and b must equal.
 */
const message = (id: string): ChatMessage => ({ id, role: 'user', text: id, timestamp: '12:00' });
const conversation = (id: string, messageIds: string[], more: Partial<Conversation> = {}): Conversation => ({
  id,
  messages: messageIds.map(message),
  ...more,
});

beforeEach(() => {
  // The fields are replaced on the one `state` object that all modules import; a new object would
  // not reach them.
  Object.assign(state, { conversations: [], categories: [], favorites: [], currentConversationId: null });
  emptyStore();
});

test('another device changes what it changed, and a running turn keeps its records', () => {
  state.conversations = [conversation('gone', ['a']), conversation('turn', ['a', 'b'], { isPinned: true })];
  saveConversations();
  // A running turn holds on to such objects, so the test keeps this one to compare identities
  // later.
  const [, inTurn] = state.conversations as [Conversation, Conversation];
  const elsewhere = [conversation('new', ['c']), conversation('turn', ['a', 'b', 'theirs'], { title: 'named' })];
  const question = message('question');
  inTurn.messages.push(question);
  saveConversations();

  // Seen from this page, the other device has deleted `gone`, added `new`, named `turn` and
  // unpinned it, put `theirs` before the question and edited the question.
  changeElsewhere(KEYS.conversations, [
    elsewhere[0],
    { ...elsewhere[1], messages: [...elsewhere[1]!.messages, { ...question, text: 'edited' }] },
  ]);
  expect(question.text).toBe('edited');
  expect(state.conversations).toEqual([
    elsewhere[0],
    { ...elsewhere[1], messages: [...elsewhere[1]!.messages, question] },
  ]);
  // Equal content isn't enough here: a turn that writes to a replaced object would change
  // something that `state` no longer shows.
  expect(state.conversations[1]).toBe(inTurn);
  expect(inTurn.messages[3]).toBe(question);

  changeElsewhere(KEYS.conversations, []);
  expect(state.conversations).toEqual([]);
});

test('a message that a plug-in has stored without an id holds up no change from another device', () => {
  state.conversations = [conversation('talk', ['a'])];
  saveConversations();
  const { messages } = state.conversations[0]!;
  const { id: _none, ...own } = message('own');
  messages.push(own as ChatMessage);
  // The text goes into the store directly, so the message without an id is there just as it is in
  // memory, and the other device's list below builds on it.
  values.set(KEYS.conversations, JSON.stringify(state.conversations));
  const stored = JSON.parse(values.get(KEYS.conversations)!);
  stored[0].messages.push(message('theirs'));
  changeElsewhere(KEYS.conversations, stored);
  const shown = state.conversations[0]!.messages;
  expect(shown.map(({ text }) => text)).toEqual(['a', 'own', 'theirs']);
  // Without an id to match by, the message must still be recognised as the same object, neither
  // copied nor doubled.
  expect(shown[1]).toBe(own);
});

test('only what changed is written, and a history is read when somebody asks for it', () => {
  state.conversations = [conversation('long', ['a', 'b']), conversation('other', ['c'])];
  saveConversations();
  state.conversations = [];
  loadConversations();
  const [long] = state.conversations as [Conversation];
  // The descriptor is inspected because reading `long.messages` would itself call the getter. A
  // getter that is still there means that the load has not read the history.
  expect(Object.getOwnPropertyDescriptor(long, 'messages')?.get).toBeTypeOf('function');
  expect(lastMessage(long, () => true)).toEqual(message('b'));
  // `written` is an imported binding and can't be reassigned, so it is emptied in place. From here
  // on it holds only what the next save writes.
  written.length = 0;
  saveConversations();
  expect(written).toEqual([]);
  // This first access to `messages` reads the history, and the push must land in the list that the
  // next save looks at.
  long.messages.push(message('new'));
  saveConversations();
  expect(values.get(KEYS.conversations)).toBe(
    JSON.stringify([conversation('long', ['a', 'b', 'new']), conversation('other', ['c'])]),
  );
});

test('earlier messages come in front of those that were read, and no save before or after deletes them', async () => {
  state.conversations = [conversation('long', ['a', 'b', 'c', 'd'])];
  saveConversations();
  cutHistory(`${KEYS.conversations}/long/messages`);
  state.conversations = [];
  loadConversations();
  const [long] = state.conversations as [Conversation];
  // Three messages are asked for, but only two come: the cut has left the later half, c and d, and
  // `historyEnd` doesn't wait for the rest.
  expect(historyEnd(long, 3)).toEqual([message('c'), message('d')]);
  const messages = messagesHere(long);
  const [, last] = messages;
  // This deletes c while a and b aren't here. The save has to tell the two cases apart: c goes
  // from the store, a and b stay.
  messages.shift();
  messages.push(message('new'));
  saveConversations();

  expect(await loadHistory(long)).toEqual(['a', 'b', 'd', 'new'].map(message));
  // The earlier messages are put into the array that callers already hold, so d moves from index 0
  // to index 2 and remains the same object.
  expect(messages[2]).toBe(last);
  // This time a new array replaces the old one, as code that filters does. Once the history is
  // complete, a message missing from it counts as deleted.
  long.messages = messages.filter((each) => each !== last);
  saveConversations();
  expect(values.get(KEYS.conversations)).toBe(JSON.stringify([conversation('long', ['a', 'b', 'new'])]));
});

test('pictures that arrive bring back no message that is being deleted', () => {
  const picture = 'data:image/png;base64,AAAA';
  state.conversations = [conversation('long', ['a', 'b'])];
  saveConversations();
  state.conversations = [];
  loadConversations();
  const messages = messagesHere(state.conversations[0]!);
  // The deletion of a is not saved yet, so the store still has that message when the picture for b
  // arrives.
  messages.shift();
  const part = `${KEYS.conversations}/long/messages/b`;
  putPart(part, `1 ${JSON.stringify({ ...message('b'), imageDataUrl: picture })}`);
  // The event is raised by hand: nothing earlier has come, and only the part of b is completed.
  // Taking in the whole stored list here would bring a back.
  parts.historiesArrived.call(new Map([[`${KEYS.conversations}/long/messages`, { earlier: [], completed: [part] }]]));
  expect(messages).toEqual([{ ...message('b'), imageDataUrl: picture }]);
});

test('an early message that another page changes keeps its place when those around it arrive', async () => {
  state.conversations = [conversation('long', ['a', 'b', 'c', 'd'])];
  saveConversations();
  const list = `${KEYS.conversations}/long/messages`;
  // The text of a is kept before the cut, so that it can be put back alone further down.
  const stored = parts.read(`${list}/a`);
  cutHistory(list);
  state.conversations = [];
  loadConversations();
  const [long] = state.conversations as [Conversation];
  expect(messagesHere(long)).toHaveLength(2);
  // Now a is here while b is still missing, which leaves a gap before c and d. When b arrives, it
  // has to go between a and c.
  putPart(`${list}/a`, `0 ${stored}`);
  parts.changed.call([`${list}/a`]);
  expect(await loadHistory(long)).toEqual(['a', 'b', 'c', 'd'].map(message));
});

test('a plug-in’s copy of a conversation, made without the server, has all messages once that is back', () => {
  state.conversations = [conversation('long', ['a', 'b', 'c', 'd'])];
  saveConversations();
  cutHistory(`${KEYS.conversations}/long/messages`);
  state.conversations = [];
  loadConversations();
  // With this call doing nothing, the earlier messages can't be fetched at once, as when the
  // server is out of reach.
  const away = vi.spyOn(parts, 'loadHistoryNow').mockImplementation(() => {});
  // The spread reads `messages` through its getter, so the copy gets a plain list with only c and
  // d and no sign that more exist.
  state.conversations = state.conversations.map((each) => ({ ...each }));
  const [copy] = state.conversations as [Conversation];
  expect(copy.messages).toHaveLength(2);
  copy.messages.push(message('new'));
  // This save sees a list without a and b, which must not be taken for their deletion.
  saveConversations();
  away.mockRestore();
  // No other call comes between the restore and this read, so reading the list has to be enough to
  // make it whole.
  expect(copy.messages).toEqual(['a', 'b', 'c', 'd', 'new'].map(message));
});

test('damage to one message or member costs no other, and nothing more with the next save', () => {
  const damaged = [conversation('a', ['1', '2', '3'], { title: '雾港' })];
  emptyStore({ [KEYS.conversations]: damaged });
  // The JSON breaks off in the middle. The message keeps its place and its id, and the raw text is
  // shown as its text.
  putPart(`${KEYS.conversations}/a/messages/2`, '1 {"id":"2","te');
  putPart(`${KEYS.conversations}/a/id`, null);
  putPart(`${KEYS.conversations}/a/botName`, '7');
  putPart(`${KEYS.conversations}/a/botAvatar`, '{}');
  // Each member is repaired by itself: the missing `page` becomes empty, the number 5 becomes
  // text, and a `done` that is no list becomes an empty one.
  putPart(`${KEYS.conversations}/a/underWay`, '{"messageId":"1","doing":5,"done":"abc"}');
  loadConversations();
  const [talk] = state.conversations as [Conversation];
  expect(talk).toMatchObject({
    id: 'a',
    title: '雾港',
    botName: '7',
    botAvatar: '',
    underWay: { messageId: '1', page: '', doing: '5', done: [] },
    messages: [message('1'), { id: '2', text: '{"id":"2","te' }, message('3')],
  });
  // The damaged message counts as a message for the save too; if it were skipped, the store would
  // be left with two.
  saveConversations();
  expect(JSON.parse(values.get(KEYS.conversations)!)[0].messages).toHaveLength(3);
});

test('the last open conversation comes back at the start, and no other device moves the user out of it', () => {
  emptyStore({ [KEYS.conversations]: [conversation('a', []), conversation('b', [])], ostrel_open_current_conv: 'b' });
  loadConversations();
  expect(state.currentConversationId).toBe('b');

  // The store now names a, but a change of the folders only runs `readCategories`, which leaves
  // the open conversation alone.
  values.set('ostrel_open_current_conv', 'a');
  changeElsewhere(KEYS.categories, [{ id: 'folder' }]);
  expect(state).toMatchObject({ currentConversationId: 'b', categories: [{ id: 'folder' }] });

  // `findConversation` has no match for this id, so `loadConversations` keeps the current one
  // instead of closing it.
  values.set('ostrel_open_current_conv', 'gone');
  loadConversations();
  expect(state.currentConversationId).toBe('b');
});

test('outside of any conversation, the user has the last open one in mind, else the newest with messages', () => {
  expect(lastOpenConversation()).toBeNull();
  const used = (id: string, day: number) => conversation(id, ['a'], { updatedAt: `2026-08-0${day}T12:00:00Z` });
  // The empty conversation is the newest by date, yet b wins, since those without messages count
  // only if no others exist.
  state.conversations = [conversation('empty', [], { updatedAt: '2026-08-09T12:00:00Z' }), used('a', 1), used('b', 2)];
  expect(lastOpenConversation()?.id).toBe('b');
  setCurrentConversation('a');
  // Showing the list clears the current id but not the stored one, and that is where a is found
  // again.
  showConversationList();
  expect([state.currentConversationId, lastOpenConversation()?.id]).toEqual([null, 'a']);
  state.conversations = state.conversations.filter(({ id }) => id !== 'a');
  expect(lastOpenConversation()?.id).toBe('b');
});

test('a page forgets what was written in deleted conversations, but not in those that it can’t know yet', async () => {
  // The fake clock has to start before `generateId`, so that the time in the id and the later
  // `Date.now()` come from the same clock.
  vi.useFakeTimers();
  const begun = generateId();
  for (const id of ['deleted', begun]) unsentIn(id).text = '先写着';
  keepUnsent();
  // Neither id belongs to a loaded conversation. Once `whenLoaded` resolves, words are dropped
  // only for ids older than a minute, so the fresh one is spared: another tab may have begun it.
  loadConversations();
  // Without a connection, it hears of none.
  await vi.advanceTimersByTimeAsync(600_000);
  vi.useRealTimers();
  expect(JSON.parse(localStorage.getItem('ostrel_unsent_words')!)).toEqual({ [begun]: '先写着' });
});

// The numbers are the conversations, folders and favourites left after loading. An absent list
// empties what is in memory. An unreadable one keeps conversations and folders, while favourites
// start empty.
test.each([
  ['absent', undefined, [0, 0, 0]],
  ['no JSON', '[{', [1, 1, 0]],
  ['no list', '{}', [1, 1, 0]],
])('a stored list that is %s', (_, text, left) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  state.conversations = [conversation('a', [])];
  state.categories = [{ id: 'folder' }];
  state.favorites = [{ id: 'f', type: 'message', text: 'a' }];
  // For the absent case the text is undefined, and no key is set at all.
  if (text) for (const key of Object.values(KEYS)) values.set(key, text);
  loadConversations();
  loadFavorites();
  expect([state.conversations, state.categories, state.favorites].map(({ length }) => length)).toEqual(left);
});

test('screens find nothing but records, and every conversation with a list of messages', () => {
  // This message has its text under `content` and has no id; the reader must move the text to
  // `text`.
  const { text: content, id: _, ...older } = message('old');
  const list = [null, 'text', { id: 'a' }, { id: 'b', messages: [null, { ...older, content }] }];
  emptyStore(Object.fromEntries(Object.values(KEYS).map((key) => [key, list])));
  loadConversations();
  loadFavorites();
  expect(state.conversations).toMatchObject([conversation('a', []), { id: 'b', messages: [{ text: content }] }]);
  // `slice(2)` leaves out null and the bare string, the two entries that `isRecord` filters away.
  expect([state.categories, state.favorites]).toEqual([list.slice(2), list.slice(2)]);
});

test('times and places in a list that can’t be read are empty, since one alone would stop the page', () => {
  // Its `toString` is a number, not a function, so turning this object into text throws a
  // TypeError. Unlike a function, the number survives being stored as JSON.
  const none = { toString: 1 };
  emptyStore({
    [KEYS.conversations]: [{ id: 'a', updatedAt: none, messages: [{ ...message('m'), timestamp: none }] }],
    [KEYS.categories]: [{ id: 'folder', order: none }],
  });
  loadConversations();
  expect(state.conversations).toEqual([
    { ...conversation('a', []), updatedAt: '', messages: [{ ...message('m'), timestamp: '' }] },
  ]);
  expect(state.categories).toEqual([{ id: 'folder', order: 0 }]);
});

test('folders and favourites without ids are told apart, and stay the same ones at each start', () => {
  const folder = { name: '雾港' };
  const quote = { type: 'quote', text: '难过不必讲道理' };
  const load = () => {
    // Every call starts from a fresh store, so equal ids can't come from something that the first
    // load has saved; they must follow from the list itself.
    emptyStore({ [KEYS.categories]: [folder, { name: '星海' }, folder], [KEYS.favorites]: [quote, quote] });
    loadConversations();
    loadFavorites();
    return [...state.categories, ...state.favorites].map(({ id }) => id);
  };
  const ids = load();
  // Two folders and both quotes are exact doubles, and still all five ids differ and none is
  // empty.
  expect([new Set(ids).size, ids.every(Boolean)]).toEqual([5, true]);
  expect(load()).toEqual(ids);
  expect(state.categories).toMatchObject([folder, { name: '星海' }, folder]);
});

test('a message without an id gets one that no other has, and the same at each start', () => {
  const ids = () => {
    emptyStore({ [KEYS.conversations]: [conversation('a', ['1', '', '2', '2', '2'])] });
    state.conversations = [];
    loadConversations();
    return state.conversations[0]!.messages.map(({ id }) => id);
  };
  // The first holders of 1 and 2 keep their ids. The empty id and the two later doubles of 2 need
  // new ones.
  const [first, , third, ...others] = ids();
  expect([first, third, new Set(ids()).size]).toEqual(['1', '2', 5]);
  expect(ids().slice(3)).toEqual(others);
});

test('an unchanged list is not written again', () => {
  const stored = { ...message('m'), imageDataUrl: 'small' };
  state.conversations = [{ id: 'a', messages: [stored] }];
  saveConversations();
  expect(JSON.parse(values.get(KEYS.conversations)!)).toEqual([{ id: 'a', messages: [stored] }]);
  loadConversations();
  saveConversations();
  // The one entry is from the first save. Loading the list and saving it again adds none.
  expect(written).toEqual([KEYS.conversations]);
});

test('a picture that an earlier version has kept in a reply is gone when it is read, and with the next save', () => {
  const picture = `看：![猫](data:image/png;base64,${'iVBO'.repeat(50_000)})`;
  // Only the first message qualifies: the second is the user's own, and the third is a hidden
  // reply, so both keep the full text.
  const stored = [
    { ...message('drawn'), role: 'ai', text: picture },
    { ...message('pasted'), text: picture },
    { ...message('read'), role: 'ai', hidden: true, text: picture },
  ];
  emptyStore({
    [KEYS.conversations]: [
      { id: 'a', messages: stored },
      { id: 'b', messages: stored },
    ],
  });
  loadConversations();
  // Only the messages of conversation a are read here. Those of b stay untouched, which matters
  // for the save below.
  const [drawn, ...others] = state.conversations[0]!.messages;
  expect(drawn!.text).toBe(`看：${PICTURE_NOTE}`);
  expect(others).toEqual(stored.slice(1));
  saveConversations();
  const [opened, other] = JSON.parse(values.get(KEYS.conversations)!);
  // The save stores the shortened text for a, but b keeps its picture, since its history was never
  // read.
  expect([opened.messages[0].text, other.messages[0].text]).toEqual([drawn!.text, picture]);
});

test('a long history is decoded in several tasks, and takes in what changes meanwhile', async () => {
  const ids = Array.from({ length: 9000 }, (_, at) => `m${at}`);
  emptyStore({ [KEYS.conversations]: [conversation('long', ids)] });
  loadConversations();
  const [long] = state.conversations as [Conversation];
  // The promise isn't awaited yet, so that the change below arrives while the history is still
  // being decoded.
  const whole = loadHistory(long);
  await Promise.resolve();
  const [first, , ...others] = conversation('long', ids).messages;
  // The other device edits m0 and leaves out m1, so 8999 of the 9000 messages remain and m2
  // follows the edited one.
  changeElsewhere(KEYS.conversations, [{ id: 'long', messages: [{ ...first, text: 'edited' }, ...others] }]);
  const messages = await whole;
  expect(messages).toHaveLength(8999);
  expect(messages.slice(0, 2).map(({ text }) => text)).toEqual(['edited', 'm2']);
  // The list handed to the caller must be the conversation's own, or later pushes to it would be
  // lost.
  expect(long.messages).toBe(messages);
});
