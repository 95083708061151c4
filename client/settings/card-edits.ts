import { state } from '../state/app-state.ts';
import { persistCharacterCards, UNNAMED } from '../state/cards/index.ts';
import type { CharacterCard } from '../state/records.ts';

/** Changes one field of one card, whichever card is current by now. A card that was deleted meanwhile stays deleted. */
export function editCard(id: string, field: keyof CharacterCard, text: string) {
  const card = state.characterCards.find((entry) => entry.id === id);
  if (!card) return;
  card[field] = text || (field === 'name' ? UNNAMED : '');
  persistCharacterCards();
}
