/** The page of favourites: messages and quotes of the day. */
import { findConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { conversationTitle } from '../../state/conversation-records.ts';
import { userDisplayName } from '../../state/profile.ts';
import type { Favorite } from '../../state/records.ts';
import { enterPage, leavePage, switchConversation, view } from '../../state/view.ts';
import { markChosen } from '../../ui/choice.ts';
import { onSearch, searchedWords } from '../../ui/composition.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { closablePanel, type ClosablePanel, giveFocusBack } from '../../ui/overlay.ts';
import { draw, html, icon, repeat, type TemplateResult } from '../../ui/template.ts';
import { timeOfDay } from '../../ui/time-of-day.ts';
import { showMessage } from '../history/history-view.ts';
import { favoriteSpeaker, favoriteText, findFavorite, getNotesData, removeFavorite } from './favorites.ts';

/**
 * Looked up when the module loads, so the page's markup must be there by then.
 */
const search = elements.notesSearch as HTMLInputElement;
const tabs = document.querySelectorAll<HTMLElement>('.notes-tab');

/**
 * Connects the page once. The detail panel is set up first, because clicks on the cards rely on
 * it.
 */
export function startNotesPage() {
  startFavoriteDetail(removeFavoriteWithConfirm);
  elements.exitNotesBtn!.addEventListener('click', () => {
    leavePage();
    // The page that held the focus is gone now, so the button in the notes' name takes it.
    giveFocusBack(elements.notesBtn);
  });
  onSearch(search, renderNotesPage);
  for (const tab of tabs) {
    tab.addEventListener('click', () => {
      // The tab is kept in the state and not read from the buttons, so every later drawing,
      // whatever caused it, shows the same one.
      state.notesTab = tab.dataset.tab as Favorite['type'];
      renderNotesPage();
    });
  }
  // Redraws only while the page is shown. A change of view counts too, which is how the page gets
  // drawn on entering; the profile matters for the user's name on the cards.
  for (const change of [changes.favorites, changes.view, changes.profile])
    change.add(() => view.page === 'notes' && renderNotesPage());
  // The badge lies outside the page, so it follows the favourites whether or not the page is open.
  changes.favorites.add(updateNotesBadge);
  updateNotesBadge();
}

/**
 * Only changes the view; the listener set up in startNotesPage does the drawing.
 */
export const enterNotesMode = () => enterPage('notes');

function updateNotesBadge() {
  const count = state.favorites.length;
  // 99 favourites show as "99", 100 as "99+", which keeps the badge narrow.
  elements.notesBadge!.textContent = count > 99 ? '99+' : String(count);
  elements.notesBadge!.classList.toggle('hidden', count === 0);
}

function renderNotesPage() {
  const notes = getNotesData(state.notesTab, searchedWords(search));
  markChosen(tabs, (tab) => tab.dataset.tab === state.notesTab, 'tab-active');
  elements.notesCount!.textContent = `共 ${notes.length} 条`;
  elements.notesEmpty!.classList.toggle('hidden', notes.length > 0);
  // An empty list has two reasons: a search without a match, or no favourites in this tab yet.
  elements.notesEmpty!.querySelector('p')!.textContent = search.value.trim()
    ? '没有找到'
    : '还没有收藏，去和欧丝翠聊聊天吧';
  // Keyed by id, so that each card's elements stay with their favourite when another one is
  // removed.
  draw(
    elements.notesGrid!,
    repeat(notes, ({ id }) => id, noteCard),
  );
}

function noteCard(note: Favorite): TemplateResult {
  const speaker = favoriteSpeaker(note);
  const remove = (event: Event) => {
    // Otherwise the click would reach the card as well and open the favourite that is about to be
    // removed.
    event.stopPropagation();
    void removeFavoriteWithConfirm(note.id);
  };
  // A click anywhere on the card opens the note. For the keyboard, the text is the button.
  return html`<article class="note-card" @click=${() => openFavoriteDetail(note.id)}>
    <div class="note-head">
      <span class="note-role-badge note-role-${speaker}"
        >${{ quote: '金句', user: userDisplayName(), ai: '欧丝翠' }[speaker]}</span
      >
      <span class="truncate">${timeOfDay(note.source || note.timestamp)}</span>
      <button
        type="button"
        class="btn-icon btn-icon-sm note-remove-btn"
        title="取消收藏"
        aria-label="取消收藏"
        @click=${remove}
      >
        ${icon('x', 'icon icon-16')}
      </button>
    </div>
    <button type="button" class="note-open">
      <span class="note-text ruled">${favoriteText(note) || '[图片]'}</span>
    </button>
  </article>`;
}

/**
 * Serves both the cards and the detail panel. It does not close the panel itself: the listener in
 * startFavoriteDetail does so once the open favourite can no longer be found.
 */
async function removeFavoriteWithConfirm(id: string) {
  if (await showCustomConfirm('确认取消收藏？')) removeFavorite(id);
}

/**
 * The key comes from favoriteSpeaker. For a quote the speaker is empty, and the source stands in
 * its place.
 */
const KINDS = {
  quote: { kind: '每日金句', speaker: '' },
  user: { kind: 'You 的消息', speaker: '你' },
  ai: { kind: '欧丝翠的回复', speaker: '欧丝翠' },
};

/**
 * Unset until startFavoriteDetail has run; opening or collapsing a favourite before that would
 * fail.
 */
let panel: ClosablePanel;

function startFavoriteDetail(remove: (id: string) => void) {
  panel = closablePanel(elements.notesOverlay!, elements.detailClose!, collapseFavorite);
  // Both buttons belong to a panel shared by all favourites, so they read the selected id at the
  // click and not when they are connected.
  elements.detailRemoveBtn!.addEventListener(
    'click',
    () => state.selectedFavoriteId && remove(state.selectedFavoriteId),
  );
  elements.detailJumpBtn!.addEventListener('click', () => jumpToOriginal(findFavorite(state.selectedFavoriteId)));
  // The open favourite may have been removed, here or on another device.
  changes.favorites.add(
    () => state.selectedFavoriteId && !findFavorite(state.selectedFavoriteId) && collapseFavorite(),
  );
}

/** Shows a favourite in full, with a link to the message in its conversation. */
function openFavoriteDetail(id: string) {
  const favorite = findFavorite(id);
  if (!favorite) return;
  // Set before the panel opens, because its buttons and the listener for removed favourites go by
  // this id.
  state.selectedFavoriteId = id;
  const { type, source = '', timestamp = '', conversationId } = favorite;
  const { kind, speaker } = KINDS[favoriteSpeaker(favorite)];
  // Null for a quote and for a message whose conversation is gone. The link is then hidden, and
  // the text still shows because the favourite holds its own copy.
  const conversation = type === 'message' ? findConversation(conversationId ?? null) : null;
  elements.detailTypeBadge!.textContent = kind;
  elements.detailRole!.textContent = speaker || source;
  draw(elements.detailTimestamp!, timeOfDay(timestamp));
  elements.detailText!.textContent = favoriteText(favorite);
  elements.detailConvTitle!.textContent = conversationTitle(conversation);
  elements.detailContextSection!.classList.toggle('hidden', !conversation);
  elements.detailJumpBtn!.classList.toggle('hidden', !conversation);
  panel.open();
}

/**
 * Used for closing by hand, after a removal and before a jump. With the id already null, the
 * listener for removed favourites has nothing more to do.
 */
function collapseFavorite() {
  state.selectedFavoriteId = null;
  panel.close();
}

function jumpToOriginal(favorite: Favorite | null) {
  const conversation = findConversation(favorite?.conversationId ?? null);
  // Checked before anything closes: without a conversation to go to, the panel stays open as it
  // is.
  if (!conversation) return;
  collapseFavorite();
  switchConversation(conversation.id);
  // Needs the conversation opened by the line above. Opening comes first, then the message is
  // sought in that history.
  showMessage(favorite!.messageId ?? '');
  // Keyboard users continue in the history. Without preventScroll, the browser could move the page
  // away from the message just shown.
  elements.conversationHistory!.focus({ preventScroll: true });
}
