/** Changes to the list of cards. Another device may replace the list at any time, so cards go by their ids. */
import { state } from '../app-state.ts';
import { saveConversations } from '../conversations.ts';
import type { CharacterCard } from '../records.ts';
import { cardContent, persistCharacterCards } from './list.ts';
import { newCardId } from './normalize.ts';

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

/** A card that was deleted meanwhile stays deleted. */
export function editCard(id: string, texts: Partial<CharacterCard>) {
  const card = state.characterCards.find((entry) => entry.id === id);
  if (!card) return;
  Object.assign(card, texts);
  card.name ||= UNNAMED;
  persistCharacterCards();
}

/** The last card stays. */
export function deleteCard(id: string) {
  if (state.characterCards.length === 1) return;
  state.characterCards = state.characterCards.filter((card) => card.id !== id);
  persistCharacterCards();
  unbindConversations(id);
}

/** Conversations of a deleted card follow the current one again. */
function unbindConversations(cardId: string) {
  const bound = state.conversations.filter((conversation) => conversation.cardId === cardId);
  for (const conversation of bound) conversation.cardId = '';
  if (bound.length > 0) saveConversations();
}
