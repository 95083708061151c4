/**
 * The tabs of the settings. Plug-ins add buttons and panels of their own, so the tab that is shown
 * is marked by classes on them and kept nowhere else.
 */
import { isNarrow } from '../../base/layout.ts';
import { changes } from '../../state/changes.ts';
import { elements } from '../../ui/elements.ts';
import { findProvider } from '../models/kinds.ts';
import { modelsPage, modelsPageMoved, resetModelSectionPage, type ModelView } from '../models/page.ts';
import { ensureExtTab, isExtBranchOpen, switchExtTab, toggleExtBranch, type ExtTab } from './extensions.ts';
import { settingsSections } from './sections.ts';
import { closeSettingsSubpage } from './subpage.ts';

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
  // For plug-ins.
  document.dispatchEvent(new CustomEvent('ostrel:settings-tab', { detail: { name } }));
}

/** On a narrow page the branch is a menu, which opens only when it is asked for. */
function unfoldExtBranch() {
  const isNavShown = document.getElementById('settingsTabNav')!.getClientRects().length > 0;
  if (isExtTabShown() && isNavShown && !isNarrow()) toggleExtBranch(true);
}

const isExtTabShown = () => document.getElementById('tab-mods')!.classList.contains('active-panel');

export function startSettingsTabs() {
  elements.settingsPanel!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('#settingsTabNav .settings-tab-btn, .ext-nav-btn');
    const { settingsTab, extTab } = button?.dataset ?? {};
    const wasBranchOpen = isExtBranchOpen();
    const wasShown = isExtTabShown();
    if (extTab) switchExtTab(extTab as ExtTab);
    if (settingsTab || extTab) switchSettingsTab(settingsTab ?? 'tab-mods');
    // On a narrow page the tab itself shows the same buttons, so its menu opens only with the second press.
    if (settingsTab === 'tab-mods') toggleExtBranch(!wasBranchOpen && (wasShown || !isNarrow()));
    // There the menu covers the page, and any other press closes it.
    else if (isNarrow()) toggleExtBranch(false);
  });
  // The panel reopens at the tab where it was closed.
  settingsSections.opened.add(unfoldExtBranch);
  for (const change of [modelsPageMoved, changes.settings, changes.view]) change.add(syncSettingsTitle);
  syncSettingsTitle();
}

const MODEL_TITLES: Readonly<Record<ModelView, string>> = {
  overview: '模型',
  providers: '我的模型',
  prefs: '使用偏好',
  add: '添加模型',
};

/** A narrow page shows the title of the open tab or detail beside the button that leads back. */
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
