/** The persona of a conversation: its own card, name and avatar, or else those of the current card. */
import { isAvatarDataUrl } from '../../base/image-data.ts';
import { getCurrentConversation, state } from '../app-state.ts';
import type { CardEntry, CharacterCard, Conversation } from '../records.ts';
import { DEFAULT_CHARACTER_CARD } from './default-card.ts';

/** The conversation's own card; null when it has none, or when the card was deleted. */
export function conversationBoundCard(conversation: Conversation | null | undefined): CardEntry | null {
  return state.characterCards.find(({ id }) => id === conversation?.cardId) ?? null;
}

export function effectiveCardForConversation(conversation = getCurrentConversation()): CharacterCard {
  return conversationBoundCard(conversation) ?? state.characterCard;
}

export function conversationBotName(conversation = getCurrentConversation()): string {
  return (
    conversation?.botName?.trim() ||
    effectiveCardForConversation(conversation).name ||
    state.characterCard.name ||
    DEFAULT_CHARACTER_CARD.name
  );
}

/** The persona's picture in a conversation, as a data URL; empty without one. */
export function conversationBotAvatar(conversation = getCurrentConversation()): string {
  const avatar = conversation?.botAvatar?.trim();
  return isAvatarDataUrl(avatar) ? avatar : '';
}
