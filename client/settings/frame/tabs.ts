/** The settings show one tab at a time. Which one is told by marks on buttons and panels, since plug-ins add their own. */
import { elements } from '../../ui/elements.ts';
import { isNarrow } from '../../ui/layout.ts';
import { resetModelSectionPage } from '../models/page.ts';
import { ensureExtTab, isExtBranchOpen, switchExtTab, toggleExtBranch, type ExtTab } from './extensions.ts';
import { closeSettingsSubpage } from './subpage.ts';
import { syncSettingsTitle } from './title.ts';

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
    if (!wasShown && !isNarrow() && isNavShown()) toggleExtBranch(true);
  } else {
    toggleExtBranch(false);
  }
  syncSettingsTitle();
  document.dispatchEvent(new CustomEvent('ostrel:settings-tab', { detail: { name } }));
}

const isNavShown = () => document.getElementById('settingsTabNav')!.getClientRects().length > 0;

export function bindSettingsTabNav() {
  elements.settingsPanel!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('#settingsTabNav .settings-tab-btn, .ext-nav-btn');
    const { settingsTab, extTab } = button?.dataset ?? {};
    const wasBranchOpen = isExtBranchOpen();
    const wasShown = document.getElementById('tab-mods')!.classList.contains('active-panel');
    if (settingsTab || extTab) switchSettingsTab(settingsTab ?? 'tab-mods');
    if (extTab) switchExtTab(extTab as ExtTab);
    // A narrow page has the same choice in the tab itself, and a menu on top of it only for who presses again.
    if (settingsTab === 'tab-mods') toggleExtBranch(!wasBranchOpen && (wasShown || !isNarrow()));
    // A menu above the page goes with the next press, whatever that was for.
    else if (isNarrow()) toggleExtBranch(false);
  });
}
