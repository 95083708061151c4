/** The page of what the person has kept: messages and quotes of the day. */
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { userDisplayName } from '../../state/profile/index.ts';
import type { Favorite } from '../../state/records.ts';
import { enterPage, leavePage, view } from '../../state/view.ts';
import { build, buildButton, icon } from '../../ui/build.ts';
import { markChosen } from '../../ui/choice.ts';
import { setChildren } from '../../ui/children.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { keepFocus } from '../../ui/keep-focus.ts';
import { giveFocusBack } from '../../ui/overlay.ts';
import { showTimeOfDay } from '../../ui/time-of-day.ts';
import { favoriteSpeaker, favoriteText, getNotesData, removeFavorite } from './favorites.ts';
import { openFavoriteDetail, startFavoriteDetail } from './note-detail.ts';

const search = elements.notesSearch as HTMLInputElement;
const tabs = document.querySelectorAll<HTMLElement>('.notes-tab');

/** What is kept never changes, so neither does its card. */
const cards = new Map<string, { element: HTMLElement; speaker: HTMLElement }>();

export function startNotesPage() {
  startFavoriteDetail(removeFavoriteWithConfirm);
  elements.exitNotesBtn!.addEventListener('click', () => {
    leavePage();
    giveFocusBack(elements.notesBtn);
  });
  search.addEventListener('input', renderNotesPage);
  for (const tab of tabs) {
    tab.addEventListener('click', () => {
      state.notesTab = tab.dataset.tab as Favorite['type'];
      renderNotesPage();
    });
  }
  for (const change of [changes.favorites, changes.view, changes.profile])
    change.add(() => view.page === 'notes' && renderNotesPage());
  changes.favorites.add(updateNotesBadge);
  updateNotesBadge();
}

export const enterNotesMode = () => enterPage('notes');

function updateNotesBadge() {
  const count = state.favorites.length;
  elements.notesBadge!.textContent = count > 99 ? '99+' : String(count);
  elements.notesBadge!.classList.toggle('hidden', count === 0);
}

function renderNotesPage() {
  const notes = getNotesData(state.notesTab, search.value);
  markChosen(tabs, (tab) => tab.dataset.tab === state.notesTab, 'tab-active');
  elements.notesCount!.textContent = `共 ${notes.length} 条`;
  elements.notesEmpty!.classList.toggle('hidden', notes.length > 0);
  elements.notesEmpty!.querySelector('p')!.textContent = search.value.trim()
    ? '没有找到'
    : '还没有收藏，去和欧丝翠聊聊天吧';
  keepFocus(elements.notesGrid!, () => setChildren(elements.notesGrid!, notes.map(drawCard)));
}

function drawCard(note: Favorite): HTMLElement {
  const card = cards.get(note.id) ?? createCard(note);
  cards.set(note.id, card);
  card.speaker.textContent = { quote: '金句', user: userDisplayName(), ai: '欧丝翠' }[favoriteSpeaker(note)];
  return card.element;
}

function createCard(note: Favorite) {
  const remove = build('button', 'btn-icon btn-icon-sm note-remove-btn', icon('x', 'icon icon-16'));
  Object.assign(remove, { type: 'button', title: '取消收藏', ariaLabel: '取消收藏' });
  remove.addEventListener('click', (event) => {
    event.stopPropagation();
    void removeFavoriteWithConfirm(note.id);
  });
  const speaker = build('span', `note-role-badge note-role-${favoriteSpeaker(note)}`);
  const when = build('span', 'truncate');
  showTimeOfDay(when, note.source || note.timestamp);
  const open = buildButton('note-open', {}, build('span', 'note-text ruled', favoriteText(note) || '[图片]'));
  const element = build('article', 'note-card', build('div', 'note-head', speaker, when, remove), open);
  // Whoever aims at the card needn't hit the text.
  element.addEventListener('click', () => openFavoriteDetail(note.id));
  return { element, speaker };
}

async function removeFavoriteWithConfirm(id: string) {
  if (await showCustomConfirm('确认取消收藏？')) removeFavorite(id);
}
