/** The conversations on the home view of a narrow page, in sections that can be folded. */
import { timeOrDay } from '../../base/text.ts';
import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { switchConversation, view } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';
import { navigateByArrows } from '../../ui/keyboard.ts';
import { onLongPress } from '../../ui/long-press.ts';
import { supportsVisibilityEvents, whenNearScreen } from '../../ui/near-screen.ts';
import { draw, html, icon, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import { focusComposer } from '../composer/composer.ts';
import { UNTITLED } from '../lifecycle/auto-title.ts';
import { movedToFolder, UNFILED } from '../lifecycle/folders.ts';
import { personaFace } from '../persona-face.ts';
import { STARRED } from './conversation-row.ts';
import { playFold } from './fold.ts';
import { homeSearch, startHomeSearch } from './home-search.ts';
import { conversationPreviewText } from './last-words.ts';
import { openCategoryContextMenu, openConversationContextMenu } from './row-menus.ts';
import { conversationSections, NOTHING_FOUND } from './sections.ts';
import { isSelected, isSelecting, selectionChanged, startSelection, toggleSelected } from './selection.ts';
import { slicedList } from './sliced-list.ts';

/**
 * Stands beside folder ids in `folded` and as a section's key, so no folder may have this id.
 */
const PINNED = '__pinned__';

/** The sections that the user has folded, until the page is loaded anew. */
const folded = new Set<string>();

/**
 * The rows that come near the screen together. One by one, the browser would take too long to watch thousands. A row
 * gets only its title before that, and stays as it is while it is far away again.
 */
const GROUP_ROWS = 20;
/**
 * Holds ids such as "trips/0", a section and a position in it. They name places, not
 * conversations: a group stays near when other rows move into it.
 */
const groupsNear = new Set<string>();

const list = document.getElementById('mobileConvList')!;
/**
 * Rows of a folded section stay in the page but are inert, so the arrow keys and the Tab stop have
 * to pass them over.
 */
const UNFOLDED_ROW = '.mm-sec-clip:not([inert]) .mm-conv-row';
const keys = navigateByArrows(list, `.mm-sec-head, ${UNFOLDED_ROW}`);
const { drawSoon, drawNow, drawAnew, start } = slicedList({
  // `isTouched` is declared further down, so this may be called only once the module has loaded.
  // Before that, reading it would throw.
  mayDraw: () => view.narrow && view.mainPart === 'home' && !isTouched,
  drawRows,
});

/** Whether a finger is on the list. Its tap hits what is under it when it leaves, so no row may move before that. */
let isTouched = false;
/** How long the click may take that follows a touch. */
const CLICK_DELAY_MS = 100;

/** The box of each conversation's row, so that the row stays the same element in any section. */
const rowBoxes = new Map<string, HTMLElement>();

interface Section {
  id: string;
  name: string;
  conversations: Conversation[];
}

/**
 * Connects everything that can change the list, then starts the drawing. Selection and moves to
 * folders reach it through their own hooks, so those modules need not know this one.
 */
export function startHomeList() {
  startSelection();
  selectionChanged.add(drawSoon);
  movedToFolder.add(unfoldSection);
  startHomeSearch(() => {
    // New words give a new list, so it is drawn afresh and the home view goes back to its top.
    drawAnew();
    elements.initialState!.scrollTop = 0;
  });
  onLongPress(list, '[data-conv-id]', openConversationContextMenu);
  onLongPress(list, '[data-folder-id]', openCategoryContextMenu);
  holdRowsUnderFinger();
  const groupOf = (group: Element) => (group as HTMLElement).dataset.group!;
  whenNearScreen(
    list,
    (group) => {
      // The group's rows have only their titles so far. The next draw finds the id here and fills
      // them in.
      groupsNear.add(groupOf(group));
      drawSoon();
    },
    (group) => groupsNear.delete(groupOf(group)),
  );
  start();
}

/** Shows the conversations of a section that the user has folded. `id` is that of the folder, or `UNFILED` or `PINNED`. */
export function unfoldSection(id: string) {
  // `delete` is true only if the section was folded, so an open one costs no draw.
  if (folded.delete(id)) drawSoon();
}

/**
 * Keeps `isTouched` true from the press until the click has arrived, or until it is clear that
 * none will. Draws held back meanwhile are made up for by the one that `letGo` asks for.
 */
function holdRowsUnderFinger() {
  let clickTimer: ReturnType<typeof setTimeout> | undefined;
  const letGo = () => {
    clearTimeout(clickTimer);
    if (isTouched) drawSoon();
    isTouched = false;
  };
  list.addEventListener('pointerdown', () => {
    clearTimeout(clickTimer);
    isTouched = true;
  });
  // In the capture phase this runs before the row's or header's own click handler, so the hold is
  // already over when that handler wants to draw.
  list.addEventListener('click', letGo, true);
  // The touch has become a scroll, which brings rows that must be drawn.
  document.addEventListener('pointercancel', letGo, true);
  // Listens on the document because the finger may leave the screen outside the list. If a click
  // follows in time, it lets go first and clears this timer.
  document.addEventListener('pointerup', () => (clickTimer = setTimeout(letGo, CLICK_DELAY_MS)), true);
}

/**
 * Draws sections until `maxRows` is used up, a header counting as one row. With 50 and sections of
 * 30 and 40 conversations, the first leaves 50 - 31 = 19, the second gets 19 rows and leaves -1,
 * and later sections wait. Returns false then, as more may be left to draw.
 */
function drawRows(maxRows: number): boolean {
  let room = maxRows;
  const isSearching = homeSearch().trim() !== '';
  const sections = listSections().flatMap((section) => {
    if (room <= 0) return [];
    const rows = section.conversations.slice(0, room);
    room -= rows.length + 1;
    return [{ section, rows }];
  });
  // During a search the list stays visible even without conversations, or the notice that nothing
  // was found could not be seen.
  list.classList.toggle('hidden', state.conversations.length === 0 && !isSearching);
  list.classList.toggle('is-selecting', isSelecting());
  draw(
    list,
    isSearching && sections.length === 0
      ? html`<p class="side-empty" role="status">${NOTHING_FOUND}</p>`
      : repeat(
          sections,
          ({ section }) => section.id,
          ({ section, rows }) => sectionView(section, rows),
        ),
  );
  if (room <= 0) return false;
  // Only now are all rows there, so the first unfolded one is really the first.
  keys.settle(list.querySelector<HTMLElement>(UNFOLDED_ROW));
  // Each conversation has at most one box, so more boxes than conversations means that some belong
  // to deleted ones. Comparing the sizes spares most draws the full pass.
  if (rowBoxes.size > state.conversations.length) forgetDeleted();
  return true;
}

function forgetDeleted() {
  const ids = new Set(state.conversations.map(({ id }) => id));
  for (const id of rowBoxes.keys()) if (!ids.has(id)) rowBoxes.delete(id);
}

/**
 * Puts the pinned section first, if there is one. Folders without a match drop out during a
 * search; otherwise empty ones are listed, too.
 */
function listSections(): Section[] {
  const { keyword, pinned, folders } = conversationSections(homeSearch());
  const sections = folders.map(({ id, name, listed }) => ({ id, name, conversations: listed }));
  const shown = keyword ? sections.filter(({ conversations }) => conversations.length > 0) : sections;
  return pinned.length > 0 ? [{ id: PINNED, name: '置顶', conversations: pinned }, ...shown] : shown;
}

/**
 * `rows` may be only the first part of `conversations` while the list is still being drawn. The
 * header therefore counts the latter.
 */
function sectionView({ id, name, conversations }: Section, rows: Conversation[]): TemplateResult {
  const isFolded = folded.has(id);
  // The pinned and unfiled sections get no folder id, so a long press on their headers opens no
  // folder menu.
  const isFolder = id !== PINNED && id !== UNFILED;
  return html`<section class="mm-sec${isFolded ? ' is-collapsed' : ''}">
    <button
      type="button"
      class="mm-sec-head"
      data-folder-id=${isFolder ? id : nothing}
      title="点一下收起 / 展开"
      aria-expanded=${!isFolded}
      tabindex="-1"
      @click=${({ currentTarget }: Event) => toggleFold(id, currentTarget as HTMLElement)}
    >
      ${icon(id === PINNED ? 'pin' : 'folder')}<strong>${name}</strong><span>${conversations.length}</span
      >${icon('chev-d', 'icon mm-sec-chev')}
    </button>
    <div class="mm-sec-clip" ?inert=${isFolded}>
      <div class="mm-sec-content">
        ${inGroups(rows).map((group, at) => groupView(`${id}/${at}`, group))}
      </div>
    </div>
  </section>`;
}

/**
 * Cuts the rows into runs of `GROUP_ROWS`: 45 rows give groups of 20, 20 and 5, and an empty
 * section gives none.
 */
function inGroups(rows: readonly Conversation[]): Conversation[][] {
  const groups = Math.ceil(rows.length / GROUP_ROWS);
  return Array.from({ length: groups }, (_, at) => rows.slice(at * GROUP_ROWS, (at + 1) * GROUP_ROWS));
}

function groupView(id: string, rows: Conversation[]): TemplateResult {
  // Without visibility events no group would ever be reported as near, so all rows are complete
  // from the start.
  const isNear = groupsNear.has(id) || !supportsVisibilityEvents;
  return html`<div class="mm-rows" data-group=${id} style="--rows: ${rows.length}">
    ${repeat(
      rows,
      (conversation) => conversation.id,
      (conversation) => rowBox(conversation, isNear),
    )}
  </div>`;
}

/**
 * Relies on the markup of `sectionView`, where the part that folds comes right after the header.
 * The fold is recorded and drawn in the callback, so `playFold` decides when that happens.
 */
function toggleFold(id: string, header: HTMLElement) {
  playFold(header.nextElementSibling as HTMLElement, () => {
    if (!folded.delete(id)) folded.add(id);
    drawNow();
  });
}

function rowBox(conversation: Conversation, isNear: boolean): HTMLElement {
  const known = rowBoxes.get(conversation.id);
  // A row far from the screen is not drawn again, so it may show an old title or selection until
  // its group comes near. This keeps redraws of long lists cheap.
  if (known && !isNear) return known;
  const box = known ?? document.createElement('div');
  rowBoxes.set(conversation.id, box);
  // The row is drawn into its own box, not into the list. When the conversation changes section,
  // the box moves as a whole and keeps its focus.
  draw(box, conversationRow(conversation, isNear));
  return box;
}

/**
 * Without `isComplete` the face, time and preview are left out. Asking for the preview can start
 * loading messages, so that waits until the row is near.
 */
function conversationRow(conversation: Conversation, isComplete: boolean): TemplateResult {
  const { id, title, isStarred, updatedAt = '' } = conversation;
  return html`<button
    type="button"
    class="mm-conv-row${isSelected(id) ? ' is-selected' : ''}"
    data-conv-id=${id}
    aria-pressed=${isSelecting() ? isSelected(id) : nothing}
    tabindex="-1"
    @click=${() => press(id)}
  >
    <span class="conv-row-avatar"
      >${isComplete ? personaFace(conversation, { image: 'conv-avatar-img', letter: 'conv-avatar-chip' }) : nothing}<span
        class="mm-tick"
        >${icon('check')}</span
      ></span
    >
    <span class="conv-copy"
      ><span class="mm-conv-top"
        ><strong>${title || UNTITLED}</strong>${isStarred ? STARRED : nothing}${isComplete ? html`<time>${timeOrDay(updatedAt)}</time>` : nothing}</span
      >${isComplete ? html`<span class="conv-preview">${conversationPreviewText(conversation)}</span>` : nothing}</span
    >
  </button>`;
}

/**
 * While several are being chosen, a tap adds or removes the conversation instead of opening it.
 */
function press(id: string) {
  if (isSelecting()) return toggleSelected(id);
  switchConversation(id);
  focusComposer();
}
