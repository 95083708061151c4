/** The sidebar's conversations, by folder and searched by title. */
import { memory } from '../../chat/services.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { Conversation } from '../../state/records.ts';
import { switchConversation, view } from '../../state/view.ts';
import { build, icon } from '../../ui/build.ts';
import { setChildren } from '../../ui/children.ts';
import { elements } from '../../ui/elements.ts';
import { keepFocus } from '../../ui/keep-focus.ts';
import { onLongPress } from '../../ui/long-press.ts';
import { whenNearScreen } from '../../ui/near-screen.ts';
import { walkRows } from '../../ui/walk-rows.ts';
import { createConversation, togglePin, toggleStar } from '../lifecycle/conversations.ts';
import { foldersOf, moveConversationsToCategory, UNFILED, type Folder } from '../lifecycle/folders.ts';
import {
  deleteCategory,
  deleteConversation,
  promptCreateCategory,
  renameCategoryPrompt,
  renameConversation,
} from '../lifecycle/questions.ts';
import { actionButton, createConversationItem } from './conversation-item.ts';
import { openCategoryContextMenu, openConversationContextMenu } from './menus.ts';

const list = elements.folderList!;
const search = elements.sidebarSearchInput as HTMLInputElement;
const clear = elements.sidebarSearchClear!;

const keys = walkRows(list, '[role="row"]');

// What is drawn stays, by conversation and by folder.
const items = new Map<string, ReturnType<typeof createConversationItem>>();
const sections = new Map<string, ReturnType<typeof createSection>>();

const ACTIONS: Readonly<Record<string, (id: string) => unknown>> = {
  star: toggleStar,
  pin: togglePin,
  rename: renameConversation,
  delete: deleteConversation,
  'rename-folder': renameCategoryPrompt,
  'delete-folder': deleteCategory,
};

let nextFrame = 0;

export function startFolderList() {
  elements.newConversationBtn!.addEventListener('click', () => createConversation());
  elements.newCategoryBtn!.addEventListener('click', () => promptCreateCategory());
  bindSearch();
  bindRows();
  bindDragging();
  whenNearScreen(list, (item) => items.get((item as HTMLElement).dataset.convId ?? '')?.comeNear());
  for (const change of [changes.conversations, changes.cards, changes.view]) change.add(renderFolderListSoon);
  renderFolderList();
}

const renderFolderListSoon = () => void (nextFrame ||= requestAnimationFrame(renderFolderList));

function renderFolderList() {
  nextFrame = 0;
  keepFocus(list, drawList);
  keys.settle(list.querySelector('.sidebar-item-active') ?? list.querySelector('.conversation-item'));
  forgetRemoved();
}

function drawList() {
  const { conversations, categories } = state;
  document.getElementById('convCountLabel')!.textContent =
    `${conversations.length} 段旅途 · ${categories.length} 个分类`;
  if (conversations.length + categories.length === 0) return setChildren(list, [emptyNotice]);

  const keyword = search.value.trim().toLowerCase();
  const matches = ({ title = '' }: Conversation) => title.toLowerCase().includes(keyword);
  const pinned = conversations.filter((conversation) => conversation.isPinned && matches(conversation));
  const shown = foldersOf(conversations).flatMap(({ id, name, conversations: all }) => {
    const rows = all.filter((conversation) => !conversation.isPinned && matches(conversation));
    // An empty folder waits for its first conversation, and "no folder" for one that is dragged there. The search leaves both out.
    const isShown = rows.length > 0 || (!keyword && (id !== UNFILED || isDragging));
    return isShown ? drawSection({ id, name, conversations: rows }, all.length) : [];
  });
  const found = pinned.length > 0 ? [pinnedLabel, drawRows(pinnedRows, pinned), ...shown] : shown;
  setChildren(list, found.length > 0 ? found : [nothingFound]);
}

const emptyNotice = build('div', 'side-empty', build('strong', '', '还没有对话'), '和欧丝翠开启一段旅途吧');
const nothingFound = build('div', 'side-empty', '没有找到');
const pinnedLabel = headRow('conversation-pinned-label', icon('pin'), build('span', '', '置顶'));
const pinnedRows = build('div', '');

function drawSection(folder: Folder, count: number): HTMLElement[] {
  const section = sections.get(folder.id) ?? createSection(folder.id);
  sections.set(folder.id, section);
  section.name.textContent = folder.name;
  section.count.textContent = String(count);
  section.header.ariaLabel = `${folder.name}，${count} 个对话`;
  return [section.header, drawRows(section.rows, folder.conversations)];
}

