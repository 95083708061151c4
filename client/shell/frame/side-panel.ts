/**
 * The panel with the list of conversations. It stands beside the main area of a wide page and folds away while a
 * conversation is open. A narrow page has the list on its home view, and there also what plug-ins put below it.
 */
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';

const root = document.documentElement;
const toggle = elements.showSidebar!;
const plugins = document.getElementById('sidebarModSlot')!;
const version = document.getElementById('appVersionFooter')!;

/** Whether the user has opened the panel in a conversation, where it then stays open. */
let sidebarPinnedOpen = false;

export function startSidePanel() {
  toggle.addEventListener('click', () => {
    sidebarPinnedOpen = isCollapsed();
    setSidebarCollapsed(!isCollapsed());
  });
  changes.view.add(syncSidePanelForView);
  syncSidePanelForView();
}

export function expandSidebarPanel() {
  sidebarPinnedOpen = true;
  setSidebarCollapsed(false);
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
  setSidebarCollapsed(shown !== 'home' && !sidebarPinnedOpen);
  placePlugins();
}

/** Moves what plug-ins have drawn only when the layout changes: a page in it would load anew. */
function placePlugins() {
  if (view.narrow === elements.initialState!.contains(plugins)) return;
  if (view.narrow) elements.initialState!.append(plugins);
  else version.before(plugins);
}
