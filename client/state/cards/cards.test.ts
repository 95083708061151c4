/*
 * Runs the card functions against a store in memory and compares three things: the state, the
 * stored values and the list of written keys. Before each test, the cards "a" and "b" are loaded
 * with "b" as the current one, so that a fall back to the first card shows. Tests that count
 * writes empty `written` first or rely on a fresh load. The last table needs no store of its own:
 * it resolves a conversation's persona from the cards that are loaded.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { changeElsewhere, emptyStore, values, written } from '../../../test/memory-store.ts';
import { state } from '../app-state.ts';
import { changes } from '../changes.ts';
import type { CardEntry, Conversation } from '../records.ts';
import { conversationBotAvatar, conversationBotName, effectiveCardForConversation } from './binding.ts';
import { DEFAULT_CHARACTER_CARD } from './default-card.ts';
import { addCard, currentCard, deleteCard, editCard, loadCharacterCard, switchCard } from './index.ts';

const CARDS = 'ostrel_open_character_cards';
const CURRENT = 'ostrel_open_current_card';
/**
 * Holds one card as an object, whereas the list is an array.
 */
const SINGLE = 'ostrel_open_character_card';

const CONTENT = { title: '', worldSetting: '山城', characterPrompt: '守夜人', greeting: '来了' };
/**
 * The name defaults to the id, so lists of names can stand for lists of ids.
 */
const card = (id: string, name = id): CardEntry => ({ id, name, ...CONTENT });
const storedCards = () => JSON.parse(values.get(CARDS)!) as CardEntry[];
const names = () => state.characterCards.map(({ name }) => name);

/**
 * Replaces the store but not the state. The loader falls back to `state.characterCard` when the
 * list is empty, so tests of that case reset it themselves.
 */
function load(content: Record<string, unknown>) {
  emptyStore(content);
  loadCharacterCard();
}

beforeEach(() => {
  state.characterCard = { ...DEFAULT_CHARACTER_CARD };
  state.conversations = [];
  load({ [CARDS]: [card('a'), card('b')], [CURRENT]: 'b' });
});

/** After whatever happened, the persona in use is the current card, and what is stored is what is shown. */
function expectAllToAgree() {
  // `characterCard` has no id, so the current id is added to make it comparable with the whole
  // entry.
  expect({ ...state.characterCard, id: state.currentCardId }).toEqual(currentCard());
  expect(storedCards()).toEqual(state.characterCards);
  expect(values.get(CURRENT)).toBe(state.currentCardId);
}

// Each row gives the stored values, the names expected in the list, and the name of the persona in
// use.
test.each<[string, Record<string, unknown>, string[], string]>([
  ['nothing', {}, [DEFAULT_CHARACTER_CARD.name], DEFAULT_CHARACTER_CARD.name],
  ['a single card', { [SINGLE]: card('', 'old') }, ['old'], 'old'],
  ['a single card beside a list', { [SINGLE]: card('', 'old'), [CARDS]: [card('a')] }, ['a'], 'a'],
  [
    'only a retired card',
    { [CARDS]: [card('builtin_deepseek_whale')] },
    [DEFAULT_CHARACTER_CARD.name],
    DEFAULT_CHARACTER_CARD.name,
  ],
  ['a current card that is gone', { [CARDS]: [card('a'), card('b')], [CURRENT]: 'c' }, ['a', 'b'], 'a'],
  ['two cards under one id', { [CARDS]: [card('a'), card('a', 'b')] }, ['a', 'b'], 'a'],
  ['an unreadable list', { [CARDS]: '[{' }, [DEFAULT_CHARACTER_CARD.name], DEFAULT_CHARACTER_CARD.name],
])('a start with %s', (_, content, all, current) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const start = () => {
    // Stands for a reloaded page. Without it, an unreadable list would be replaced by the cards
    // still in the state.
    Object.assign(state, { characterCards: [], characterCard: { ...DEFAULT_CHARACTER_CARD } });
    written.length = 0;
    loadCharacterCard();
    return structuredClone(state.characterCards);
  };
  emptyStore(content);
  const cards = start();
  expect([names(), state.characterCard.name]).toEqual([all, current]);
  expect(values.has(SINGLE)).toBe(false);

  // The second start finds what the first one left. New ids were stored the first time, so they
  // stay the same and need no further write; a default card that was not stored gets the same
  // fixed id again.
  expect(start()).toEqual(cards);
  expect(written).toEqual([]);
});

// The ids are in order here, and only changed ids or a single card make the loader write.
test('a page that merely starts writes over nothing that the person does on another', () => {
  load({ [CARDS]: [{ ...card('a'), greeting: '' }], [CURRENT]: 'a' });
  expect(written).toEqual([]);

  // The server may be away, and only seem to have no cards.
  Object.assign(state, { characterCards: [], characterCard: { ...DEFAULT_CHARACTER_CARD } });
  load({});
  expect(written).toEqual([]);
  // The single card arrives while the list is still empty, so it becomes the first entry and is
  // now stored.
  changeElsewhere(SINGLE, card('', 'old'));
  expect(names()).toEqual(['old']);
  expectAllToAgree();
});

