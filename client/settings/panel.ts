/** The settings page: which part of it is shown, and how it opens and closes. */
import { closeOverlay, openOverlay, whenOverlay } from '../state/view.ts';
import { closablePanel } from '../ui/closable-panel.ts';
import { elements } from '../ui/elements.ts';
import { startConnectionForm } from './connection-form.ts';
import { startPersonaForm } from './persona-form.ts';

export function startSettings() {
  startConnectionForm();
  startPersonaForm();
  const { open, close } = closablePanel(elements.settingsOverlay!, elements.closeSettings!, closeOverlay);
  whenOverlay('settings', open, close);
  for (const button of [elements.headerSettingsBtn, elements.railSettingsBtn]) button!.addEventListener('click', () => openOverlay('settings'));
  document.getElementById('settingsTabNav')!.addEventListener('click', ({ target }) => {
    const tab = (target as Element).closest<HTMLElement>('[data-settings-tab]')?.dataset.settingsTab;
    if (tab) switchSettingsTab(tab);
  });
}

function switchSettingsTab(tab: string) {
  for (const button of document.querySelectorAll<HTMLElement>('.settings-tab-btn')) {
    const isShown = button.dataset.settingsTab === tab;
    button.classList.toggle('active', isShown);
    button.ariaCurrent = String(isShown);
  }
  for (const panel of document.querySelectorAll('.settings-tab-panel')) {
    panel.classList.toggle('active-panel', panel.id === tab);
  }
}
