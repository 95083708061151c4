import { isRecord } from '../../base/json.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { Store } from '../../platform/store/index.ts';
import { state } from '../app-state.ts';
import { changes } from '../changes.ts';
import { DEFAULT_CHARACTER_CARD } from '../persona/default-card.ts';
import type { CardEntry, CharacterCard } from '../records.ts';
import { readStored, writeStored } from '../stored.ts';
import { normalizeCardList, normalizeCharacterCard } from './normalize.ts';

const CARDS_KEY = 'ostrel_open_character_cards';
const CURRENT_CARD_KEY = 'ostrel_open_current_card';
/** From versions that knew a single card. */
const SINGLE_CARD_KEY = 'ostrel_open_character_card';

/** The same on every page, so that conversations can be bound to the first card before it is stored. */
const FIRST_CARD_ID = 'card_first';

/** Once built in; older clients may bring them back. */
const RETIRED_BUILTIN_CARD_IDS = ['builtin_deepseek_whale'];

/** The current entry, or the first when none is. */
export function currentCard(): CardEntry | null {
  return state.characterCards.find(({ id }) => id === state.currentCardId) ?? state.characterCards[0] ?? null;
}

/** A copy of what the card says, without its id; the default persona's when there is no card. */
export function cardContent(card?: CharacterCard | null): CharacterCard {
  const { name, title, worldSetting, characterPrompt, greeting } = card ?? DEFAULT_CHARACTER_CARD;
  return { name, title, worldSetting, characterPrompt, greeting };
}

/** Stores the cards as they are now. */
export function persistCharacterCards() {
  followCurrentCard();
  writeStored(CARDS_KEY, state.characterCards);
  writeStored(CURRENT_CARD_KEY, state.currentCardId);
  changes.cards.call();
}

/** The current id names a card of the list, and `characterCard` holds what that card says. */
function followCurrentCard() {
  const current = currentCard();
  state.currentCardId = current?.id ?? '';
  state.characterCard = cardContent(current);
}

/** Reads the cards; a single card of an older version becomes the first of a new list. */
export function loadCharacterCard() {
  const single = readStored(SINGLE_CARD_KEY, isRecord, { absent: null, unreadable: null });
  if (single) state.characterCard = normalizeCharacterCard(single);
  loadCharacterCards();
  if (!single) return;
  persistCharacterCards();
  Store.removeItem(SINGLE_CARD_KEY);
}

/**
 * Reads the cards; a list without any begins with the persona in use. It is stored only when ids
 * had to be mended: the rest comes out the same each time, and a page that merely starts must not
 * write over what the person is typing on another.
 */
export function loadCharacterCards() {
  const stored = readStored(CARDS_KEY, Array.isArray, { absent: [], unreadable: state.characterCards });
  const cards = stored.filter((card) => !RETIRED_BUILTIN_CARD_IDS.includes(card?.id));
  const currentId = Store.getItem(CURRENT_CARD_KEY) ?? '';
  state.characterCards = normalizeCardList(cards.length > 0 ? cards : [{ id: FIRST_CARD_ID, ...state.characterCard }]);
  state.currentCardId = currentId;
  followCurrentCard();

  const isMended =
    state.currentCardId !== currentId || cards.some((card, index) => card?.id !== state.characterCards[index]?.id);
  if (cards.length > 0 && isMended) persistCharacterCards();
  else changes.cards.call();
}

whenChangedElsewhere([CARDS_KEY, CURRENT_CARD_KEY, SINGLE_CARD_KEY], loadCharacterCard);
