/*
 * Runs the cycle of a save: `changesTo` or `changesToText` compares a value with the stored parts
 * and returns a patch, and `put` applies it. The tests then check which keys the patch named and
 * whether `read` gives the value back. A direct `parts.put` plays another page that writes in
 * between.
 */
import { expect, test } from 'vitest';
import { changesTo, changesToText, Parts, partKey } from './parts.ts';
import type { StorePatch } from './protocol/store.ts';

const TALKS = 'ostrel_open_conversations';

/**
 * Computing a patch leaves the parts as they were, so it has to be applied here, or the next save
 * would name the same changes again. The returned keys lose the list's prefix, which keeps the
 * expectations short.
 */
function put(parts: Parts, patch: StorePatch): string[] {
  for (const [part, text] of Object.entries(patch)) parts.put(part, text);
  return Object.keys(patch).map((part) => part.replace(`${TALKS}/`, ''));
}

test.each([
  [
    'a list of records',
    TALKS,
    [
      { id: 'a/b%2F', title: '茶', messages: [{ id: 'm', text: '1 2' }, { id: '__proto__' }] },
      { id: 'b', count: -1, modelPair: null },
    ],
  ],
  ['records without ids', TALKS, [{ title: 'a' }, { title: 'b' }]],
  ['the same id twice', TALKS, [{ id: 'a', messages: [{ id: 'm' }, { id: 'm' }] }]],
  ['something else', TALKS, ['text', 5, null]],
  ['nothing', TALKS, []],
  ['a record', 'ostrel_open_settings', { ttsLang: 'japanese', list: [1], __proto__: null, '': { a: {} } }],
  ['a text that is no JSON', 'ostrel_open_settings', '{"half'],
  ['JSON with spaces', 'ostrel_open_settings', '{ "a": 1 }'],
  ['a value that stays whole', 'ostrel_theme', '1 dark'],
])('%s reads back to the letter', (_, key, value) => {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  const parts = new Parts();
  put(parts, changesToText(parts, key, text));
  // "1 dark" shows why `read` strips a leading number only from parts that have one above: taken
  // for a place, the "1 " would be lost.
  expect(parts.read(key)).toBe(text);
  expect(changesToText(parts, key, text)).toEqual({});
  put(parts, changesToText(parts, key, null));
  expect([...parts.keys()]).toEqual([]);
});

test('a change names what changed, wherever it is, and others keep their order', () => {
  const parts = new Parts();
  const message = (id: string) => ({ id, text: id });
  const talks = ['a', 'b', 'c'].map((id) => ({ id, title: id, messages: [message('1'), message('3')] }));
  const save = () => put(parts, changesTo(parts, TALKS, talks));
  save();

  talks[1]!.messages.push(message('4'));
  expect(save()).toEqual(['b/messages/4']);
  // Messages 1 and 3 have the places 0 and 1, so the new one gets 0.5 and neither neighbour is
  // written again.
  talks[1]!.messages.splice(1, 0, message('2'));
  expect(save()).toEqual(['b/messages/2']);
  // In front of the first record, the place is the negative of the present time, so the others
  // keep theirs.
  talks.unshift({ id: 'new', title: '', messages: [] });
  expect(save()).toEqual(['new', 'new/id', 'new/title', 'new/messages']);
  // A removed record of a list needs just its own key in the patch; applying the null also drops
  // everything below it.
  talks.splice(1, 1);
  expect(save()).toEqual(['a']);
  talks.push(talks.shift()!);
  save();
  talks.reverse();
  save();
  expect(parts.read(TALKS)).toBe(JSON.stringify(talks));
  // These go into a list that is stored but empty, so their places count up from the present time
  // instead of from 0.
  for (let at = 0; at < 60; at++) talks[0]!.messages.splice(1, 0, message(`between ${at}`));
  save();
  expect(parts.read(TALKS)).toBe(JSON.stringify(talks));
});

test('a message that a plug-in has put into the list twice costs no other one its id', () => {
  const parts = new Parts();
  const messages = [{ id: 'a' }, { id: 'b' }];
  const save = () => put(parts, changesTo(parts, TALKS, [{ id: 'talk', messages }]));
  save();
  messages.push(messages[0]!);
  expect(save()).toEqual([expect.stringMatching(/^talk\/messages\/record_/)]);
  // The page's list still holds the same object twice, so the duplicate is met again. Its new id
  // is made from its content and comes out the same, so nothing is written.
  expect(save()).toEqual([]);
});

