/** The personas that the user talks with: a list of cards, one of them current. */
export { cardContent, currentCard, loadCharacterCard, loadCharacterCards, persistCharacterCards } from './list.ts';
export { addCard, deleteCard, editCard, switchCard, UNNAMED } from './operations.ts';
