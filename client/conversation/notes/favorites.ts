/** The user's favourites: messages and quotes of the day. */
import { withPictureNotes } from '../../../common/pictures-in-text.ts';
import { generateId } from '../../base/ids.ts';
import { state } from '../../state/app-state.ts';
import { saveFavorites } from '../../state/conversations.ts';
import type { ChatMessage, Favorite } from '../../state/records.ts';
import { messageDisplayText } from '../history/message-text.ts';

/**
 * Returns a test for one message. It compares both ids and the type, so a quote never counts as a
 * match.
 */
const favoriteOf = (conversationId: string, messageId: string) => (favorite: Favorite) =>
  favorite.type === 'message' && favorite.conversationId === conversationId && favorite.messageId === messageId;

/** The ids of a conversation's favourite messages. */
export function favoriteMessageIds(conversationId: string): ReadonlySet<string | undefined> {
  // A set, so that whoever draws a history can look up each message without searching all
  // favourites. The type allows undefined because messageId is optional in a favourite.
  return new Set(
    state.favorites
      .filter((favorite) => favorite.type === 'message' && favorite.conversationId === conversationId)
      .map(({ messageId }) => messageId),
  );
}

/** Adds or removes a favourite, which is a copy of the message as it is now. */
export function toggleMessageFavorite(
  conversationId: string,
  { id, text, role, timestamp, voiceJp = '' }: ChatMessage,
) {
  const isThis = favoriteOf(conversationId, id);
  if (state.favorites.some(isThis)) {
    // Removes every favourite of this message, should there be more than one.
    state.favorites = state.favorites.filter((favorite) => !isThis(favorite));
  } else {
    const createdAt = new Date().toISOString();
    // Appended at the end, which is what keeps the list oldest first. Being a copy, the favourite
    // can still be read after its conversation is deleted.
    state.favorites.push({
      id: generateId(),
      type: 'message',
      createdAt,
      conversationId,
      messageId: id,
      text,
      role,
      timestamp,
      voiceJp,
    });
  }
  saveFavorites();
}

export function removeFavorite(id: string) {
  state.favorites = state.favorites.filter((favorite) => favorite.id !== id);
  saveFavorites();
}

/**
 * A null id, as when no favourite is open, matches nothing and gives null.
 */
export const findFavorite = (id: string | null) => state.favorites.find((favorite) => favorite.id === id) ?? null;

/** The favourites of a tab whose text contains `search`, oldest first. */
export function getNotesData(tab: Favorite['type'], search = ''): Favorite[] {
  // A blank search becomes the empty string, which every text contains, so the whole tab is
  // returned.
  const keyword = search.trim().toLowerCase();
  return state.favorites.filter(
    (favorite) => favorite.type === tab && favoriteText(favorite).toLowerCase().includes(keyword),
  );
}

export const favoriteSpeaker = ({ type, role }: Favorite) =>
  type === 'quote' ? 'quote' : role === 'user' ? 'user' : 'ai';

/**
 * The search and the pages both use this text, so what is found is what is shown. A favourite
 * without a text counts as empty.
 */
export const favoriteText = ({ text }: Favorite) => messageDisplayText(withPictureNotes(String(text ?? '')));
