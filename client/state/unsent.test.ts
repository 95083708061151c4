/*
 * Checks that what a user has written outlives its page, both the unsent texts and pictures and
 * the messages whose sending was cut short. Other tabs and ended pages are played by writing to
 * localStorage directly and then calling the module as a fresh page would. The module's maps live
 * as long as this test file, so each test must leave them and the storage empty for the next.
 * Timeouts are faked, and nothing is given back until a test moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cutHistory, emptyStore } from '../../test/memory-store.ts';
import { parts, serverReached } from '../platform/store/index.ts';
import { browserStorage } from '../platform/store/local.ts';
import { state } from './app-state.ts';
import { loadConversations } from './conversations.ts';
import { keepWhileSending, startGivingBack } from './sending.ts';
import { beginUnsent, forgetUnsent, keepUnsent, openUnsent, unsentIn } from './unsent.ts';

vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });

/**
 * A key that is absent reads as an empty object, so comparing with {} doesn't tell a removed
 * record from an empty one.
 */
const stored = (key: string) => JSON.parse(localStorage.getItem(key) ?? '{}');
const pictureOf = (dataUrl: string) => ({ dataUrls: [dataUrl], previewDataUrl: '', name: '' });

beforeEach(() => void (state.conversations = [{ id: 'a', messages: [] }]));

afterEach(() => {
  forgetUnsent(() => true);
  // forgetUnsent passes over the conversation that has yet to begin, so its object is emptied by
  // hand; otherwise its text would reach the next test.
  Object.assign(unsentIn(null), { text: '', picture: null });
  keepUnsent();
  expect(localStorage.length).toBe(0);
});

test('of many large pictures, the storage keeps the newest, and the page all', () => {
  for (const id of ['a', 'b', 'c']) {
    unsentIn(id).picture = pictureOf('x'.repeat(900_000));
    keepUnsent();
  }
  // Two pictures take about 1.8 million characters of the 1.9 million allowed; a third would make
  // 2.7 million, so the oldest, `a`, goes.
  expect(Object.keys(stored('ostrel_unsent_pictures'))).toEqual(['b', 'c']);
  expect(unsentIn('a').picture).not.toBeNull();
});

test('a text that the storage has no room for costs no other its place', () => {
  unsentIn('a').text = '山上冷吗';
  keepUnsent();
  // Alone this is over the 300,000 characters for texts. Dropping the oldest first would cost `a`
  // its place and still not make room.
  unsentIn('b').text = '海'.repeat(400_000);
  keepUnsent();
  expect(stored('ostrel_unsent_words')).toEqual({ a: '山上冷吗' });
});

test('what another tab has changed is taken, and what was changed here stays', () => {
  Object.assign(unsentIn('a'), { text: '山' });
  Object.assign(unsentIn('b'), { text: '海' });
  keepUnsent();
  unsentIn('b').text = '海边';
  localStorage.setItem('ostrel_unsent_words', JSON.stringify({ a: '山上', b: '海' }));
  // Browsers fire this event only in the other tabs, so the test sends it itself. `a` now differs
  // from what was last seen in the storage and is taken; `b` doesn't, so the edit made here stays.
  dispatchEvent(Object.assign(new Event('storage'), { key: 'ostrel_unsent_words' }));
  expect([unsentIn('a').text, unsentIn('b').text]).toEqual(['山上', '海边']);
  keepUnsent();
  expect(stored('ostrel_unsent_words')).toEqual({ a: '山上', b: '海边' });
});

test('what comes late belongs to the conversation that has begun meanwhile, and to none that is deleted', () => {
  const late = openUnsent();
  // The object itself moves to the new conversation, and a blank one takes its place. That is why
  // `late` still reaches the right text.
  beginUnsent('new');
  late.text = '刚才说的';
  keepUnsent();
  expect([stored('ostrel_unsent_words'), openUnsent().text]).toEqual([{ new: '刚才说的' }, '']);
  forgetUnsent((id) => id === 'new');
  // The map no longer holds this object, so a late change to it is never stored.
  late.text = '太晚了';
  keepUnsent();
  expect(stored('ostrel_unsent_words')).toEqual({});
});

const message = (messageId: string, text: string, withPicture = false) => ({
  conversationId: 'a',
  messageId,
  text,
  picture: withPicture ? pictureOf(text) : null,
});
const isSending = () => Object.keys(localStorage).some((key) => key.startsWith('ostrel_sending'));

/** Leaves the storage as a page does that ends before any of these messages is saved. */
async function endWhileSending(...messages: ReturnType<typeof message>[]) {
  for (const sent of messages) keepWhileSending(sent, () => {});
  // Copied before the timers run, because by then the records are gone, as the next check shows.
  // Putting them back gives the storage of a page that ended too early.
  const left = Object.entries(localStorage);
  await vi.advanceTimersByTimeAsync(0);
  expect(localStorage.length).toBe(0);
  for (const [key, text] of left) localStorage.setItem(key, text);
}

