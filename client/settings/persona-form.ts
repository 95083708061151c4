/** The persona's card and the choice among the cards. */
import { state } from '../state/app-state.ts';
import { addCard, beforeCardChange, deleteCard, renameCard, switchCard, UNNAMED } from '../state/cards/index.ts';
import { changes } from '../state/changes.ts';
import { editCard } from './card-edits.ts';
import { savingFields } from './saving-fields.ts';

export function startPersonaForm(page: Pick<Document, 'getElementById'> = document) {
  const control = <T extends HTMLElement>(id: string) => page.getElementById(id) as T;
  const select = control<HTMLSelectElement>('ccPresetSelect');

  /** The card in the form. Edits go there, also when another device makes a different card current. */
  let shownId = '';
  const form = savingFields(
    {
      name: control<HTMLInputElement>('ccName'),
      title: control<HTMLInputElement>('ccTitle'),
      worldSetting: control<HTMLTextAreaElement>('ccWorldSetting'),
      characterPrompt: control<HTMLTextAreaElement>('ccCharacterPrompt'),
      greeting: control<HTMLTextAreaElement>('ccGreeting'),
    },
    { save: (field, text) => editCard(shownId, field, text), done: draw, whileTyping: true },
  );

  function draw() {
    renderCardSelect(select);
    control('ccPresetHint').textContent = `共 ${state.characterCards.length} 套。切换立即生效，正在编辑的内容会自动存回原人设。`;
    if (!form.isEdited()) shownId = state.currentCardId;
    const card = state.characterCards.find(({ id }) => id === shownId);
    if (card) form.show(card);
  }

  select.addEventListener('change', () => switchCard(select.value));
  control('ccPresetNew').addEventListener('click', () => addCard(false));
  control('ccPresetDup').addEventListener('click', () => addCard(true));
  control('ccPresetRename').addEventListener('click', renameCard);
  control('ccPresetDelete').addEventListener('click', deleteCard);
  beforeCardChange.add(form.leave);
  changes.cards.add(draw);
  draw();
}

function renderCardSelect(select: HTMLSelectElement) {
  const options = state.characterCards.map(({ id, name, title }) => {
    const label = `${name || UNNAMED}${title && `（${title}）`}`;
    return new Option(label, id, false, id === state.currentCardId);
  });
  select.replaceChildren(...options);
}
