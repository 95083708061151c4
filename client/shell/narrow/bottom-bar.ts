/** The bar at the lower edge of a narrow page, which leads to the conversations, the memories and "我的". */
import { changes } from '../../state/changes.ts';
import { closeOverlay, enterPage, isOverlayOpen, leavePage, openOverlay, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { layersChanged, openLayers } from '../../ui/layers.ts';

const bar = document.getElementById('mobileNav')!;

const TABS = {
  chat: leavePage,
  // What lies below "我的" or the achievements may be one of these pages already.
  memories: () => (view.page ? enterPage(view.page) : controls.memoryPage.press()),
  mine: () => (isOverlayOpen('mine') ? closeOverlay() : openOverlay('mine')),
};

/** What has the lower edge to itself. */
const WITHOUT_BAR: ReadonlySet<string> = new Set(['draft', 'conversation', 'settings', 'market']);

export function startBottomBar() {
  for (const button of bar.querySelectorAll('button'))
    button.addEventListener('click', () => TABS[button.dataset.mobileNav as keyof typeof TABS]());
  for (const change of [changes.view, layersChanged]) change.add(follow);
  follow();
}

function follow() {
  const shown = view.cover ?? view.mainPart;
  const active = shown === 'mine' ? 'mine' : view.page || shown === 'achievements' ? 'memories' : 'chat';
  for (const button of bar.querySelectorAll('button')) {
    const isActive = button.dataset.mobileNav === active;
    button.classList.toggle('active', isActive);
    button.ariaCurrent = isActive ? 'page' : null;
  }
  // The tools of a composer open where the bar is.
  const hasTools = openLayers().some(({ element }) => element.matches('.composer-menu'));
  bar.classList.toggle('mobile-nav-hidden', hasTools || WITHOUT_BAR.has(shown));
}