/** Gives other pages the time to answer that they are still sending. */
const untilGivenBack = () => vi.advanceTimersByTimeAsync(2000);

test.each([
  ['were saved', ['m', 'n'], 'a', ''],
  ['weren’t saved', [], 'a', '在吗\n忙吗\n再问'],
  ['were saved in part', ['m'], 'a', '忙吗\n再问'],
  ['were to begin a conversation', null, null, '在吗\n忙吗\n再问'],
])('after the page has ended, messages that %s', async (_, saved, home, expected) => {
  // With null there is no conversation at all, so the words go to the one that has yet to begin.
  const said = saved?.map((id) => ({ id, role: 'user' as const, text: '', timestamp: '' }));
  state.conversations = said ? [{ id: 'a', messages: said }] : [];
  await endWhileSending(message('m', '在吗'), message('n', '忙吗'));
  // Words given back go above what has been written since: with only `m` saved, 忙吗 comes before
  // 再问.
  if (expected) unsentIn(home).text = '再问';
  startGivingBack();
  // The user goes on before the server has answered.
  keepWhileSending(message('o', '你好'), () => {});
  await untilGivenBack();
  expect(isSending()).toBe(false);
  expect(unsentIn(home).text).toBe(expected);
});

test('a message that was saved isn’t given back, though much has come since and only the server has it', async () => {
  const since = Array.from({ length: 9 }, (_, at) => ({ id: `t${at}`, role: 'tool', text: '' }));
  emptyStore({
    ostrel_open_conversations: [{ id: 'a', messages: [{ id: 'm', role: 'user', text: '在吗' }, ...since] }],
  });
  // The page then starts without the whole history, so it can't tell from its own messages that
  // `m` was saved.
  cutHistory('ostrel_open_conversations/a/messages');
  state.conversations = [];
  loadConversations();
  await endWhileSending(message('m', '在吗'));
  // The line breaks before the page has what has come since.
  const load = vi.spyOn(parts, 'loadHistory').mockResolvedValue();
  startGivingBack();
  await untilGivenBack();
  // The load brought nothing, so it is still open whether `m` was saved: its record stays, and
  // nothing is given back yet.
  expect([isSending(), unsentIn('a').text]).toEqual([true, '']);
  load.mockRestore();
  startGivingBack();
  await untilGivenBack();
  expect(isSending()).toBe(false);
  expect(unsentIn('a').text).toBe('');
});

test('of messages with pictures, the composer is given one at a time', async () => {
  await endWhileSending(message('m', '山', true), message('n', '海', true));
  // The later message comes first. The composer holds one picture, so the other waits until it has
  // been emptied.
  for (const text of ['海', '山']) {
    startGivingBack();
    await untilGivenBack();
    expect(unsentIn('a')).toMatchObject({ text, picture: pictureOf(text) });
    Object.assign(unsentIn('a'), { text: '', picture: null });
  }
  expect(isSending()).toBe(false);
});

test('what the last page had given back, but not yet forgotten when it ended, is there once', async () => {
  await endWhileSending(message('m', '山', true));
  const left = localStorage.getItem('ostrel_sending_m')!;
  for (let page = 0; page < 2; page += 1) {
    // The second round finds the same record again, though its text already waits in the composer;
    // giving it back twice would double the words.
    localStorage.setItem('ostrel_sending_m', left);
    startGivingBack();
    await untilGivenBack();
    expect(isSending()).toBe(false);
  }
  expect(unsentIn('a')).toMatchObject({ text: '山', picture: pictureOf('山') });
});

test('where there is no room for the picture of a message that is being sent, its words are kept', async () => {
  // Taken before the spy replaces it, or the mock would call itself without end.
  const { setItem } = browserStorage;
  const full = vi.spyOn(browserStorage, 'setItem').mockImplementation((key, text) => {
    if (text.includes('dataUrl')) throw new DOMException('', 'QuotaExceededError');
    setItem(key, text);
  });
  await endWhileSending(message('m', '山', true));
  full.mockRestore();
  startGivingBack();
  await untilGivenBack();
  expect(isSending()).toBe(false);
  expect(unsentIn('a').text).toBe('山');
});

test('what another tab has sent since isn’t given back, nor asked for again', async () => {
  localStorage.setItem('ostrel_sending_m', JSON.stringify(message('m', '在吗')));
  const refresh = vi.spyOn(parts, 'refresh');
  startGivingBack();
  // The record vanishes while the refresh is under way, as when another tab has finished sending.
  localStorage.removeItem('ostrel_sending_m');
  await refresh.mock.results[0]!.value;
  serverReached.call(true);
  expect([refresh.mock.calls.length, unsentIn(null).text]).toEqual([1, '']);
});
