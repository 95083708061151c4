import { afterEach, expect, test, vi } from 'vitest';
import { parts, serverReached } from '../platform/store/index.ts';
import { state } from './app-state.ts';
import { keepWhileSending, startGivingBack } from './sending.ts';
import { beginUnsent, forgetUnsent, keepUnsent, openUnsent, unsentIn } from './unsent.ts';

const stored = (key: string) => JSON.parse(localStorage.getItem(key) ?? '{}');
const picture = (length: number) => ({ dataUrl: 'x'.repeat(length), previewDataUrl: '', name: '' });

afterEach(() => {
  forgetUnsent(() => true);
  Object.assign(unsentIn(null), { text: '', picture: null });
  keepUnsent();
  expect(localStorage.length).toBe(0);
});

test('of many large pictures, the storage keeps the newest, and the page all', () => {
  for (const id of ['a', 'b', 'c']) {
    unsentIn(id).picture = picture(900_000);
    keepUnsent();
  }
  expect(Object.keys(stored('ostrel_unsent_pictures'))).toEqual(['b', 'c']);
  expect(unsentIn('a').picture).not.toBeNull();
});

test('what another tab has changed is taken, and what was changed here stays', () => {
  Object.assign(unsentIn('a'), { text: '山' });
  Object.assign(unsentIn('b'), { text: '海' });
  keepUnsent();
  unsentIn('b').text = '海边';
  localStorage.setItem('ostrel_unsent_words', JSON.stringify({ a: '山上', b: '海' }));
  dispatchEvent(Object.assign(new Event('storage'), { key: 'ostrel_unsent_words' }));
  expect([unsentIn('a').text, unsentIn('b').text]).toEqual(['山上', '海边']);
  keepUnsent();
  expect(stored('ostrel_unsent_words')).toEqual({ a: '山上', b: '海边' });
});

test('what comes late belongs to the conversation that has begun meanwhile, and to none that is deleted', () => {
  const late = openUnsent();
  beginUnsent('new');
  late.text = '刚才说的';
  keepUnsent();
  expect([stored('ostrel_unsent_words'), openUnsent().text]).toEqual([{ new: '刚才说的' }, '']);
  forgetUnsent((id) => id === 'new');
  late.text = '太晚了';
  keepUnsent();
  expect(stored('ostrel_unsent_words')).toEqual({});
});

test.each([
  ['was saved', ['m'], 'a', ''],
  ['wasn’t saved', [], 'a', '在吗\n再问'],
  ['was to begin a conversation', null, null, '在吗\n再问'],
])('after the page has ended, a message that %s', async (_, messages, home, expected) => {
  const sending = { conversationId: 'a', messageId: 'm', text: '在吗', picture: null };
  const said = messages?.map((id) => ({ id, role: 'user' as const, text: '', timestamp: '' }));
  state.conversations = said ? [{ id: 'a', messages: said }] : [];
  keepWhileSending(sending, () => {});
  const left = localStorage.getItem('ostrel_sending')!;
  await vi.waitFor(() => expect(localStorage.length).toBe(0));
  localStorage.setItem('ostrel_sending', left);
  if (expected) unsentIn(home).text = '再问';
  startGivingBack();
  await vi.waitFor(() => expect(localStorage.getItem('ostrel_sending')).toBeNull());
  expect(unsentIn(home).text).toBe(expected);
});

test('what another tab has sent since isn’t given back, nor asked for again', async () => {
  localStorage.setItem('ostrel_sending', JSON.stringify({ conversationId: 'a', messageId: 'm', text: '在吗' }));
  const refresh = vi.spyOn(parts, 'refresh');
  startGivingBack();
  localStorage.removeItem('ostrel_sending');
  await refresh.mock.results[0]!.value;
  serverReached.call(true);
  expect([refresh.mock.calls.length, unsentIn(null).text]).toEqual([1, '']);
});
