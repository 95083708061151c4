/** The dialog for the settings of one conversation: its persona, model and world. Nothing is written before the user saves. */
import { cutText } from '../../base/text.ts';
import { chatModelKey, chatModelPairOptions, parseChatModelKey } from '../../providers/models/pairs.ts';
import { findConversation, getCurrentConversation, state } from '../../state/app-state.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
import { UNNAMED } from '../../state/cards/index.ts';
import type { Conversation } from '../../state/records.ts';
import { view } from '../../state/view.ts';
import { leaveForm, showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { forgetTyping } from '../../ui/field-history.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { closablePanel, type ClosablePanel } from '../../ui/overlay.ts';
import { profileFileToAvatar } from '../../ui/picture.ts';
import { draw, html } from '../../ui/template.ts';
import { changeConversation } from '../lifecycle/conversations.ts';
import { personaFace } from '../persona-face.ts';

const MAX_TEXT = 400;
const MAX_NAME = 24;

const card = elements.conversationCardSelect as HTMLSelectElement;
const model = elements.conversationModelSelect as HTMLSelectElement;
const name = elements.conversationBotNameInput as HTMLInputElement;
const world = elements.conversationWorldInput as HTMLTextAreaElement;
const character = elements.conversationCharacterInput as HTMLTextAreaElement;
const avatarInput = elements.conversationBotAvatarInput as HTMLInputElement;

/**
 * The unsaved edits. Each opening of the dialog has its own, so that a picture chosen in an earlier one doesn't end up
 * here.
 */
interface Draft {
  conversation: Conversation;
  /**
   * The id of the chosen card. The list may lack that card, for instance until another device has sent it. The id stays
   * until the user chooses another.
   */
  cardId: string;
  avatar: string;
  /**
   * The stored settings when the dialog was opened. Only what differs from them is written: another device may have
   * changed the rest.
   */
  stored: Choices;
}

const storedChoices = ({ cardId, modelPair, worldSetting, characterPrompt, botName, botAvatar }: Conversation) => ({
  cardId: cardId ?? '',
  modelPair: modelPair ? chatModelKey(modelPair) : '',
  worldSetting: worldSetting ?? '',
  characterPrompt: characterPrompt ?? '',
  botName: botName ?? '',
  botAvatar: botAvatar ?? '',
});

type Choices = ReturnType<typeof storedChoices>;

/** The settings as the dialog shows them now. */
const choices = ({ cardId, avatar }: Draft): Choices => ({
  cardId,
  modelPair: model.value,
  worldSetting: world.value.trim(),
  characterPrompt: character.value.trim(),
  botName: cutText(name.value.trim(), MAX_NAME),
  botAvatar: avatar,
});

let draft: Draft | null = null;
/** What the dialog showed when it was opened. */
let shownFirst = '';
const isEdited = () => draft !== null && JSON.stringify(choices(draft)) !== shownFirst;
let panel: ClosablePanel;

export function startConversationPromptEditor() {
  panel = closablePanel(elements.conversationPromptOverlay!, null, () => leaveForm(isEdited(), panel.close));
  elements.conversationPromptCancelBtn!.addEventListener('click', () => panel.close());
  elements.conversationPromptSaveBtn!.addEventListener('click', saveConversationPrompt);
  for (const text of [world, character]) text.addEventListener('input', updateConversationPromptCount);
  card.addEventListener('change', () => draft && (draft.cardId = card.value));
  elements.conversationBotAvatarBtn!.addEventListener('click', () => avatarInput.click());
  onFileChosen(avatarInput, pickAvatar);
  elements.conversationBotAvatarClear!.addEventListener('click', () => {
    if (draft) draft.avatar = '';
    refreshConversationBotEditor();
  });
}

export function openConversationPromptEditor() {
  const conversation = getCurrentConversation();
  if (!conversation) return void showCustomAlert('请先进入一个对话，再设置当前会话的人设。', '当前会话设定');
  const cards = state.characterCards.map(({ id, name: cardName }) => ({ key: id, label: cardName || UNNAMED }));
  const stored = storedChoices(conversation);
  fillChoices(card, '跟随全局', cards, stored.cardId);
  fillChoices(model, '跟随默认模型', chatModelPairOptions(), stored.modelPair);
  forgetTyping(world, character, name);
  world.value = stored.worldSetting;
  character.value = stored.characterPrompt;
  name.value = stored.botName;
  draft = { conversation, cardId: stored.cardId, avatar: conversationBotAvatar(conversation), stored };
  shownFirst = JSON.stringify(choices(draft));
  refreshConversationBotEditor();
  updateConversationPromptCount();
  panel.open();
  // On a phone, the keyboard would cover half of the dialog. The focus must not scroll it down either.
  if (!view.narrow) world.focus({ preventScroll: true });
}

/** Fills a select. Its first option replaces a choice that is no longer offered. */
function fillChoices(
  select: HTMLSelectElement,
  first: string,
  options: { key: string; label: string }[],
  chosen: string,
) {
  draw(
    select,
    [{ key: '', label: first }, ...options].map(({ key, label }) => html`<option value=${key}>${label}</option>`),
  );
  select.value = options.some(({ key }) => key === chosen) ? chosen : '';
}

function refreshConversationBotEditor() {
  if (!draft) return;
  const { conversation, avatar } = draft;
  const { id, cardId } = conversation;
  const button = elements.conversationBotAvatarBtn!;
  button.classList.toggle('has-custom', Boolean(avatar));
  draw(button, personaFace(conversation, { letter: 'conversation-bot-initial' }, avatar));
  name.placeholder = `名字（留空跟随：${conversationBotName({ id, cardId, messages: [] })}）`;
  (elements.conversationBotAvatarClear as HTMLButtonElement).disabled = !avatar;
}

async function pickAvatar(file: File) {
  const asked = draft;
  if (!asked) return;
  try {
    asked.avatar = await profileFileToAvatar(file);
    refreshConversationBotEditor();
  } catch (error) {
    void showCustomAlert(`头像没换成：${(error as Error).message || '读取失败'}`, '更换头像');
  }
}

function updateConversationPromptCount() {
  const length = world.value.length + character.value.length;
  // Any node that is replaced would end the group of letters that Ctrl+Z takes back at once.
  (elements.conversationPromptCount!.firstChild as Text).data = `${length} / ${MAX_TEXT}`;
  showTooLong(length > MAX_TEXT);
}

function showTooLong(isTooLong: boolean) {
  elements.conversationPromptCount!.classList.toggle('is-over', isTooLong);
  elements.conversationPromptError!.classList.toggle('hidden', !isTooLong);
}

function saveConversationPrompt() {
  const { conversation, stored } = draft!;
  const chosen = choices(draft!);
  if (chosen.worldSetting.length + chosen.characterPrompt.length > MAX_TEXT) {
    showTooLong(true);
    return elements.conversationPromptError!.scrollIntoView({ block: 'nearest' });
  }
  panel.close();
  // Another device may have deleted the conversation meanwhile.
  if (!findConversation(conversation.id)) return;
  const isNew = ([member, value]: [string, string]) => value !== stored[member as keyof Choices];
  const { modelPair, ...others } = Object.fromEntries(Object.entries(chosen).filter(isNew));
  changeConversation(conversation.id, (changed) => {
    Object.assign(changed, others, { updatedAt: new Date().toISOString() });
    if (modelPair === undefined) return;
    const pair = parseChatModelKey(modelPair);
    changed.modelPair = pair.providerId && pair.model ? pair : null;
  });
  void showCustomAlert('当前会话设定已保存，只会影响这个对话。', '保存成功');
}