/** Stands above its conversations. */
function headRow(className: string, face: Element, ...cells: HTMLElement[]): HTMLElement {
  for (const cell of cells) cell.role = 'gridcell';
  return Object.assign(build('div', className, face, ...cells), { role: 'row', ariaLevel: '1', tabIndex: -1 });
}

function createSection(folderId: string) {
  const name = build('span', 'folder-name truncate');
  const count = build('span', 'folder-count');
  const remove = actionButton('delete-folder', 'trash', '删除');
  remove.classList.add('danger');
  const actions = build('span', 'folder-actions', actionButton('rename-folder', 'pencil', '重命名'), remove);
  const isFolder = folderId !== UNFILED;
  const face = icon('folder', `icon folder-header-icon${isFolder ? '' : ' folder-header-unfiled'}`);
  const header = headRow('folder-header', face, name, count, ...(isFolder ? [actions] : []));
  header.dataset.folderId = folderId;
  return { header, name, count, rows: build('div', '') };
}

function drawRows(box: HTMLElement, conversations: readonly Conversation[]): HTMLElement {
  const activeId = view.page === 'diary' ? state.diaryFilterConvId : state.currentConversationId;
  const rows = conversations.map((conversation) => {
    const item = items.get(conversation.id) ?? createConversationItem(conversation.id);
    items.set(conversation.id, item);
    item.draw(conversation, conversation.id === activeId);
    item.element.draggable = !view.narrow;
    return item.element;
  });
  setChildren(box, rows);
  return box;
}

function forgetRemoved() {
  const ids = new Set(state.conversations.map(({ id }) => id));
  for (const id of items.keys()) if (!ids.has(id)) items.delete(id);
}

function bindRows() {
  list.addEventListener('click', ({ target }) => {
    const row = (target as Element).closest<HTMLElement>('[data-conv-id], [data-folder-id]');
    const action = (target as Element).closest<HTMLElement>('[data-action]')?.dataset.action;
    const id = row?.dataset.convId;
    if (action) ACTIONS[action]!(id ?? row!.dataset.folderId!);
    else if (id) openRow(id);
  });
  list.addEventListener('keydown', ({ key, target }) => {
    const id = (target as HTMLElement).dataset.convId;
    if (!id || key !== 'Enter') return;
    openRow(id);
    // The list makes way for the conversation.
    elements.textInput!.focus();
  });
  onLongPress(list, '[data-conv-id]', (row) => openConversationContextMenu(row.dataset.convId!, row));
  onLongPress(list, '[data-folder-id]', (header) => openCategoryContextMenu(header.dataset.folderId!, header));
}

function openRow(id: string) {
  if (view.page === 'diary') memory.current?.focusDiaryGroup(id);
  else switchConversation(id);
}

function bindSearch() {
  const render = () => {
    clear.classList.toggle('hidden', !search.value);
    renderFolderList();
    // What is found begins at the top, wherever the list was.
    list.scrollTop = 0;
  };
  const empty = () => {
    search.value = '';
    render();
  };
  search.addEventListener('input', render);
  search.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !search.value) return;
    // The drawer around it stays.
    event.stopPropagation();
    empty();
  });
  clear.addEventListener('click', () => {
    empty();
    search.focus();
  });
}

let isDragging = false;

/** A conversation is dragged onto a folder's header. */
function bindDragging() {
  const MARK = 'bg-white/60';
  const headerAt = ({ target }: Event) => (target as Element).closest<HTMLElement>('[data-folder-id]');
  list.addEventListener('dragstart', ({ target, dataTransfer }) => {
    // It may also be selected text.
    const row = target instanceof HTMLElement ? target : null;
    if (!row?.dataset.convId || !dataTransfer) return;
    dataTransfer.setData('text/plain', row.dataset.convId);
    dataTransfer.effectAllowed = 'move';
    row.classList.add('opacity-50');
    isDragging = true;
    renderFolderListSoon();
  });
  list.addEventListener('dragend', ({ target }) => {
    if (target instanceof HTMLElement) target.classList.remove('opacity-50');
    isDragging = false;
    renderFolderListSoon();
  });
  list.addEventListener('dragover', (event) => {
    const header = headerAt(event);
    if (!header) return;
    event.preventDefault();
    header.classList.add(MARK);
  });
  list.addEventListener('dragleave', (event) => headerAt(event)?.classList.remove(MARK));
  list.addEventListener('drop', (event) => {
    const header = headerAt(event);
    if (!header) return;
    event.preventDefault();
    header.classList.remove(MARK);
    const id = event.dataTransfer?.getData('text/plain');
    if (id) moveConversationsToCategory([id], header.dataset.folderId!);
  });
}
