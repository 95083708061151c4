/** All personas share one memory. This tells with which of them something has happened. */
import type { DiaryEntry } from '../../common/memory.ts';
import { parseIsoTime } from '../../common/message-time.ts';
import { timeOfId } from '../../common/time-of-id.ts';
import { findConversation, state } from '../state/app-state.ts';
import { conversationBotName, conversationBoundCard } from '../state/cards/binding.ts';
import type { Conversation } from '../state/records.ts';
import { parseDiaryDate } from './days.ts';

/** A persona as a diary entry names her: cards are renamed, and deleted. */
export type DiaryPersona = Required<Pick<DiaryEntry, 'cardId' | 'persona'>>;

export const personaOf = (conversation: Conversation | null): DiaryPersona => ({
  cardId: conversationBoundCard(conversation)?.id ?? state.currentCardId,
  persona: conversationBotName(conversation),
});

type Happened = Pick<DiaryEntry, 'cardId' | 'persona' | 'conversationId' | 'date' | 'timestamp'>;

/** The name of the persona with whom something has happened; empty if she is the one who speaks, or isn't known. */
export function otherPersona(happened: Happened, speaker: DiaryPersona): string {
  const { cardId, persona = '' } = happened.persona ? happened : personaThen(happened);
  return cardId === speaker.cardId || persona === speaker.persona ? '' : persona;
}

/** The names of all other personas of whom the memory may tell, as `asToldTo` marks their diary. */
export function otherPersonas(conversation: Conversation | null): string[] {
  const speaker = personaOf(conversation);
  const cards = state.characterCards.filter(({ id, name }) => id !== speaker.cardId && name !== speaker.persona);
  const writers = state.memoryCore.diary.map((entry) => otherPersona(entry, speaker));
  return [...new Set([...cards.map(({ name }) => name), ...writers])].filter(Boolean);
}

/** Older entries don't say who she was: it was the conversation's own persona, or the only one that there was. */
function personaThen({ conversationId, date, timestamp }: Happened): Partial<DiaryPersona> {
  const conversation = findConversation(conversationId ?? '');
  if (conversationBoundCard(conversation)) return personaOf(conversation!);
  const time = parseIsoTime(timestamp) || parseDiaryDate(date);
  const [card, ...others] = state.characterCards.filter(({ id }) => timeOfId(id) < time);
  return card && others.length === 0 ? { cardId: card.id, persona: card.name } : {};
}

/** The entry for the one who speaks: its date says whose diary it is from, if it isn't hers. */
export function asToldTo<Entry extends DiaryEntry>(speaker: DiaryPersona, entry: Entry): Entry {
  const other = otherPersona(entry, speaker);
  return other ? { ...entry, date: `${entry.date}（${other}的日记）` } : entry;
}
