/** Brings cards that any earlier version stored into today's form. */
import { newId } from '../../base/ids.ts';
import { isRecord } from '../../base/json.ts';
import { DEFAULT_CHARACTER_CARD, LEGACY_DEFAULT_GREETING } from '../persona/default-card.ts';
import type { CardEntry, CharacterCard } from '../records.ts';
import { upgradeDefaultCharacterPrompt } from './default-prompt.ts';

type StoredCard = Record<string, unknown>;

export const newCardId = () => newId('card', 5);

/** Every entry gets an id of its own. */
export function normalizeCardList(list: readonly unknown[]): CardEntry[] {
  const taken = new Set<string>();
  return list.map((stored) => {
    const storedId = isRecord(stored) ? String(stored.id ?? '').trim() : '';
    const id = storedId && !taken.has(storedId) ? storedId : newCardId();
    taken.add(id);
    return { id, ...normalizeCharacterCard(stored) };
  });
}

export function normalizeCharacterCard(stored: unknown): CharacterCard {
  const card: StoredCard = isRecord(stored) ? fromSeparateNotes(stored) : {};
  // An empty text is the person's choice; only a missing one comes from the default persona.
  const text = (member: keyof CharacterCard) =>
    typeof card[member] === 'string' ? card[member] : DEFAULT_CHARACTER_CARD[member];
  const name = text('name') || DEFAULT_CHARACTER_CARD.name;
  const title = text('title');
  const greeting = text('greeting').trim();
  return {
    name,
    title,
    worldSetting: text('worldSetting'),
    characterPrompt: upgradeDefaultCharacterPrompt(text('characterPrompt'), name, title),
    greeting: greeting === LEGACY_DEFAULT_GREETING ? DEFAULT_CHARACTER_CARD.greeting : greeting,
  };
}

const NOTES = [
  ['personality', '【性格特点】'],
  ['habits', '【表达习惯】'],
  ['style', '【说话风格】'],
  ['examples', '【示例对话】'],
] as const;

/** The oldest cards were separate notes. These now follow the default persona's prompt. */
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
