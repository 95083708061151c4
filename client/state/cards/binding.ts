/** Who speaks in a conversation: its own card, name and face, or else the current persona. */
import { isAvatarDataUrl } from '../../base/image-data.ts';
import { getCurrentConversation, state } from '../app-state.ts';
import { DEFAULT_CHARACTER_CARD } from '../persona/default-card.ts';
import type { CardEntry, CharacterCard, Conversation } from '../records.ts';

/** None when the conversation follows the current card, or its own is gone. */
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

/** A picture as a data URL, or an empty text. */
export function conversationBotAvatar(conversation = getCurrentConversation()): string {
  const avatar = conversation?.botAvatar?.trim();
  return isAvatarDataUrl(avatar) ? avatar : '';
}
