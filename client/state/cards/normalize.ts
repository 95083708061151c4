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
  const name = text(card.name) || DEFAULT_CHARACTER_CARD.name;
  // A new card has an empty title, and keeps it.
  const title = typeof card.title === 'string' ? card.title : DEFAULT_CHARACTER_CARD.title;
  const prompt = text(card.characterPrompt) || DEFAULT_CHARACTER_CARD.characterPrompt;
  return {
    name,
    title,
    worldSetting: text(card.worldSetting) || DEFAULT_CHARACTER_CARD.worldSetting,
    characterPrompt: upgradeDefaultCharacterPrompt(prompt, name, title),
    greeting: normalizeGreeting(text(card.greeting)),
  };
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');

function normalizeGreeting(stored: string): string {
  const greeting = stored.trim();
  return greeting && greeting !== LEGACY_DEFAULT_GREETING ? greeting : DEFAULT_CHARACTER_CARD.greeting;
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
    worldSetting: card.world,
    characterPrompt: [DEFAULT_CHARACTER_CARD.characterPrompt, ...additions].join('\n\n'),
    greeting: card.greeting,
  };
}
