/** The persona tab: the choice among the cards, and the form of one card. */
import { cardText, worldText } from '../chat/prompt/user-texts.ts';
import { ROLEPLAY_CORE_PROTOCOL } from '../chat/prompt/texts.ts';
import { state } from '../state/app-state.ts';
import { DEFAULT_CHARACTER_CARD } from '../state/cards/default-card.ts';
import { addCard, currentCard, deleteCard, editCard, switchCard, UNNAMED } from '../state/cards/index.ts';
import { changes } from '../state/changes.ts';
import type { CharacterCard } from '../state/records.ts';
import { showCustomAlert, showCustomConfirm, showCustomPrompt } from '../ui/dialogs.ts';
import { byId } from '../ui/elements.ts';
import { fillSelect } from '../ui/fill-select.ts';
import { askForOtherName } from '../ui/other-name.ts';
import { autoSave, endEditing, isEdited, leaveRecord, show } from './save.ts';

export function startPersonaForm() {
  const select = byId<HTMLSelectElement>('ccPresetSelect');
  const fields: Readonly<Record<keyof CharacterCard, HTMLInputElement>> = {
    name: byId<HTMLInputElement>('ccName'),
    title: byId<HTMLInputElement>('ccTitle'),
    worldSetting: byId<HTMLInputElement>('ccWorldSetting'),
    characterPrompt: byId<HTMLInputElement>('ccCharacterPrompt'),
    greeting: byId<HTMLInputElement>('ccGreeting'),
  };
  const members = Object.keys(fields) as (keyof CharacterCard)[];

  /** The card in the form. Edits are saved there, even if another device makes a different card current meanwhile. */
  let shownId = '';

  function draw() {
    const cards = state.characterCards;
    const choices = cards.map(({ id, name, title }) => ({
      value: id,
      label: `${name || UNNAMED}${title && `（${title}）`}`,
    }));
    fillSelect(select, choices, state.currentCardId);
    byId('ccPresetHint').textContent = `共 ${cards.length} 套。切换立即生效，正在编辑的内容会自动存回原人设。`;
    if (shownId !== state.currentCardId && !members.some((member) => isEdited(fields[member]))) {
      leaveRecord(...Object.values(fields));
      shownId = state.currentCardId;
    }
    const card = cards.find(({ id }) => id === shownId);
    if (card) for (const member of members) show(fields[member], card[member]);
  }

  function previewPrompt() {
    const texts = members.map((member) => [member, fields[member].value.trim()]);
    showPrompt(Object.fromEntries(texts) as CharacterCard);
  }

  async function resetCard() {
    const id = shownId;
    const question = `用默认欧丝翠卡换掉「${fields.name.value.trim() || UNNAMED}」现在的内容？\n\n换掉之后没办法恢复。`;
    // A pending edit would be written over the default card.
    endEditing();
    if (await showCustomConfirm(question, '确认', { plain: true })) editCard(id, DEFAULT_CHARACTER_CARD);
  }

  for (const member of members)
    autoSave(fields[member], () => editCard(shownId, { [member]: fields[member].value.trim() }));
  select.addEventListener('change', () => {
    const id = select.value;
    endEditing();
    switchCard(id);
  });
  byId('ccPresetNew').addEventListener('click', () => void askForNewCard());
  byId('ccPresetDup').addEventListener('click', () => void askForCopy());
  byId('ccPresetRename').addEventListener('click', () => void askForName());
  byId('ccPresetDelete').addEventListener('click', () => void askToDelete());
  byId('previewPromptBtn').addEventListener('click', previewPrompt);
  byId('resetCharacterBtn').addEventListener('click', () => void resetCard());
  changes.cards.add(draw);
  // After an edit has been saved, the form may show the current card again.
  changes.settings.add(draw);
  draw();
}

// Another device may replace the list while a dialog is open, so the code below finds the card by its id after each
// answer.

async function askForNewCard() {
  endEditing();
  const suggestion = '新的人设';
  const name = await showCustomPrompt('新的人设名', suggestion);
  if (name !== null) addCard(name.trim() || suggestion);
}

async function askForCopy() {
  endEditing();
  const original = currentCard();
  const suggestion = `${original?.name || UNNAMED} 副本`;
  const name = await showCustomPrompt('复制为（新的人设名）', suggestion);
  if (name !== null) addCard(name.trim() || suggestion, original);
}

async function askForName() {
  endEditing();
  const card = currentCard();
  const name = card && (await askForOtherName('人设改名', card.name || UNNAMED));
  if (card && name) editCard(card.id, { name });
}

async function askToDelete() {
  endEditing();
  const card = currentCard();
  if (!card) return;
  if (state.characterCards.length === 1) return void showCustomAlert('至少要保留一套人设。', '无法删除');
  const question = `确定删除人设「${card.name || UNNAMED}」？\n\n删掉之后没办法恢复。`;
  if (await showCustomConfirm(question, '确认', { plain: true })) deleteCard(card.id);
}

/** Shows the part of the prompt that the card decides, word for word as the model gets it. */
function showPrompt(card: CharacterCard) {
  const name = card.name || DEFAULT_CHARACTER_CARD.name;
  const title = card.title || DEFAULT_CHARACTER_CARD.title;
  const note = '（说明：系统还会附加 Live2D 表现与 AI 操作等内部指令，不在此展示。）';
  const text = [ROLEPLAY_CORE_PROTOCOL, worldText(card), cardText({ ...card, name, title }), note].join('\n\n');
  void showCustomAlert(text, '角色卡生成的 System Prompt', { plain: true });
}
