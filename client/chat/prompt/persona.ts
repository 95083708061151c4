/*
 * Turns a character card and a conversation's own settings into headed sections of the prompt. The
 * card's two sections keep their headings even over blank fields; the conversation's section can
 * be empty.
 */
import { cutText } from '../../base/text.ts';
import { DEFAULT_CHARACTER_CARD } from '../../state/persona/default-card.ts';
import type { CharacterCard, Conversation } from '../../state/records.ts';

/** The persona's name in the rules. */
export function personaName({ name }: CharacterCard): string {
  return name.trim() || DEFAULT_CHARACTER_CARD.name;
}

export function worldText({ worldSetting }: CharacterCard): string {
  return `# 世界观设定\n${worldSetting.trim()}`;
}

export function cardText({ name, title, characterPrompt }: CharacterCard): string {
  return `# 角色卡\n角色名：${name.trim()}\n称号：${title.trim()}\n${characterPrompt.trim()}`;
}

/** The settings of this conversation alone; may be empty. */
export function getConversationPromptText(conversation: Conversation | null): string {
  // A null conversation and an absent field both end as an empty string here.
  const world = normalizeConversationPrompt(conversation?.worldSetting);
  const character = normalizeConversationPrompt(conversation?.characterPrompt);
  if (!world && !character) return '';
  const parts = [world && `【独立世界观】\n${world}`, character && `【独立人设补充】\n${character}`];
  return ['# 当前会话专属设定（仅本会话有效）', ...parts.filter(Boolean)].join('\n');
}

function normalizeConversationPrompt(text = ''): string {
  // Trimming comes first, so that outer blanks use up none of the 400.
  return cutText(text.trim(), 400);
}
