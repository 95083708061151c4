import { CARDS_KEY, CURRENT_CARD_KEY, FIRST_CARD_ID, SINGLE_CARD_KEY } from '../../../common/record-lists.ts';
import { isRecord } from '../../base/json.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { Store } from '../../platform/store/index.ts';
import { state } from '../app-state.ts';
import { changes } from '../changes.ts';
import { releaseConversations } from '../conversations.ts';
import type { CardEntry, CharacterCard } from '../records.ts';
import { readStored, writeStored } from '../stored.ts';
import { DEFAULT_CHARACTER_CARD } from './default-card.ts';
import { newCardId, normalizeCardList, normalizeCharacterCard, upgradeDefaultCharacterPrompt } from './normalize.ts';

/** Ids of cards that were built into older versions. A device that still runs one may store them again. */
const RETIRED_BUILTIN_CARD_IDS = ['builtin_deepseek_whale'];

/** The current card, or the first one if that is gone. */
export function currentCard(): CardEntry | null {
  return state.characterCards.find(({ id }) => id === state.currentCardId) ?? state.characterCards[0] ?? null;
}

/** A copy of the card without its id; by default of the default persona. */
export function cardContent(card?: CharacterCard | null): CharacterCard {
  const { name, title, worldSetting, characterPrompt, greeting } = card ?? DEFAULT_CHARACTER_CARD;
  return { name, title, worldSetting, characterPrompt, greeting };
}

function persistCharacterCards() {
  followCurrentCard();
  // All were brought up to date when they were loaded, so whatever looks old now was written by the user.
  for (const card of state.characterCards)
    if (upgradeDefaultCharacterPrompt(card) !== card.characterPrompt) card.keepsPrompt = true;
  writeStored(CARDS_KEY, state.characterCards);
  writeStored(CURRENT_CARD_KEY, state.currentCardId);
  changes.cards.call();
}

/** Keeps `currentCardId` and `characterCard` consistent with the list. */
function followCurrentCard() {
  const current = currentCard();
  state.currentCardId = current?.id ?? '';
  state.characterCard = cardContent(current);
}

/** Reads the cards, and migrates the single card of an older version. */
export function loadCharacterCard() {
  const single = readStored(SINGLE_CARD_KEY, isRecord, { absent: null, unreadable: null });
  if (single) state.characterCard = normalizeCharacterCard(single);
  loadCharacterCards();
  if (!single) return;
  persistCharacterCards();
  Store.removeItem(SINGLE_CARD_KEY);
}

/**
 * Reads the list of cards. An empty list gets the persona in use as its first card. Normalised cards are only saved if
 * an id had to change: a page that starts must not overwrite what the user is typing on another device.
 */
function loadCharacterCards() {
  const stored = readStored(CARDS_KEY, Array.isArray, { absent: [], unreadable: state.characterCards });
  const cards = stored.filter((card) => !RETIRED_BUILTIN_CARD_IDS.includes(card?.id));
  const currentId = Store.getItem(CURRENT_CARD_KEY) ?? '';
  state.characterCards = normalizeCardList(cards.length > 0 ? cards : [{ id: FIRST_CARD_ID, ...state.characterCard }]);
  state.currentCardId = currentId;
  followCurrentCard();

  const hasNewIds =
    state.currentCardId !== currentId || cards.some((card, index) => card?.id !== state.characterCards[index]?.id);
  if (cards.length > 0 && hasNewIds) persistCharacterCards();
  else changes.cards.call();
}

whenChangedElsewhere([CARDS_KEY, CURRENT_CARD_KEY, SINGLE_CARD_KEY], loadCharacterCard);

// Another device may replace the list at any time, so all changes go by a card's id.

export const UNNAMED = '未命名';

export function switchCard(id: string) {
  if (!id || id === state.currentCardId) return;
  state.currentCardId = id;
  persistCharacterCards();
}

/** Adds a card and makes it the current one: a copy of `original`, or the default persona without title and greeting. */
export function addCard(name: string, original?: CharacterCard | null) {
  const content = original ? cardContent(original) : { ...cardContent(), title: '', greeting: '' };
  const card = { id: newCardId(), ...content, name };
  state.characterCards.push(card);
  state.currentCardId = card.id;
  persistCharacterCards();
}

/** Changes the texts of a card. A card that was deleted meanwhile stays deleted. */
export function editCard(id: string, texts: Partial<CharacterCard>) {
  const card = state.characterCards.find((entry) => entry.id === id);
  if (!card) return;
  Object.assign(card, texts);
  card.name ||= UNNAMED;
  persistCharacterCards();
}

/** Deletes a card, except for the last one. */
export function deleteCard(id: string) {
  if (state.characterCards.length === 1) return;
  state.characterCards = state.characterCards.filter((card) => card.id !== id);
  persistCharacterCards();
  // Conversations with this card follow the current card again.
  releaseConversations(({ cardId }) => cardId === id, { cardId: '' });
}
