/** What the user has said of the persona, her world, this conversation and themselves, as the prompt tells it. */
import { cutText } from '../../base/text.ts';
import { state } from '../../state/app-state.ts';
import { DEFAULT_CHARACTER_CARD } from '../../state/cards/default-card.ts';
import { getUserProfileName } from '../../state/profile.ts';
import type { CharacterCard, Conversation } from '../../state/records.ts';
import { memory } from '../services.ts';

/** The persona's name, as the rules of the prompt use it. */
export function personaName({ name }: CharacterCard): string {
  return name.trim() || DEFAULT_CHARACTER_CARD.name;
}

/** The user's name in a story: the one that they have chosen, or else told her. */
export const userName = (): string => getUserProfileName() || memory.current?.rememberedUserName() || '用户';

export function worldText({ worldSetting }: CharacterCard): string {
  return `# 世界观设定\n${worldSetting.trim()}`;
}

export function cardText({ name, title, characterPrompt }: CharacterCard): string {
  return `# 角色卡\n角色名：${name.trim()}\n称号：${title.trim()}\n${characterPrompt.trim()}`;
}

/** The section of the prompt about the user. Empty without a name and an impression. */
export function buildUserProfileSystemMessage(): string {
  const name = getUserProfileName();
  const impression = state.userProfile.impression.trim();
  if (!name && !impression) return '';
  const lines = ['# 用户资料'];
  if (name) lines.push(`用户的称呼：「${name}」。这是用户自己选的名字，你就这样称呼对方。`);
  if (impression) {
    lines.push(
      '# 你对用户的印象',
      '下面这段印象，是你在以往的交谈之后自己写下的，不是用户提供的资料。把它放在心里，自然地流露就好；不要整段复述，也不要提起自己写过印象。',
      impression,
    );
  }
  return lines.join('\n');
}

/** The prompt's section about this conversation alone; may be empty. */
export function getConversationPromptText(conversation: Conversation | null): string {
  const world = normalizeConversationPrompt(conversation?.worldSetting);
  const character = normalizeConversationPrompt(conversation?.characterPrompt);
  if (!world && !character) return '';
  const parts = [world && `【独立世界观】\n${world}`, character && `【独立人设补充】\n${character}`];
  return ['# 当前会话专属设定（仅本会话有效）', ...parts.filter(Boolean)].join('\n');
}

function normalizeConversationPrompt(text = ''): string {
  return cutText(text.trim(), 400);
}
