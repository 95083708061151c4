/**
 * The tabs of the settings. Plug-ins add buttons and panels of their own, so the tab that is shown
 * is marked by classes on them and kept nowhere else.
 */
import { isNarrow } from '../../base/layout.ts';
import { type AppState, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { elements } from '../../ui/elements.ts';
import { findProvider } from '../models/kinds.ts';
import { modelsPage, modelsPageMoved, type ModelView, resetModelSectionPage } from '../models/navigation.ts';
import { settingsSections } from './sections.ts';
import { closeSettingsSubpage } from './subpage.ts';

export function startSettingsTabs() {
  elements.settingsPanel!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('#settingsTabNav .settings-tab-btn, .ext-nav-btn');
    const { settingsTab, extTab } = button?.dataset ?? {};
    const wasBranchOpen = isExtBranchOpen();
    const wasShown = isExtTabShown();
    if (extTab) switchExtTab(extTab as ExtTab);
    if (settingsTab || extTab) switchSettingsTab(settingsTab ?? 'tab-mods');
    // On a narrow page the extensions tab shows the same buttons as its menu, which therefore opens only with the
    // second press.
    if (settingsTab === 'tab-mods') toggleExtBranch(!wasBranchOpen && (wasShown || !isNarrow()));
    // On a narrow page the menu covers the settings, and any other press closes it.
    else if (isNarrow()) toggleExtBranch(false);
  });
  // The panel reopens at the tab where it was closed.
  settingsSections.opened.add(unfoldExtBranch);
  for (const change of [modelsPageMoved, changes.settings, changes.view]) change.add(syncSettingsTitle);
  syncSettingsTitle();
}

export function switchSettingsTab(name: string) {
  const wasShown = document.getElementById(name)?.classList.contains('active-panel');
  closeSettingsSubpage();
  for (const panel of document.querySelectorAll('.settings-tab-panel'))
    panel.classList.toggle('active-panel', panel.id === name);
  for (const button of document.querySelectorAll<HTMLElement>('.settings-tab-btn')) {
    const isActive = button.dataset.settingsTab === name;
    button.classList.toggle('active', isActive);
    button.ariaCurrent = String(isActive);
    if (isActive) button.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }
  if (!wasShown) document.getElementById('settingsContent')!.scrollTop = 0;
  if (name === 'tab-model') resetModelSectionPage();
  if (name === 'tab-mods') {
    ensureExtTab();
    if (!wasShown) unfoldExtBranch();
  } else {
    toggleExtBranch(false);
  }
  syncSettingsTitle();
  settingsSections.tabChosen.call();
  // Plug-ins listen to this event.
  document.dispatchEvent(new CustomEvent('ostrel:settings-tab', { detail: { name } }));
}

/** Shows the buttons of the extensions' pages. On a narrow page they are a menu, which only the user opens. */
function unfoldExtBranch() {
  const isNavShown = document.getElementById('settingsTabNav')!.getClientRects().length > 0;
  if (isExtTabShown() && isNavShown && !isNarrow()) toggleExtBranch(true);
}

const isExtTabShown = () => document.getElementById('tab-mods')!.classList.contains('active-panel');

const MODEL_TITLES: Readonly<Record<ModelView, string>> = {
  overview: '模型',
  providers: '我的模型',
  prefs: '使用偏好',
  add: '添加模型',
};

/**
 * Updates the title and the close button. A narrow page shows the title of the open tab or detail beside that button.
 */
function syncSettingsTitle() {
  document.getElementById('mobileSettingsTitle')!.textContent = settingsTitleText();
  const label = isNarrow() ? '返回' : '关闭设置';
  Object.assign(elements.closeSettings!, { title: label, ariaLabel: label });
}

function settingsTitleText(): string {
  const button = document.querySelector<HTMLElement>('#settingsTabNav .settings-tab-btn.active');
  if (button?.dataset.settingsTab === 'tab-model') return modelsTitle();
  return (button?.querySelector('.settings-nav-copy > strong') ?? button)?.textContent.trim() || '设置';
}

function modelsTitle(): string {
  const { view, kind, openId } = modelsPage;
  const open = view === 'providers' && findProvider(kind, openId);
  return open ? open.name || '提供商' : MODEL_TITLES[view];
}

// The extensions tab has three pages. Their buttons stand in a branch under the tab's own button. On a narrow page the
// row of tabs would clip the branch, so it moves into the panel as a menu.

/** Pixels between the button and the menu. */
const EXT_BRANCH_OFF_Y = 6;

type ExtTab = AppState['_extTab'];

const group = () => document.getElementById('settingsExtNav')!;
const branch = () => elements.settingsPanel!.querySelector<HTMLElement>('.ext-nav-children')!;
const pages = () => [...document.querySelectorAll('#tab-mods .ext-panel')];

export function startExtBranch() {
  changes.view.add(syncExtMenuParent);
  syncExtMenuParent();
  const follow = () => isNarrow() && isExtBranchOpen() && positionExtMenu();
  document.getElementById('settingsTabNav')!.addEventListener('scroll', follow, { passive: true });
  addEventListener('resize', follow, { passive: true });
}

function switchExtTab(name: ExtTab) {
  state._extTab = name;
  for (const button of document.querySelectorAll<HTMLElement>('.ext-nav-btn')) {
    const isChosen = button.dataset.extTab === name;
    button.classList.toggle('is-active', isChosen);
    button.ariaSelected = String(isChosen);
  }
  for (const page of pages()) page.classList.toggle('active-panel', page.id === name);
}

/** Marks a page of the extensions as active if none is, for instance after a plug-in has rewritten the tab's markup. */
function ensureExtTab() {
  const all = pages();
  if (all.some((page) => page.classList.contains('active-panel'))) return;
  const page = all.find(({ id }) => id === state._extTab) ?? all[0];
  if (page) switchExtTab(page.id as ExtTab);
}

const isExtBranchOpen = () => group().classList.contains('is-open');

export function toggleExtBranch(isOpen: boolean) {
  if (isOpen) positionExtMenu();
  group().classList.toggle('is-open', isOpen);
  branch().classList.toggle('is-open', isOpen && isNarrow());
}

/** Tells the style sheet where to place the menu. The button moves when the row of tabs scrolls. */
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

/** Moves the branch into the panel on a narrow page, or else back under its tab, and folds it. */
function syncExtMenuParent() {
  const floats = isNarrow();
  const parent = floats ? elements.settingsPanel! : group();
  if (branch().parentElement === parent) return;
  toggleExtBranch(false);
  branch().classList.toggle('ext-menu-floating', floats);
  parent.append(branch());
}
