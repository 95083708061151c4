/** The settings: the sections, and the panel that holds them. */
import { isNarrow } from '../base/layout.ts';
import { startAll } from '../base/start.ts';
import { closeOverlay, openOverlay, view, whenOverlay } from '../state/view.ts';
import { elements } from '../ui/elements.ts';
import { gapField, playbackField, visionField } from '../ui/error-alert.ts';
import { startKeyFields } from '../ui/key-fields.ts';
import { closeCselect, initSettingsDropdowns } from '../ui/option-list.ts';
import { closablePanel } from '../ui/overlay.ts';
import { startAccessSection } from './access/section.ts';
import { settingsSections } from './frame/sections.ts';
import { closeSettingsSubpage, startSettingsSubpage } from './frame/subpage.ts';
import { leavePluginTab, startSettingsTabs, toggleExtBranch } from './frame/tabs.ts';
import { openMissingField, openPlaybackSetting, openVisionChoice } from './models/detail-fields.ts';
import { startModelsPage, stepBackOnModelsPage } from './models/index.ts';
import { resetModelSectionPage } from './models/navigation.ts';
import { leaveWizard } from './models/wizard/index.ts';
import { startPersonaForm } from './persona-form.ts';
import { startPlainSettings } from './plain.ts';
import { endEditing, saveSettings, startAutoSave } from './save.ts';
import { startWebSearchForm } from './web-search/form.ts';

export const startSettings = () =>
  startAll([
    ['人设设置', startPersonaForm],
    ['模型设置', startModelsPage],
    ['常规设置', startPlainSettings],
    ['联网搜索设置', startWebSearchForm],
    ['访问密码设置', startAccessSection],
    ['Key 的输入框', startKeyFields],
    ['自动保存', () => startAutoSave(elements.settingsPanel!)],
    ['设置下拉列表', initSettingsDropdowns],
    ['设置分类', startSettingsTabs],
    ['设置子页', startSettingsSubpage],
    ['设置面板开关', startSettingsPanel],
  ]);

export const openSettings = () => openOverlay('settings');

function closeSettingsPanel() {
  if (view.overlay === 'settings') closeOverlay();
}

function startSettingsPanel() {
  const { fill, opened, closing } = settingsSections;
  // An older version or another device may have left references to providers that are gone, which a save clears.
  fill.add(saveSettings);
  fill.add(resetModelSectionPage);
  // Sections on a page of their own stay there until the closed panel has faded out.
  fill.add(closeSettingsSubpage);
  opened.add(() => document.getElementById('settingsContent')!.scrollTo(0, 0));
  for (const end of [closeCselect, endEditing, () => toggleExtBranch(false)]) closing.add(end);

  const panel = closablePanel(elements.settingsOverlay!, elements.closeSettings!, stepBackOrClose);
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
  playbackField.add(openPlaybackSetting);
}

/**
 * Handles the close button. On a narrow page it first leads from a provider, the wizard or a plug-in's tab back to the
 * list.
 */
function stepBackOrClose() {
  const hasSteppedBack = isNarrow() && (stepBackOnModelsPage() || leavePluginTab());
  if (!hasSteppedBack) leaveWizard(closeSettingsPanel);
}
