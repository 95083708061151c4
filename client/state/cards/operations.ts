/** What the person does with the list of cards. */
import { port } from '../../base/port.ts';
import { showCustomAlert, showCustomConfirm, showCustomPrompt } from '../../ui/dialogs.ts';
import { state } from '../app-state.ts';
import { saveConversations } from '../conversations.ts';
import { cardContent, currentCard, persistCharacterCards } from './list.ts';
import { newCardId } from './normalize.ts';

export const UNNAMED = '未命名';

/** Called while the old card is still there: whoever shows it writes open edits into it. */
export const beforeCardChange = port<[]>('[Cards] 未保存的人设修改没能写回');

export function switchCard(id: string) {
  if (!id || id === state.currentCardId) return;
  beforeCardChange.call();
  state.currentCardId = id;
  persistCharacterCards();
}

/** Adds a copy of the current card, or a new one that starts from the default persona. */
export async function addCard(duplicate: boolean) {
  beforeCardChange.call();
  const original = duplicate ? currentCard() : null;
  const suggestion = original ? `${original.name || UNNAMED} 副本` : '新的人设';
  const answer = await showCustomPrompt(original ? '复制为（新的人设名）' : '新的人设名', suggestion);
  if (answer === null) return;
  const content = original ? cardContent(original) : { ...cardContent(), title: '', greeting: '' };
  const card = { id: newCardId(), ...content, name: answer.trim() || suggestion };
  state.characterCards.push(card);
  state.currentCardId = card.id;
  persistCharacterCards();
}

// While a dialog is open, another device may replace the list: what follows goes by the id.

export async function renameCard() {
  const current = currentCard();
  if (!current) return;
  const name = (await showCustomPrompt('人设改名', current.name || UNNAMED))?.trim();
  if (!name) return;
  beforeCardChange.call();
  state.characterCards = state.characterCards.map((card) => (card.id === current.id ? { ...card, name } : card));
  persistCharacterCards();
}

export async function deleteCard() {
  const current = currentCard();
  if (!current) return;
  if (state.characterCards.length === 1) {
    await showCustomAlert('至少要保留一套人设。', '无法删除');
    return;
  }
  const question = `确定删除人设「${current.name || UNNAMED}」？\n\n删掉之后没办法恢复。`;
  if (!(await showCustomConfirm(question, '确认', { plain: true }))) return;
  beforeCardChange.call();
  state.characterCards = state.characterCards.filter(({ id }) => id !== current.id);
  persistCharacterCards();
  releaseConversations(current.id);
}

/** Conversations of a deleted card follow the current one again. */
function releaseConversations(cardId: string) {
  const bound = state.conversations.filter((conversation) => conversation.cardId === cardId);
  for (const conversation of bound) conversation.cardId = '';
  if (bound.length > 0) saveConversations();
}
