/** Marks the page that is shown in the navigation at the left edge. */
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';

export function markRail() {
  changes.view.add(syncRailActive);
  syncRailActive();
}

/** Marks the button of the page that is shown. The settings' button is never marked. */
function syncRailActive() {
  const active = view.cover ?? view.page ?? 'chat';
  for (const button of elements.sidebar!.querySelectorAll<HTMLElement>('.sidebar-rail-btn')) {
    const isActive = button.dataset.railAction === active && active !== 'settings';
    button.classList.toggle('active', isActive);
    button.ariaCurrent = isActive ? 'page' : null;
  }
}
