/** The persona's card and the choice among the cards. */
import { cardText, worldText } from '../chat/prompt/persona.ts';
import { ROLEPLAY_CORE_PROTOCOL } from '../chat/prompt/texts.ts';
import { state } from '../state/app-state.ts';
import { addCard, beforeCardChange, deleteCard, renameCard, switchCard, UNNAMED } from '../state/cards/index.ts';
import { changes } from '../state/changes.ts';
import { DEFAULT_CHARACTER_CARD } from '../state/persona/default-card.ts';
import type { CharacterCard } from '../state/records.ts';
import { showCustomAlert, showCustomConfirm } from '../ui/dialogs.ts';
import { fillSelect } from '../ui/fill-select.ts';
import { endEditing, flushAutoSave, isEdited, savesItself, show } from './auto-save.ts';
import { editCard } from './card-edits.ts';

export function startPersonaForm(page: Pick<Document, 'getElementById'> = document) {
  const byId = <T extends HTMLElement = HTMLInputElement>(id: string) => page.getElementById(id) as T;
  const select = byId<HTMLSelectElement>('ccPresetSelect');
  const fields: Readonly<Record<keyof CharacterCard, HTMLInputElement>> = {
    name: byId('ccName'),
    title: byId('ccTitle'),
    worldSetting: byId('ccWorldSetting'),
    characterPrompt: byId('ccCharacterPrompt'),
    greeting: byId('ccGreeting'),
  };
  const members = Object.keys(fields) as (keyof CharacterCard)[];

  /** The card in the form. Edits go there, also when another device makes a different card current. */
  let shownId = '';

  function draw() {
    const cards = state.characterCards;
    const choices = cards.map(({ id, name, title }) => ({
      value: id,
      label: `${name || UNNAMED}${title && `（${title}）`}`,
    }));
    fillSelect(select, choices, state.currentCardId);
    byId('ccPresetHint').textContent = `共 ${cards.length} 套。切换立即生效，正在编辑的内容会自动存回原人设。`;
    if (!members.some((member) => isEdited(fields[member]))) shownId = state.currentCardId;
    const card = cards.find(({ id }) => id === shownId);
    if (card) for (const member of members) show(fields[member], card[member]);
  }

  function previewPrompt() {
    const texts = members.map((member) => [member, fields[member].value.trim()]);
    showPrompt(Object.fromEntries(texts) as CharacterCard);
  }

  async function resetCharacterCard() {
    const id = shownId;
    const question = `用默认欧丝翠卡换掉「${fields.name.value.trim() || UNNAMED}」现在的内容？\n\n换掉之后没办法恢复。`;
    // An edit that still waits would undo it, and once it has ended the form may show another card.
    endEditing();
    if (await showCustomConfirm(question, '确认', { plain: true })) editCard(id, DEFAULT_CHARACTER_CARD);
  }

  for (const member of members)
    savesItself(fields[member], () => editCard(shownId, { [member]: fields[member].value.trim() }));
  select.addEventListener('change', () => switchCard(select.value));
  byId('ccPresetNew').addEventListener('click', () => addCard(false));
  byId('ccPresetDup').addEventListener('click', () => addCard(true));
  byId('ccPresetRename').addEventListener('click', renameCard);
  byId('ccPresetDelete').addEventListener('click', deleteCard);
  byId('previewPromptBtn').addEventListener('click', previewPrompt);
  byId('resetCharacterBtn').addEventListener('click', resetCharacterCard);
  beforeCardChange.add(flushAutoSave);
  beforeCardChange.add(endEditing);
  changes.cards.add(draw);
  // An edit that has ended leaves the form free to follow the current card.
  changes.settings.add(draw);
  draw();
}

/** What the card makes of the model, word for word as it is sent. */
function showPrompt(card: CharacterCard) {
  const name = card.name || DEFAULT_CHARACTER_CARD.name;
  const title = card.title || DEFAULT_CHARACTER_CARD.title;
  const note = '（说明：系统还会附加 Live2D 表现与 AI 操作等内部指令，不在此展示。）';
  const text = [ROLEPLAY_CORE_PROTOCOL, worldText(card), cardText({ ...card, name, title }), note].join('\n\n');
  void showCustomAlert(text, '角色卡生成的 System Prompt', { plain: true });
}
