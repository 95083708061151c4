/** What holds for one conversation only: who speaks, with which model, and where it plays. Nothing is written before it is saved. */
import { cutText } from '../../base/text.ts';
import { chatModelKey, chatModelPairOptions, parseChatModelKey } from '../../chat/models/pairs.ts';
import { findConversation, getCurrentConversation, state } from '../../state/app-state.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
import { UNNAMED } from '../../state/cards/operations.ts';
import { profileFileToAvatar } from '../../ui/avatar.ts';
import type { Conversation } from '../../state/records.ts';
import { onFileChosen } from '../../ui/choose-file.ts';
import { closablePanel, type ClosablePanel } from '../../ui/closable-panel.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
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

/** One opening of the panel. What was asked for in an earlier one doesn't reach it. */
interface Draft {
  conversation: Conversation;
  avatar: string;
  /** What the panel said at first. Only what the person changes there is written: the rest may have changed elsewhere. */
  shown: Choices;
}

/** What the panel says. */
const choices = (botAvatar: string) => ({
  cardId: card.value,
  modelPair: model.value,
  worldSetting: world.value.trim(),
  characterPrompt: character.value.trim(),
  botName: cutText(name.value.trim(), MAX_NAME),
  botAvatar,
});

type Choices = ReturnType<typeof choices>;

let draft: Draft | null = null;
let panel: ClosablePanel;

export function startConversationPromptEditor() {
  panel = closablePanel(elements.conversationPromptOverlay!, elements.conversationPromptCancelBtn!);
  elements.conversationPromptSaveBtn!.addEventListener('click', saveConversationPrompt);
  for (const text of [world, character]) text.addEventListener('input', updateConversationPromptCount);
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
  fill(card, '跟随全局', cards, conversation.cardId);
  fill(
    model,
    '跟随默认模型',
    chatModelPairOptions(),
    conversation.modelPair ? chatModelKey(conversation.modelPair) : '',
  );
  world.value = conversation.worldSetting ?? '';
  character.value = conversation.characterPrompt ?? '';
  name.value = conversation.botName ?? '';
  const avatar = conversationBotAvatar(conversation);
  draft = { conversation, avatar, shown: choices(avatar) };
  refreshConversationBotEditor();
  updateConversationPromptCount();
  panel.open();
  // The title and what can be chosen above stay in view.
  world.focus({ preventScroll: true });
}

/** What isn't offered any more shows as the first choice. */
function fill(select: HTMLSelectElement, first: string, options: { key: string; label: string }[], chosen = '') {
  select.replaceChildren(new Option(first, ''), ...options.map(({ key, label }) => new Option(label, key)));
  select.value = options.some(({ key }) => key === chosen) ? chosen : '';
}

function refreshConversationBotEditor() {
  if (!draft) return;
  const { conversation, avatar } = draft;
  const button = elements.conversationBotAvatarBtn!;
  button.classList.toggle('has-custom', Boolean(avatar));
  button.replaceChildren(personaFace(conversation, { letter: 'conversation-bot-initial' }, avatar));
  name.placeholder = `名字（留空跟随：${conversationBotName({ ...conversation, botName: '' })}）`;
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
  elements.conversationPromptCount!.textContent = `${length} / ${MAX_TEXT}`;
  showTooLong(length > MAX_TEXT);
}

function showTooLong(isTooLong: boolean) {
  elements.conversationPromptCount!.classList.toggle('is-over', isTooLong);
  elements.conversationPromptError!.classList.toggle('hidden', !isTooLong);
}

function saveConversationPrompt() {
  const { conversation, avatar, shown } = draft!;
  const chosen = choices(avatar);
  if (chosen.worldSetting.length + chosen.characterPrompt.length > MAX_TEXT) return showTooLong(true);
  panel.close();
  // It may have been deleted on another device.
  if (!findConversation(conversation.id)) return;
  const isNew = ([member, value]: [string, string]) => value !== shown[member as keyof Choices];
  const { modelPair, ...others } = Object.fromEntries(Object.entries(chosen).filter(isNew));
  changeConversation(conversation.id, (changed) => {
    Object.assign(changed, others, { updatedAt: new Date().toISOString() });
    if (modelPair === undefined) return;
    const pair = parseChatModelKey(modelPair);
    changed.modelPair = pair.providerId && pair.model ? pair : null;
  });
  void showCustomAlert('当前会话设定已保存，只会影响这个对话。', '保存成功');
}
