import { state } from '../state/app-state.ts';
import { persistCharacterCards, UNNAMED } from '../state/cards/index.ts';
import type { CharacterCard } from '../state/records.ts';

/** Changes one card, whichever card is current by now. A card that was deleted meanwhile stays deleted. */
export function editCard(id: string, texts: Partial<CharacterCard>) {
  const card = state.characterCards.find((entry) => entry.id === id);
  if (!card) return;
  Object.assign(card, texts);
  card.name ||= UNNAMED;
  persistCharacterCards();
}
