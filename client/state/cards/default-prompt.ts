import { DEFAULT_CHARACTER_CARD, DEFAULT_CHARACTER_PREFERENCES } from '../persona/default-card.ts';

const CONVERSATION_HEADING = '【面对面对话方式】';

/** Three of these mark a prompt as one that the default persona came with. */
const MARKERS = ['你正在扮演18岁的欧丝翠本人', '【身份与外貌】', '【人格核心】', CONVERSATION_HEADING, '【保持角色】'];

/** Older default prompts lack the persona's likes and dislikes, or hold an earlier wording of them. */
export function upgradeDefaultCharacterPrompt(prompt: string, name: string, title: string): string {
  if (!prompt || prompt.includes('【欧丝翠的好恶与偏好】')) return prompt;

  const preferences = prompt.indexOf('【好恶与偏好】');
  const cues = prompt.indexOf('【角色扮演表现】');
  const conversation = prompt.indexOf(CONVERSATION_HEADING);
  const renewed = (before: string) => `${before}${DEFAULT_CHARACTER_PREFERENCES}\n\n${prompt.slice(conversation)}`;

  if (preferences >= 0 && preferences < cues && cues < conversation) return renewed(prompt.slice(0, preferences));
  if (!isDefaultPersona(prompt, name, title)) return prompt;
  if (conversation >= 0) return renewed(prompt.slice(0, conversation));
  return `${prompt.trim()}\n\n${DEFAULT_CHARACTER_PREFERENCES}`;
}

function isDefaultPersona(prompt: string, name: string, title: string): boolean {
  const { name: defaultName, title: defaultTitle } = DEFAULT_CHARACTER_CARD;
  return (
    (name || defaultName).trim() === defaultName &&
    (title || defaultTitle).trim() === defaultTitle &&
    MARKERS.filter((marker) => prompt.includes(marker)).length >= 3
  );
}