test.each(['written', 'read'])('what a page has not read yet of a record that it has %s stays as it is', (how) => {
  const parts = new Parts();
  const talk = `${TALKS}/a`;
  const members = { id: 'a', title: 'old', pair: { model: 'old' } };
  put(parts, changesTo(parts, TALKS, [{ ...members, messages: [{ id: 'm' }] }]));
  const known = how === 'read' ? (parts.readRecord(talk, `${talk}/messages`) as typeof members) : members;
  // The getter fails the test when called, so a save has to recognize the unread member by its
  // descriptor alone, and must not take it for deleted either.
  const unread = Object.defineProperty(known, 'messages', { enumerable: true, get: () => expect.fail('was read') });
  const save = () => put(parts, changesTo(parts, TALKS, [unread]));
  expect(save()).toEqual([]);
  parts.put(`${talk}/title`, '"theirs"');
  expect(save()).toEqual(['a/title']);
  // Reading again restores the remembered copy that the writes before had dropped. The next line
  // changes a part two levels deeper, which must drop the copy of the whole record too.
  if (how === 'read') parts.readRecord(talk, `${talk}/messages`);
  parts.put(`${talk}/pair/model`, '"theirs"');
  expect(save()).toEqual(['a/pair/model']);
  unread.pair.model = 'new';
  expect(save()).toEqual(['a/pair/model']);
  expect(parts.get(partKey(`${talk}/messages`, 'm'))).toContain('{"id":"m"}');
});

test('a place that is too large for a number costs no record its text', () => {
  const favorites = 'ostrel_open_favorites';
  const parts = new Parts([
    [favorites, '[]'],
    [`${favorites}/a`, '-1e999 {"id":"a"}'],
    [`${favorites}/b`, '1e999 {"id":"b"}'],
  ]);
  // The places of "a" and "b" are clamped to the largest finite numbers. Nothing fits behind "b",
  // so "c" gets the same place, and the names decide the order.
  const list = ['a', 'b', 'c'].map((id) => ({ id, text: id }));
  put(parts, changesTo(parts, favorites, list));
  expect(parts.read(favorites)).toBe(JSON.stringify(list));
});

test.each<[string, (message: any) => void]>([
  ['a text', (message) => (message.text = 'b')],
  ['a new member', (message) => (message.more = 1)],
  ['a member that is gone', (message) => delete message.text],
  ['another name', (message) => delete Object.assign(message, { words: 'a' }).text],
  ['something deep inside', (message) => (message.trace.steps[1].done = false)],
  ['a list in place of a record', (message) => (message.trace.empty = [])],
  ['a date in place of a record', (message) => (message.trace.empty = new Date(0))],
])('of a record that was read, the next save finds %s', (_, change) => {
  const parts = new Parts();
  const trace = { steps: [{ done: true }, { done: true }], empty: {} };
  const stored = ['1', '2', '3'].map((id) => ({ id, text: 'a', trace }));
  put(parts, changesTo(parts, TALKS, [{ id: 'talk', messages: stored }]));
  const messages = parts.below(`${TALKS}/talk/messages`).map((part) => parts.readRecord(part));
  const save = () => put(parts, changesTo(parts, TALKS, [{ id: 'talk', messages }]));
  expect(save()).toEqual([]);
  change(messages[1]);
  // Messages are the last level taken apart, so even a change deep inside one rewrites that
  // message as a whole, and no other.
  expect(save()).toEqual(['talk/messages/2']);
  expect(save()).toEqual([]);
  expect(parts.read(`${TALKS}/talk/messages`)).toBe(JSON.stringify(messages));
});

test('a record that was read is compared with what another page has written since', () => {
  const parts = new Parts();
  const messages = [{ id: '1', text: 'a' }];
  put(parts, changesTo(parts, TALKS, [{ id: 'talk', messages }]));
  const part = `${TALKS}/talk/messages/1`;
  const read = parts.readRecord(part);
  parts.put(part, '0 {"id":"1","text":"b"}');
  // The foreign write drops the remembered copy. Otherwise the unchanged record would match it,
  // and the save would miss that the stored text is now "b".
  expect(changesTo(parts, TALKS, [{ id: 'talk', messages: [read] }])).toEqual({ [part]: '0 {"id":"1","text":"a"}' });
});
