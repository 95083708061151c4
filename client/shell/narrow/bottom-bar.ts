/** The bar at the lower edge of a narrow page, which leads to the conversations, the memories and "我的". */
import { changes } from '../../state/changes.ts';
import { isOverlayOpen, leavePage, openOverlay, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';

type Tab = 'chat' | 'memories' | 'mine';

const bar = document.getElementById('mobileNav')!;

export function startBottomBar() {
  bar.addEventListener('click', ({ target }) => {
    const tab = (target as Element).closest<HTMLElement>('[data-mobile-nav]')?.dataset.mobileNav;
    if (tab) openTab(tab as Tab);
  });
  changes.view.add(showActiveTab);
  showActiveTab();
}

function openTab(tab: Tab) {
  if (tab === 'mine') toggleMine();
  else if (tab === 'chat') leavePage();
  else if (view.page === null) controls.memoryPage.press();
}

const toggleMine = () => openOverlay('mine');

function showActiveTab() {
  const active: Tab = isOverlayOpen('mine') ? 'mine' : view.page ? 'memories' : 'chat';
  for (const button of bar.querySelectorAll<HTMLElement>('[data-mobile-nav]')) {
    const isActive = button.dataset.mobileNav === active;
    button.classList.toggle('active', isActive);
    button.ariaCurrent = isActive ? 'page' : null;
  }
  bar.classList.toggle('mobile-nav-hidden', (view.page === null && view.chat !== 'home') || isOverlayOpen('settings'));
}
