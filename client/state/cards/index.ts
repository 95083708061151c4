/** Personas are stored as cards. One of them is the current one. */
export { cardContent, currentCard, loadCharacterCard, loadCharacterCards, persistCharacterCards } from './list.ts';
export { addCard, beforeCardChange, deleteCard, renameCard, switchCard, UNNAMED } from './operations.ts';
