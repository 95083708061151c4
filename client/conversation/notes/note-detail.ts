/** A favourite in full, with a link to the message in its conversation. */
import { findConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { Favorite } from '../../state/records.ts';
import { switchConversation } from '../../state/view.ts';
import { closablePanel, type ClosablePanel } from '../../ui/overlay.ts';
import { elements } from '../../ui/elements.ts';
import { draw } from '../../ui/template.ts';
import { timeOfDay } from '../../ui/time-of-day.ts';
import { showMessage } from '../history/history-view.ts';
import { favoriteSpeaker, favoriteText, findFavorite } from './favorites.ts';

/**
 * A quote has no fixed speaker; the empty string makes openFavoriteDetail show the quote's source
 * instead.
 */
const KINDS = {
  quote: { kind: '每日金句', speaker: '' },
  user: { kind: 'You 的消息', speaker: '你' },
  ai: { kind: '欧丝翠的回复', speaker: '欧丝翠' },
};

/**
 * Set by startFavoriteDetail, which must therefore run before a favourite is opened.
 */
let panel: ClosablePanel;

export function startFavoriteDetail(remove: (id: string) => void) {
  panel = closablePanel(elements.notesOverlay!, elements.detailClose!, collapseFavorite);
  elements.detailRemoveBtn!.addEventListener(
    'click',
    () => state.selectedFavoriteId && remove(state.selectedFavoriteId),
  );
  // The open favourite is looked up at the click, since the one panel serves all favourites in
  // turn.
  elements.detailJumpBtn!.addEventListener('click', () => jumpToOriginal(findFavorite(state.selectedFavoriteId)));
  // The favourite was removed, here or on another device.
  changes.favorites.add(
    () => state.selectedFavoriteId && !findFavorite(state.selectedFavoriteId) && collapseFavorite(),
  );
}

export function openFavoriteDetail(id: string) {
  const favorite = findFavorite(id);
  // The favourite may be gone by the time it is clicked; then nothing opens and the state stays as
  // it was.
  if (!favorite) return;
  state.selectedFavoriteId = id;
  const { type, source = '', timestamp = '', conversationId } = favorite;
  const { kind, speaker } = KINDS[favoriteSpeaker(favorite)];
  // Only a message leads back to a conversation, and that may have been deleted since. Without
  // one, the section and the jump button below are hidden, while the copied text still shows.
  const conversation = type === 'message' ? findConversation(conversationId ?? null) : null;
  elements.detailTypeBadge!.textContent = kind;
  elements.detailRole!.textContent = speaker || source;
  draw(elements.detailTimestamp!, timeOfDay(timestamp));
  elements.detailText!.textContent = favoriteText(favorite);
  elements.detailConvTitle!.textContent = conversation?.title || '未命名对话';
  elements.detailContextSection!.classList.toggle('hidden', !conversation);
  elements.detailJumpBtn!.classList.toggle('hidden', !conversation);
  panel.open();
}

/**
 * The id is cleared before the panel closes, so the listener for removed favourites finds nothing
 * left to close.
 */
function collapseFavorite() {
  state.selectedFavoriteId = null;
  panel.close();
}

/**
 * The order matters: the panel goes first, then the conversation opens, and only then can its
 * history show the message. The focus comes last and does not scroll, so the message stays in
 * sight.
 */
function jumpToOriginal(favorite: Favorite | null) {
  const conversation = findConversation(favorite?.conversationId ?? null);
  if (!conversation) return;
  collapseFavorite();
  switchConversation(conversation.id);
  showMessage(favorite!.messageId ?? '');
  elements.conversationHistory!.focus({ preventScroll: true });
}