test('a single card that can not be read stays where it is', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  load({ [SINGLE]: '{', [CARDS]: [card('a')] });
  // An unreadable value is read as null, and the loader returns before it removes the key.
  expect(values.get(SINGLE)).toBe('{');
  expect(names()).toEqual(['a']);
});

test('a change on another device is taken over and not answered with a write', () => {
  written.length = 0;
  const told = vi.fn();
  const leave = changes.cards.add(told);
  // The new list lacks "a", but the current id "b" is still in it, so no id changes and nothing is
  // written back.
  changeElsewhere(CARDS, [{ ...card('b', 'renamed'), greeting: '' }]);
  leave();
  expect(state.characterCard).toMatchObject({ name: 'renamed', greeting: '' });
  expect(told).toHaveBeenCalledOnce();
  expect(written).toEqual([]);
});

test('another card becomes the current one', () => {
  // Neither call gets as far as writing: "b" is current already, and an empty id is refused.
  switchCard('b');
  switchCard('');
  expect(written).toEqual([]);
  switchCard('a');
  expect(state.currentCardId).toBe('a');
  expectAllToAgree();
});

test('a new card is a copy, or the default persona without title and greeting', () => {
  addCard('c', currentCard());
  // The copy takes its texts from "b", the current card, but gets its own name and a new id.
  expect(currentCard()).toEqual({ ...card('', 'c'), id: expect.stringMatching(/^card_/) });
  addCard('d');
  expect(currentCard()).toMatchObject({ ...DEFAULT_CHARACTER_CARD, name: 'd', title: '', greeting: '' });
  expect(names()).toEqual(['a', 'b', 'c', 'd']);
  expectAllToAgree();
});

test('an edit changes its own card, and brings back none that was deleted', () => {
  // The empty name is replaced by the placeholder, while the unknown id in the next call returns
  // before anything is written.
  editCard('a', { name: '', greeting: '早' });
  editCard('gone', { name: 'c' });
  expect(storedCards()).toEqual([{ ...card('a', '未命名'), greeting: '早' }, card('b')]);
  expectAllToAgree();
});

test('what the user takes out of the default persona stays out, also of a copy', () => {
  // Cuts from the heading of the preferences up to the heading of the conversation, which the
  // lookahead leaves in place. The cues for role play between them go too.
  const characterPrompt = DEFAULT_CHARACTER_CARD.characterPrompt.replace(/【欧丝翠的好恶与偏好】[^]*?(?=【面对面)/, '');
  load({ [CARDS]: [{ id: 'a', ...DEFAULT_CHARACTER_CARD, characterPrompt }], [CURRENT]: 'a' });
  // Loaded like this, the prompt looks like an older default, so the missing part is put back.
  expect(currentCard()!.characterPrompt).toBe(DEFAULT_CHARACTER_CARD.characterPrompt);

  // The same text as an edit is marked with `keepsPrompt` when it is stored. The copy loses that
  // mark in `cardContent`, but storing checks all cards and sets it again.
  editCard('a', { characterPrompt });
  addCard(DEFAULT_CHARACTER_CARD.name, currentCard());
  loadCharacterCard();
  expect(state.characterCards.map((entry) => entry.characterPrompt)).toEqual([characterPrompt, characterPrompt]);
});

test('conversations of a deleted card follow the current one, and the last card stays', () => {
  state.conversations = ['b', 'a', 'b'].map((cardId, index) => ({ id: `${index}`, messages: [], cardId }));
  written.length = 0;
  deleteCard('b');
  expect(state.conversations.map(({ cardId }) => cardId)).toEqual(['', 'a', '']);
  // Two conversations are released with a single write.
  expect(written.filter((key) => key === 'ostrel_open_conversations')).toHaveLength(1);
  // The deleted card was the current one, so the first that is left takes over.
  expect(state.currentCardId).toBe('a');
  expectAllToAgree();

  deleteCard('a');
  expect(names()).toEqual(['a']);
});

const FACE = 'data:image/gif;base64,AAAA';
// The current card is "b", so that name shows where a conversation falls back. A name of spaces is
// trimmed to nothing and counts as missing.
test.each<[string, Partial<Conversation>, string, string]>([
  ['its own card', { cardId: 'a' }, 'a', ''],
  ['a card that is gone', { cardId: 'c' }, 'b', ''],
  ['a name and a face of its own', { cardId: 'a', botName: ' 阿九 ', botAvatar: ` ${FACE}` }, '阿九', FACE],
  ['a foreign picture', { botName: ' ', botAvatar: 'https://example.com/a.png' }, 'b', ''],
  ['a drawing that could run scripts', { botAvatar: 'data:image/svg+xml;base64,AAAA' }, 'b', ''],
])('a conversation with %s', (_, members, name, avatar) => {
  const conversation = { id: 'x', messages: [], ...members };
  expect([conversationBotName(conversation), conversationBotAvatar(conversation)]).toEqual([name, avatar]);
  expect(effectiveCardForConversation(conversation).name).toBe(members.cardId === 'a' ? 'a' : 'b');
});
