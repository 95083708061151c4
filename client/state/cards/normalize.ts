/** Upgrades stored cards of older versions. */
import { CARDS_KEY, RECORD_LISTS } from '../../../common/record-lists.ts';
import { newId } from '../../base/ids.ts';
import { isRecord } from '../../base/json.ts';
import type { CardEntry, CharacterCard } from '../records.ts';
import { DEFAULT_CHARACTER_CARD, DEFAULT_CHARACTER_PREFERENCES, LEGACY_DEFAULT_GREETING } from './default-card.ts';

type StoredCard = Record<string, unknown>;

export const newCardId = () => newId('card', 5);

export const normalizeCardList = (list: readonly unknown[]): CardEntry[] =>
  RECORD_LISTS[CARDS_KEY].read(list.map((card) => (isRecord(card) ? card : {}))).map((card) => ({
    id: card.id,
    ...normalizeCharacterCard(card),
    ...('keepsPrompt' in card && { keepsPrompt: true }),
  }));

export function normalizeCharacterCard(stored: unknown): CharacterCard {
  const card: StoredCard = isRecord(stored) ? fromSeparateNotes(stored) : {};
  // Only missing texts come from the default persona. Empty ones are the user's choice.
  const text = (member: keyof CharacterCard) =>
    typeof card[member] === 'string' ? card[member] : DEFAULT_CHARACTER_CARD[member];
  const name = text('name') || DEFAULT_CHARACTER_CARD.name;
  const title = text('title');
  const greeting = text('greeting').trim();
  return {
    name,
    title,
    worldSetting: text('worldSetting'),
    characterPrompt: card.keepsPrompt
      ? text('characterPrompt')
      : upgradeDefaultCharacterPrompt({ name, title, characterPrompt: text('characterPrompt') }),
    greeting: greeting === LEGACY_DEFAULT_GREETING ? DEFAULT_CHARACTER_CARD.greeting : greeting,
  };
}

const NOTES = [
  ['personality', '【性格特点】'],
  ['habits', '【表达习惯】'],
  ['style', '【说话风格】'],
  ['examples', '【示例对话】'],
] as const;

/** Converts the oldest cards, which had several notes. These are appended to the default persona's prompt. */
function fromSeparateNotes(card: StoredCard): StoredCard {
  const notes = NOTES.filter(([member]) => card[member]).map(([member, heading]) => `${heading}\n${card[member]}`);
  const isOld = !card.worldSetting && !card.characterPrompt && (card.world || notes.length > 0);
  if (!isOld) return card;
  const additions = notes.length > 0 ? [`# 自定义补充\n${notes.join('\n\n')}`] : [];
  return {
    name: card.name,
    title: card.title || DEFAULT_CHARACTER_CARD.title,
    worldSetting: card.world || undefined,
    characterPrompt: [DEFAULT_CHARACTER_CARD.characterPrompt, ...additions].join('\n\n'),
    greeting: card.greeting,
  };
}

const CONVERSATION_HEADING = '【面对面对话方式】';

/** Parts of the default prompts of older versions. A prompt with at least three of them is such a prompt. */
const MARKERS = ['你正在扮演18岁的欧丝翠本人', '【身份与外貌】', '【人格核心】', CONVERSATION_HEADING, '【保持角色】'];

type PromptOwner = Pick<CharacterCard, 'name' | 'title' | 'characterPrompt'>;

/** Adds the default persona's likes and dislikes to her older prompts, or updates their text. */
export function upgradeDefaultCharacterPrompt(card: PromptOwner): string {
  const prompt = card.characterPrompt;
  if (prompt.includes('【欧丝翠的好恶与偏好】') || !isDefaultPersona(card)) return prompt;

  const preferences = prompt.indexOf('【好恶与偏好】');
  const cues = prompt.indexOf('【角色扮演表现】');
  const conversation = prompt.indexOf(CONVERSATION_HEADING);
  if (conversation < 0) return `${prompt.trim()}\n\n${DEFAULT_CHARACTER_PREFERENCES}`;
  const hasOlderText = preferences >= 0 && preferences < cues && cues < conversation;
  const before = prompt.slice(0, hasOlderText ? preferences : conversation);
  return `${before}${DEFAULT_CHARACTER_PREFERENCES}\n\n${prompt.slice(conversation)}`;
}

const isDefaultPersona = ({ name, title, characterPrompt }: PromptOwner) =>
  name.trim() === DEFAULT_CHARACTER_CARD.name &&
  (title.trim() || DEFAULT_CHARACTER_CARD.title) === DEFAULT_CHARACTER_CARD.title &&
  MARKERS.filter((marker) => characterPrompt.includes(marker)).length >= 3;
