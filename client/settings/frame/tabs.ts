/**
 * The tabs of the settings. Plug-ins add buttons and panels of their own, so the tab that is shown
 * is marked by classes on them and kept nowhere else.
 */
import { isNarrow } from '../../base/layout.ts';
import { type AppState, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { markChosen } from '../../ui/choice.ts';
import { elements } from '../../ui/elements.ts';
import { playAnimation } from '../../ui/motion.ts';
import { findProvider } from '../models/kinds.ts';
import { modelsPage, modelsPageMoved, type ModelView, resetModelSectionPage } from '../models/navigation.ts';
import { leaveWizard } from '../models/wizard/index.ts';
import { settingsSections } from './sections.ts';
import { closeSettingsSubpage, subpageTitle } from './subpage.ts';

export function startSettingsTabs() {
  elements.settingsPanel!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('#settingsTabNav .settings-tab-btn, .ext-nav-btn');
    const { settingsTab, extTab } = button?.dataset ?? {};
    if (!settingsTab && !extTab) return;
    leaveWizard(() => {
      const wasBranchOpen = isExtBranchOpen();
      if (extTab) switchExtTab(extTab as ExtTab);
      switchSettingsTab(settingsTab ?? 'tab-mods');
      if (settingsTab === 'tab-mods') toggleExtBranch(!wasBranchOpen);
    });
  });
  // The panel reopens at the tab where it was closed.
  settingsSections.opened.add(unfoldExtBranch);
  for (const change of [settingsSections.opened, modelsPageMoved, changes.settings, changes.view])
    change.add(syncSettingsTitle);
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
  if (!wasShown) {
    document.getElementById('settingsContent')!.scrollTop = 0;
    slideIn();
    // What had the focus is hidden now, for instance a plug-in's card that has led here.
    if (document.activeElement?.closest('.settings-tab-panel:not(.active-panel)')) elements.settingsPanel!.focus();
  }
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

function unfoldExtBranch() {
  if (document.getElementById('tab-mods')!.classList.contains('active-panel')) toggleExtBranch(true);
}

/** Leads from a plug-in's tab back to the list of plug-ins, whose cards open it. Returns false on any other tab. */
export function leavePluginTab(): boolean {
  const isOpen = document.querySelector('.settings-tab-panel.active-panel[data-mod]') !== null;
  if (isOpen) switchSettingsTab('tab-mods');
  return isOpen;
}

/** Lets the tab or the sections that are shown slide in. A wide page has an animation of its own. */
export function slideIn() {
  const shown = document.querySelector('#settingsSubpage:not(.hidden), .settings-tab-panel.active-panel');
  if (shown && isNarrow()) playAnimation(shown, 'mm-slide-in-right');
}

const MODEL_TITLES: Readonly<Record<ModelView, string>> = {
  overview: '模型',
  providers: '我的模型',
  prefs: '使用偏好',
  add: '添加模型',
};

/**
 * Updates the title and the close button. A narrow page shows beside that button what is open: a tab, a detail, or
 * single sections.
 */
export function syncSettingsTitle() {
  document.getElementById('mobileSettingsTitle')!.textContent = settingsTitleText();
  const label = isNarrow() ? '返回' : '关闭设置';
  Object.assign(elements.closeSettings!, { title: label, ariaLabel: label });
}

function settingsTitleText(): string {
  const sections = subpageTitle();
  if (sections) return sections;
  const button = document.querySelector<HTMLElement>('#settingsTabNav .settings-tab-btn.active');
  if (button?.dataset.settingsTab === 'tab-model') return modelsTitle();
  return (button?.querySelector('.settings-nav-copy > strong') ?? button)?.textContent.trim() || '设置';
}

function modelsTitle(): string {
  const { view, kind, openId } = modelsPage;
  const open = view === 'providers' && findProvider(kind, openId);
  return open ? open.name || '提供商' : MODEL_TITLES[view];
}

// The extensions tab has three pages. Their buttons stand in a branch under the tab's own button, and on a narrow page,
// which shows no list of tabs, in the tab itself.

type ExtTab = AppState['_extTab'];

const group = () => document.getElementById('settingsExtNav')!;
const pages = () => [...document.querySelectorAll('#tab-mods .ext-panel')];

function switchExtTab(name: ExtTab) {
  state._extTab = name;
  markChosen(document.querySelectorAll<HTMLElement>('.ext-nav-btn'), ({ dataset }) => dataset.extTab === name);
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

export const toggleExtBranch = (isOpen: boolean) => void group().classList.toggle('is-open', isOpen);
