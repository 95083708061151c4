/** The sidebar's conversations, by folder and searched by title. */
import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { switchConversation, view } from '../../state/view.ts';
import { onSearch, searchedWords } from '../../ui/composition.ts';
import { elements } from '../../ui/elements.ts';
import { emptyByEscape, navigateByArrows } from '../../ui/keyboard.ts';
import { supportsVisibilityEvents, whenNearScreen } from '../../ui/near-screen.ts';
import { draw, html, icon, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import { focusComposer } from '../composer/composer.ts';
import { createConversation } from '../lifecycle/conversations.ts';
import { moveConversationsToCategory, UNFILED, type Folder } from '../lifecycle/folders.ts';
import { deleteCategory, promptCreateCategory, renameCategoryPrompt } from '../lifecycle/questions.ts';
import { actionButton, conversationRowContent } from './conversation-row.ts';
import { conversationSections, countsText, NOTHING_FOUND } from './sections.ts';
import { slicedList } from './sliced-list.ts';

const list = elements.folderList!;
const search = elements.sidebarSearchInput as HTMLInputElement;
const clear = elements.sidebarSearchClear!;

const keys = navigateByArrows(list, '[role="row"][tabindex]');

const { drawSoon, drawAnew, start } = slicedList({ mayDraw: () => !view.narrow, drawRows });

/**
 * Conversations whose rows have been near the screen. Any other row has only its title, for the browser's own search.
 * Right after the start, no row has more: the first date alone costs more than all titles.
 */
const rowsSeen = new Set<string>();

/** The conversation that is being dragged, and the folder that it is over. */
const drag = { id: '', folderId: '' };

export function startFolderList() {
  elements.newConversationBtn!.addEventListener('click', ({ detail }) => {
    // A double click would leave an empty conversation behind.
    if (detail < 2) createConversation();
    focusComposer();
  });
  elements.newCategoryBtn!.addEventListener('click', () => promptCreateCategory());
  bindSearch();
  whenNearScreen(list, (row) => {
    const id = (row as HTMLElement).dataset.convId!;
    if (rowsSeen.has(id)) return;
    rowsSeen.add(id);
    drawSoon();
  });
  start();
}

function drawRows(maxRows: number): boolean {
  const { conversations, categories } = state;
  document.getElementById('convCountLabel')!.textContent = countsText();
  const rows = listRows();
  const notice = conversations.length + categories.length > 0 ? NOTHING_FOUND : NO_CONVERSATIONS;
  draw(
    list,
    rows.length > 0
      ? repeat(
          rows.slice(0, maxRows),
          ({ key }) => key,
          ({ content }) => content(),
        )
      : html`<div role="row"><div class="side-empty" role="gridcell">${notice}</div></div>`,
  );
  if (rows.length > maxRows) return false;
  // The Tab stop is set once all rows are there: it is the open conversation, wherever that is in the list.
  keys.settle(list.querySelector('.sidebar-item-active') ?? list.querySelector('.conversation-item'));
  return true;
}

const NO_CONVERSATIONS = html`<strong>还没有对话</strong>和欧丝翠开启一段旅途吧`;

interface Row {
  key: string;
  content(): TemplateResult;
}

/**
 * All rows of the list. Headers and conversations are one list, so that a conversation's row stays the same element in
 * any folder.
 */
function listRows(): Row[] {
  const { keyword, pinned, folders } = conversationSections(searchedWords(search));
  const activeId = state.currentConversationId;
  const rowsOf = (conversations: Conversation[]) =>
    conversations.map((conversation) => ({
      key: conversation.id,
      content: () => conversationRow(conversation, conversation.id === activeId),
    }));
  const sections = folders.flatMap((folder) => {
    const { id, listed } = folder;
    // Empty folders are shown so that conversations can be dropped on them. A search leaves them out.
    const isShown = listed.length > 0 || (!keyword && (id !== UNFILED || drag.id !== ''));
    return isShown ? [{ key: `folder/${id}`, content: () => folderHeader(folder) }, ...rowsOf(listed)] : [];
  });
  return pinned.length > 0
    ? [{ key: 'pinned', content: () => PINNED_LABEL }, ...rowsOf(pinned), ...sections]
    : sections;
}

const PINNED_LABEL = html`<div class="conversation-pinned-label" role="row" aria-level="1" tabindex="-1">
  ${icon('pin')}<span role="gridcell">置顶</span>
</div>`;

function folderHeader({ id, name, conversations: { length: count } }: Folder): TemplateResult {
  const isUnfiled = id === UNFILED;
  return html`<div
    class="folder-header${drag.folderId === id ? ' bg-white/60' : ''}"
    data-folder-id=${id}
    role="row"
    aria-level="1"
    aria-label="${name}，${count} 个对话"
    tabindex="-1"
    @dragover=${(event: DragEvent) => {
      event.preventDefault();
      showDrag({ folderId: id });
    }}
    @dragleave=${() => showDrag({ folderId: '' })}
    @drop=${(event: DragEvent) => dropOnFolder(event, id)}
  >
    ${icon('folder', `icon folder-header-icon${isUnfiled ? ' folder-header-unfiled' : ''}`)}
    <span class="folder-name truncate" role="gridcell">${name}</span>
    <span class="folder-count" role="gridcell">${count}</span>
    ${
      isUnfiled
        ? nothing
        : html`<span class="folder-actions" role="gridcell"
            >${actionButton('rename-folder', 'pencil', '重命名', () => renameCategoryPrompt(id))}${actionButton(
              'delete-folder',
              'trash',
              '删除',
              () => deleteCategory(id),
            )}</span
          >`
    }
  </div>`;
}

function conversationRow(conversation: Conversation, isActive: boolean): TemplateResult {
  const { id, title = '', isStarred } = conversation;
  return html`<div
    class="conversation-item${isActive ? ' sidebar-item-active' : ''}${drag.id === id ? ' opacity-50' : ''}"
    data-conv-id=${id}
    role="row"
    aria-level="2"
    aria-label=${isStarred ? `${title}，已收藏` : title}
    aria-current=${isActive}
    tabindex="-1"
    draggable="true"
    @click=${({ target }: Event) => (target as Element).closest('button') ?? open(id)}
    @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && isOnRow(event) && openByKey(event, id)}
    @dragstart=${(event: DragEvent) => isOnRow(event) && startDrag(event, id)}
    @dragend=${() => showDrag({ id: '' })}
  >${rowsSeen.has(id) || !supportsVisibilityEvents ? conversationRowContent(conversation) : html`<span role="gridcell">${title}</span>`}</div>`;
}

function open(id: string) {
  switchConversation(id);
  focusComposer();
}

function openByKey(event: KeyboardEvent, id: string) {
  // Otherwise the same key press would also write a line break into the composer, which gets the focus.
  event.preventDefault();
  open(id);
}

/**
 * Whether an event belongs to the row itself. Buttons in it have keys of their own, and selected text in it can be
 * dragged, too.
 */
const isOnRow = ({ target, currentTarget }: Event) => target === currentTarget;

function startDrag({ dataTransfer }: DragEvent, id: string) {
  if (!dataTransfer) return;
  dataTransfer.setData('text/plain', id);
  dataTransfer.effectAllowed = 'move';
  showDrag({ id });
}

function dropOnFolder(event: DragEvent, folderId: string) {
  event.preventDefault();
  showDrag({ folderId: '' });
  const id = event.dataTransfer?.getData('text/plain');
  if (id) moveConversationsToCategory([id], folderId);
}

function showDrag(change: Partial<typeof drag>) {
  Object.assign(drag, change);
  drawSoon();
}

function bindSearch() {
  const render = () => {
    clear.classList.toggle('hidden', !search.value);
    drawAnew();
    list.scrollTop = 0;
  };
  onSearch(search, render);
  emptyByEscape(search, render);
  clear.addEventListener('click', () => {
    search.value = '';
    render();
    search.focus();
  });
}
