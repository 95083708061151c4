/** The settings panel: what it is made of, and how it opens and closes. */
import { closeOverlay, openOverlay, view, whenOverlay } from '../state/view.ts';
import { closablePanel } from '../ui/closable-panel.ts';
import { elements } from '../ui/elements.ts';
import { gapField } from '../ui/error-alert.ts';
import { isNarrow } from '../ui/layout.ts';
import { closeCselect, initSettingsDropdowns } from '../ui/option-list.ts';
import { startAccessSection } from './access/section.ts';
import { startAutoSave, flushAutoSave } from './save.ts';
import { startExtBranch, toggleExtBranch } from './frame/extensions.ts';
import { settingsBack, settingsSections } from './frame/sections.ts';
import { closeSettingsSubpage, startSettingsSubpage } from './frame/subpage.ts';
import { bindSettingsTabNav } from './frame/tabs.ts';
import { startSettingsTitle } from './frame/title.ts';
import { settleBindings } from './models/bindings.ts';
import { leadToGap } from './models/gap-field.ts';
import { startModelsPage } from './models/models-page.ts';
import { resetModelSectionPage } from './models/page.ts';
import { startPersonaForm } from './persona-form.ts';
import { startPlainSettings } from './plain/index.ts';
import { startWebSearchForm } from './web-search/form.ts';

export const openSettings = () => openOverlay('settings');

export function closeSettingsPanel() {
  if (view.overlay === 'settings') closeOverlay();
}

export function startSettings() {
  startPersonaForm();
  startModelsPage();
  startPlainSettings();
  startWebSearchForm();
  startAccessSection();
  startAutoSave(elements.settingsPanel!);
  initSettingsDropdowns();
  bindSettingsTabNav();
  startExtBranch();
  startSettingsSubpage();
  startSettingsTitle();

  const { fill, opened, closing } = settingsSections;
  // What an older version or another device left pointing nowhere isn't shown.
  fill.add(settleBindings);
  fill.add(resetModelSectionPage);
  opened.add(() => document.getElementById('settingsContent')!.scrollTo(0, 0));
  for (const end of [closeCselect, closeSettingsSubpage, flushAutoSave, () => toggleExtBranch(false)]) closing.add(end);

  const panel = closablePanel(elements.settingsOverlay!, elements.closeSettings!, leave);
  whenOverlay(
    'settings',
    () => {
      fill.call();
      panel.open();
      opened.call();
    },
    () => {
      closing.call();
      panel.close();
    },
  );
  for (const button of [elements.headerSettingsBtn, elements.railSettingsBtn])
    button!.addEventListener('click', openSettings);
  gapField.add(leadToGap);
}

/** A narrow page goes back step by step. */
function leave() {
  const wentBack = isNarrow() && settingsBack.call().includes(true);
  if (!wentBack) closeSettingsPanel();
}
