/**
 * The list of conversations: on a wide page a panel beside the main area, which makes way where
 * one reads and writes; on a narrow one a drawer.
 */
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { closePopup } from '../../ui/popup.ts';
import { elements } from '../../ui/elements.ts';
import { closeOverlayPanel, openOverlayPanel } from '../../ui/overlay.ts';

const root = document.documentElement;
const main = document.getElementById('mainContent')!;
const toggle = elements.showSidebar!;

/** The person opened the panel in a conversation, so it stays. */
let sidebarPinnedOpen = false;

export function startSidePanel() {
  toggle.addEventListener('click', () => (view.narrow ? showSidebarFunc() : toggleSidebarPanel()));
  elements.mobileSidebarClose!.addEventListener('click', closeSidebarDrawer);
  elements.sidebarOverlay!.addEventListener('click', closeSidebarDrawer);
  elements.sidebar!.addEventListener(
    'click',
    ({ target }) => (target as Element).closest('[data-rail-action]') && closeSidebarDrawer(),
  );
  elements.sidebar!.addEventListener('keydown', ({ key }) => key === 'Escape' && closeSidebarDrawer());
  changes.view.add(() => {
    // Whoever chose something in the drawer wants to see it.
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
  // A narrow page has nothing but the drawer, which is closed.
  setSidebarCollapsed(view.narrow || (shown !== 'home' && !sidebarPinnedOpen));
  holdKeys();
}

const isDrawerOpen = () => document.body.classList.contains('sidebar-open');

/** An open drawer keeps the keys, and one that slides out has none. */
function holdKeys() {
  main.inert = isDrawerOpen();
  elements.sidebar!.inert = view.narrow && !isDrawerOpen();
}

function setDrawerOpen(isOpen: boolean) {
  document.body.classList.toggle('sidebar-open', isOpen);
  for (const below of [elements.initialState, elements.floatingMic])
    below!.classList.toggle('sidebar-underlay-hidden', isOpen);
  holdKeys();
}

function showSidebarFunc() {
  setDrawerOpen(true);
  openOverlayPanel(elements.sidebarOverlay);
  elements.mobileSidebarClose!.focus();
}

function closeSidebarDrawer() {
  if (!isDrawerOpen()) return;
  closePopup();
  setDrawerOpen(false);
  closeOverlayPanel(elements.sidebarOverlay);
  // What was opened from here may lie above already.
  if (!document.activeElement?.closest('.modal-overlay')) toggle.focus();
}
