/**
 * The three pages of the extensions tab. Their buttons stand in a branch under the tab's own button.
 * On a narrow page the row of tabs would clip the branch, so it moves into the panel as a menu.
 */
import { isNarrow } from '../../base/layout.ts';
import { state, type AppState } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { elements } from '../../ui/elements.ts';

/** Pixels between the button and the menu. */
const EXT_BRANCH_OFF_Y = 6;

export type ExtTab = AppState['_extTab'];

const group = () => document.getElementById('settingsExtNav')!;
const branch = () => elements.settingsPanel!.querySelector<HTMLElement>('.ext-nav-children')!;
const pages = () => [...document.querySelectorAll('#tab-mods .ext-panel')];

export function switchExtTab(name: ExtTab) {
  state._extTab = name;
  for (const button of document.querySelectorAll<HTMLElement>('.ext-nav-btn')) {
    const isChosen = button.dataset.extTab === name;
    button.classList.toggle('is-active', isChosen);
    button.ariaSelected = String(isChosen);
  }
  for (const page of pages()) page.classList.toggle('active-panel', page.id === name);
}

/** A plug-in that rewrites the tab's markup may leave no page marked as active. */
export function ensureExtTab() {
  const all = pages();
  if (all.some((page) => page.classList.contains('active-panel'))) return;
  const page = all.find(({ id }) => id === state._extTab) ?? all[0];
  if (page) switchExtTab(page.id as ExtTab);
}

export const isExtBranchOpen = () => group().classList.contains('is-open');

export function toggleExtBranch(isOpen: boolean) {
  if (isOpen) positionExtMenu();
  group().classList.toggle('is-open', isOpen);
  branch().classList.toggle('is-open', isOpen && isNarrow());
}

/** The style sheet places the menu by these properties. The button moves when the row of tabs scrolls. */
function positionExtMenu() {
  const button = group().querySelector('.settings-tab-btn')!.getBoundingClientRect();
  const panel = elements.settingsPanel!.getBoundingClientRect();
  const place = {
    left: button.left - panel.left,
    top: button.bottom - panel.top + EXT_BRANCH_OFF_Y,
    width: button.width,
    'item-h': button.height,
  };
  for (const [name, pixels] of Object.entries(place))
    branch().style.setProperty(`--ext-menu-${name}`, `${Math.round(pixels)}px`);
}

/** Moves the branch to where the page's width wants it, and folds it. */
function syncExtMenuParent() {
  const floats = isNarrow();
  const parent = floats ? elements.settingsPanel! : group();
  if (branch().parentElement === parent) return;
  toggleExtBranch(false);
  branch().classList.toggle('ext-menu-floating', floats);
  parent.append(branch());
}

export function startExtBranch() {
  changes.view.add(syncExtMenuParent);
  syncExtMenuParent();
  const follow = () => isNarrow() && isExtBranchOpen() && positionExtMenu();
  document.getElementById('settingsTabNav')!.addEventListener('scroll', follow, { passive: true });
  addEventListener('resize', follow, { passive: true });
}
