/**
 * The panel with the list of conversations. On a wide page it stands beside the main area and folds
 * away while a conversation is open; on a narrow page it is a drawer.
 */
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';
import { closeOverlayPanel, layerOf, openOverlayPanel } from '../../ui/overlay.ts';
import { closePopup } from '../../ui/popup.ts';

const root = document.documentElement;
const main = document.getElementById('mainContent')!;
const toggle = elements.showSidebar!;

/** Whether the user has opened the panel in a conversation, where it then stays open. */
let sidebarPinnedOpen = false;

export function startSidePanel() {
  toggle.addEventListener('click', () => (view.narrow ? openSidebarDrawer() : toggleSidebarPanel()));
  elements.mobileSidebarClose!.addEventListener('click', closeSidebarDrawer);
  elements.sidebarOverlay!.addEventListener('click', closeSidebarDrawer);
  elements.sidebar!.addEventListener(
    'click',
    ({ target }) => (target as Element).closest('[data-rail-action]') && closeSidebarDrawer(),
  );
  layerOf(elements.sidebarOverlay!).leave = closeSidebarDrawer;
  changes.view.add(() => {
    // The user has chosen something in the drawer and wants to see it.
    closeSidebarDrawer();
    syncSidePanelForView();
  });
  syncSidePanelForView();
}

export function expandSidebarPanel() {
  if (view.narrow) return;
  sidebarPinnedOpen = true;
  setSidebarCollapsed(false);
}

function toggleSidebarPanel() {
  sidebarPinnedOpen = isCollapsed();
  setSidebarCollapsed(!isCollapsed());
}

export const isCollapsed = () => root.classList.contains('rd-sidebar-collapsed');

function setSidebarCollapsed(collapsed: boolean) {
  root.classList.toggle('rd-sidebar-collapsed', collapsed);
  toggle.title = collapsed ? '展开对话列表' : '收起对话列表';
  toggle.ariaLabel = toggle.title;
}

function syncSidePanelForView() {
  const shown = view.cover ?? view.mainPart;
  if (view.narrow || shown !== 'conversation') sidebarPinnedOpen = false;
  // A narrow page has only the drawer.
  setSidebarCollapsed(view.narrow || (shown !== 'home' && !sidebarPinnedOpen));
  updateInert();
}

const isDrawerOpen = () => document.body.classList.contains('sidebar-open');

/** Keeps the focus in the open drawer, and out of a closed one. */
function updateInert() {
  main.inert = isDrawerOpen();
  elements.sidebar!.inert = view.narrow && !isDrawerOpen();
}

function setDrawerOpen(isOpen: boolean) {
  document.body.classList.toggle('sidebar-open', isOpen);
  elements.initialState!.classList.toggle('sidebar-underlay-hidden', isOpen);
  updateInert();
}

function openSidebarDrawer() {
  setDrawerOpen(true);
  openOverlayPanel(elements.sidebarOverlay);
  elements.mobileSidebarClose!.focus();
}

function closeSidebarDrawer() {
  if (!isDrawerOpen()) return;
  closePopup();
  setDrawerOpen(false);
  closeOverlayPanel(elements.sidebarOverlay);
  // A dialog that was opened from the drawer has the focus already.
  if (!document.activeElement?.closest('.modal-overlay')) toggle.focus();
}
