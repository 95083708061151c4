/** The settings panel: how it opens and closes. */
import { isNarrow } from '../base/layout.ts';
import { closeOverlay, openOverlay, view, whenOverlay } from '../state/view.ts';
import { elements } from '../ui/elements.ts';
import { gapField, visionField } from '../ui/error-alert.ts';
import { closeCselect } from '../ui/option-list.ts';
import { closablePanel } from '../ui/overlay.ts';
import { toggleExtBranch } from './frame/extensions.ts';
import { settingsSections } from './frame/sections.ts';
import { closeSettingsSubpage } from './frame/subpage.ts';
import { openMissingField, openVisionChoice } from './models/gap-field.ts';
import { stepBackOnModelsPage } from './models/models-page.ts';
import { resetModelSectionPage } from './models/page.ts';
import { saveOnLeaving, saveSettings } from './save.ts';

export const openSettings = () => openOverlay('settings');

export function closeSettingsPanel() {
  if (view.overlay === 'settings') closeOverlay();
}

export function startSettingsPanel() {
  const { fill, opened, closing } = settingsSections;
  // An older version or another device may have left references to providers that are gone, which a save clears.
  fill.add(saveSettings);
  fill.add(resetModelSectionPage);
  opened.add(() => document.getElementById('settingsContent')!.scrollTo(0, 0));
  for (const end of [closeCselect, closeSettingsSubpage, saveOnLeaving, () => toggleExtBranch(false)]) closing.add(end);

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
  gapField.add(openMissingField);
  visionField.add(openVisionChoice);
}

/** On a narrow page the close button first leads back to the list. */
function leave() {
  if (!isNarrow() || !stepBackOnModelsPage()) closeSettingsPanel();
}
